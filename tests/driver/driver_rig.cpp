#include "driver/driver_rig.h"

#include <gtest/gtest.h>

#include "brel_layout.h"
#include "support/allocation_count.h"
#include "zox/memory/align.h"

namespace driver_test {
namespace {

constexpr McConfigParams kMcParams{.type = 1, .strength = kMcStrengthDefault};
constexpr uint32_t kFintStrideAlign = 256;
constexpr uint32_t kAlgoStrideAlign = 128;

brel::Frame BrelFrame(const OwnedImage& frame) {
  const image_fmt_desc_t& desc = frame.image.fmt_desc;
  return {frame.memory.data(), *brel::FormatOf(desc.fmt), desc.width, desc.height};
}

}  // namespace

zod_driver_usecase_params_t Usecase(image_fmt_t fmt, uint32_t width, uint32_t height) {
  return {.in_fmt = fmt,
          .in_width = width,
          .in_height = height,
          .out_fmt = fmt,
          .out_width = width,
          .out_height = height,
          .max_interp_rate = 16,
          .multi_out_batch_en = 1,
          .pipeline_mode = ZOD_PIPELINE_SEQUENTIAL,
          .frame_rate_hint = 30.0,
          .fixed_vote_en = 1,  // reaches what the vote table lacks, such as a machine without FINT
          .breldma_shared_en = 1,
          .scale_mode_disable = 1};
}

zod_driver_usecase_params_t ServiceWorstCase(zod_driver_usecase_params_t usecase) {
  usecase.in_fmt = usecase.out_fmt = IMAGE_FMT_P010_BREL;
  usecase.in_width = usecase.out_width = 3840;
  usecase.in_height = usecase.out_height = 2160;
  return usecase;
}

zod_dynamic_ctrls_t FixedRate(uint32_t interp_rate) {
  return {.interp_rate = interp_rate, .left_frame_copy = 1, .right_frame_copy = 1};
}

zod_dynamic_ctrls_t NominalRates(double in_fps, double out_fps) {
  return {.use_nom_frame_rate = 1,
          .nom_input_frame_rate = in_fps,
          .nom_output_frame_rate = out_fps,
          .snap_thresh_ratio = 0.21,
          .left_frame_copy = 1,
          .right_frame_copy = 1};
}

std::vector<Picture> Clip(const test::Scene& scene, int frames, int width, int height) {
  std::vector<Picture> clip;
  for (int time = 0; time < frames; ++time) clip.push_back(test::Draw(scene, time, width, height));
  return clip;
}

std::unique_ptr<OwnedImage> MakeFrame(image_fmt_t fmt, uint32_t width, uint32_t height, uint32_t stride) {
  if (stride == 0) return std::make_unique<OwnedImage>(test::DescOf(fmt, width, height));
  image_fmt_desc_t desc;
  EXPECT_EQ(image_fmt_get_desc_(fmt, width, height, stride, zox::AlignUp(height, 32), false, &desc), ZOX_OK);
  return std::make_unique<OwnedImage>(desc);
}

void Write(const Picture& picture, OwnedImage& frame) {
  if (!image_fmt_is_brel(frame.image.fmt_desc.fmt)) {
    picture.CopyTo(frame.Row(0, 0), frame.Row(1, 0), frame.image.fmt_desc.planes[0].stride);
    return;
  }
  const brel::Frame brel = BrelFrame(frame);
  for (int y = 0; y < picture.height; ++y) brel.luma().WriteRow(y, &picture.luma[y * picture.width]);
  for (int y = 0; y < picture.height / 2; ++y) brel.chroma().WriteRow(y, &picture.chroma[y * picture.width]);
  brel.Finish();
}

Picture Read(const OwnedImage& frame) {
  const image_fmt_desc_t& desc = frame.image.fmt_desc;
  const int width = desc.width;
  const int height = desc.height;
  if (!image_fmt_is_brel(desc.fmt)) {
    return Picture::From(frame.Row(0, 0), frame.Row(1, 0), desc.planes[0].stride, width, height);
  }
  const brel::Frame brel = BrelFrame(frame);
  EXPECT_TRUE(brel.IsWritten());
  Picture picture{width, height, std::vector<uint8_t>(width * height), std::vector<uint8_t>(width * height / 2)};
  for (int y = 0; y < height; ++y) brel.luma().ReadRow(y, &picture.luma[y * width]);
  for (int y = 0; y < height / 2; ++y) brel.chroma().ReadRow(y, &picture.chroma[y * width]);
  return picture;
}

UniformMotion::UniformMotion(const zod_mbi_desc_t& desc, int dx, int dy)
    : memory_(desc.width * desc.height * sizeof(uint32_t)) {
  const auto sixteenths = [](int pixels) { return static_cast<uint32_t>(pixels * 16) & 0xFFF; };
  std::fill_n(reinterpret_cast<uint32_t*>(memory_.data()), desc.width * desc.height,
              sixteenths(dx) | sixteenths(dy) << 16);
  const zod_buf_desc_t buf{-1, memory_.address(), static_cast<uint32_t>(memory_.size()), 0};
  EXPECT_EQ(zod_mbi_init(&mbi_, &desc, &buf), ZOX_OK);
}

Rig::Rig(const zod_driver_usecase_params_t& wanted, const zod_driver_params_t& params)
    : usecase(wanted),
      out_stride(zox::AlignUp(wanted.out_width, params.fint_supported ? kFintStrideAlign : kAlgoStrideAlign)) {
  usecase.multi_out_batch_en = params.fint_supported;
  worst_case = usecase;
  EXPECT_EQ(zod_mc_config_setup(&mc_config_, kMcParams), ZOX_OK);
  EXPECT_EQ(driver.Init(params), ZOX_OK);
}

Scratch Rig::MakeScratch(uint8_t fill) {
  int count = 0;
  EXPECT_EQ(driver.GetNumScratchReq(worst_case, count), ZOX_OK);
  std::vector<zod_buf_prop_t> props(count);
  EXPECT_EQ(driver.GetScratchReq(worst_case, props.data(), count), ZOX_OK);

  Scratch made;
  for (int i = 0; i < count; ++i) {
    // The arena gets not a byte more than it asked for; the vision engine takes whole pages only.
    const uint32_t size = props[i].needs_fd ? zox::AlignUp(props[i].size, 4096) : props[i].size;
    made.bufs.push_back({/*fd=*/i, made.memory.emplace_back(size, fill).address(), size, 0});
  }
  return made;
}

int Rig::SetScratch(Scratch& offered) {
  return driver.SetScratch(worst_case, offered.bufs.data(), static_cast<int>(offered.bufs.size()));
}

int Rig::Open() {
  if (scratch.bufs.empty()) {
    scratch = MakeScratch();
    if (const int status = SetScratch(scratch)) return status;
  }
  in_frame = MakeFrame(usecase.in_fmt, usecase.in_width, usecase.in_height);
  for (auto& frame : out_frames) frame = MakeFrame(usecase.out_fmt, usecase.out_width, usecase.out_height, out_stride);
  interval_ = 0;
  return driver.OpenUsecase(usecase);
}

int Rig::Call(const InParams& in, const InOutReq& req) {
  calls += "{" + std::to_string(req.num_in) + "," + std::to_string(req.num_out) + "} ";
  OutParams out{.num_out = req.num_out};
  for (int i = 0; i < req.num_out; ++i) {
    out_frames[i]->memory.Fill(0);
    out.out_frames[i] = &out_frames[i]->image;
  }
  const uint64_t allocations_before = test::AllocationCount();
  const int status = driver.Process(in, out, last_meta);
  allocations += test::AllocationCount() - allocations_before;
  if (status != ZOX_OK) return status;

  for (uint32_t i = 0; i < last_meta.num_out; ++i) {
    const ZodOutReleaseEntry& entry = last_meta.outputs[i];
    const Picture picture = entry.flags & ZOD_OUT_FILLED ? Read(*out_frames[i]) : Picture{};
    outputs.push_back({picture, interval_ + entry.time_point, entry.flags});
  }
  if (last_meta.flags & ZOD_RELEASE_END_OF_SET) ++interval_;
  if (last_meta.flags & ZOD_RELEASE_END_OF_STREAM) interval_ = 0;
  return ZOX_OK;
}

bool Rig::WantsInput() const {
  InOutReq req;
  if (drains && driver.IsDraining()) return false;
  return driver.GetInOutReq(dyn, 1, false, req) != ZOX_OK || req.num_in != 0;
}

int Rig::Step(const Picture* picture) {
  const bool with_input = WantsInput();
  InParams in{.dyn_ctrls = dyn, .mc_config_params = kMcParams, .mc_config = &mc_config_};
  in.eos = with_input && picture == nullptr;
  if (with_input && picture != nullptr) {
    Write(*picture, *in_frame);
    in.in_frame = &in_frame->image;
    if (complete_input) complete_input(in);
  }
  InOutReq req;
  if (const int status = driver.GetInOutReq(dyn, with_input, in.eos, req)) return status;
  return Call(in, req);
}

int Rig::Feed(const Picture* picture) {
  do {
    if (const int status = Step(picture)) return status;
  } while (!WantsInput());
  return ZOX_OK;
}

int Rig::Convert(const std::vector<Picture>& clip) {
  calls.clear();
  outputs.clear();
  for (const Picture& picture : clip) {
    if (const int status = Feed(&picture)) return status;
  }
  return Feed(nullptr);
}

std::vector<Picture> Rig::Pictures() const {
  std::vector<Picture> pictures;
  for (const Output& output : outputs) pictures.push_back(output.picture);
  return pictures;
}

}  // namespace driver_test
