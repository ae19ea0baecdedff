// A host that keeps its session in a static object, which outlives every static of the library.
#include <filesystem>
#include <fstream>

#include "service_test.h"

namespace service_test {
namespace {

int CountPoolThreads() {
  int count = 0;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string name;
    std::ifstream(thread.path() / "comm") >> name;
    count += name == "engine_pool";
  }
  return count;
}

struct LateHost {
  ~LateHost() {
    if (!clip) return;
    const uint32_t status = session.Run(*clip);
    std::fprintf(stderr, "status %u, %zu outputs, %d pool threads\n", status, clip->outputs.size(), CountPoolThreads());
  }

  host::Session session;
  std::optional<MemoryClip> clip;
};

[[gnu::init_priority(101)]] LateHost late_host;

TEST(Exit, AStreamCanBeFinishedAndClosedFromAStaticsDestructor) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto start_and_exit = [] {
    const HostPortDesc port = host::Nv12Port(320, 192);
    std::vector<Picture> pictures;
    for (int time = 0; time < 3; ++time) pictures.push_back(test::Draw(test::Pan(4, 2), time, 320, 192));
    std::exit(late_host.session.Start() || late_host.session.Open(port) ||
              late_host.session.Step(late_host.clip.emplace(port, pictures)));
  };
  EXPECT_EXIT(start_and_exit(), testing::ExitedWithCode(0), "status 0, 5 outputs, 0 pool threads");
}

}  // namespace
}  // namespace service_test
