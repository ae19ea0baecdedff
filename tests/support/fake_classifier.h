// A scene classifier, served through the loader for a scope, that answers what a test tells it to.
#pragma once

#include <array>
#include <deque>

#include "scene_classifier.h"
#include "support/served_library.h"

namespace test {

class FakeClassifier {
 public:
  FakeClassifier() { self_ = this; }

  struct Answer {
    float scores[2];
    int status = 0;
  };
  static constexpr Answer kSame = {{0.3f, 0.3f}, 0};
  static constexpr Answer kChange = {{0.1f, 0.2f}, 0};
  static constexpr Answer kFailure = {{0.1f, 0.2f}, 7};

  std::deque<Answer> answers;  // one for each run; after them kSame
  int init_status = 0;
  int config_status = 0;
  int term_status = 0;

  // What it was asked. It wants a byte of scratch for each pixel, and fills that with 0xEE.
  int runs = 0;
  std::array<uint32_t, 5> frame_record = {};
  uint8_t* scratch = nullptr;
  uint32_t scratch_size = 0;
  const uint8_t* frame = nullptr;
  uint32_t frame_size = 0;

  ServedLibrary library{SCENE_CLASSIFIER_LIBRARY,
                        {{"mobilenet_dsp_init", Symbol(Init)},
                         {"mobilenet_dsp_get_scratch_requirements", Symbol(ScratchBytes)},
                         {"mobilenet_dsp_config", Symbol(Config)},
                         {"mobilenet_dsp_execute", Symbol(Execute)},
                         {"mobilenet_dsp_term", Symbol(Term)}}};

 private:
  static int Init(void**, void*) { return self_->init_status; }
  static int Term(void*) { return self_->term_status; }

  static int ScratchBytes(void*, const uint32_t* record, uint32_t* bytes) {
    *bytes = record[0] * record[1];
    return 0;
  }

  static int Config(void*, const uint32_t* record, void* scratch, uint32_t bytes) {
    std::copy_n(record, 5, self_->frame_record.begin());
    self_->scratch = static_cast<uint8_t*>(scratch);
    self_->scratch_size = bytes;
    std::fill_n(self_->scratch, bytes, 0xEE);
    return self_->config_status;
  }

  static int Execute(void*, const uint8_t* frame, uint32_t bytes, float* scores, uint32_t) {
    ++self_->runs;
    self_->frame = frame;
    self_->frame_size = bytes;
    if (self_->answers.empty()) self_->answers.push_back(kSame);
    const Answer answer = self_->answers.front();
    self_->answers.pop_front();
    std::copy_n(answer.scores, 2, scores);
    return answer.status;
  }

  static inline FakeClassifier* self_ = nullptr;
};

}  // namespace test
