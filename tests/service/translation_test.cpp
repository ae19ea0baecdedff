// Ports, use-case parameters and controls on their way to the driver's records.
#include <cmath>
#include <functional>

#include "service/controls.h"
#include "service/ports.h"
#include "service/usecase_params.h"
#include "service_test.h"

namespace service_test {
namespace {

using namespace zod::service;

// The allocation is larger than the picture, so a grid taken from the wrong pair would show: 2048
// x 1088 gives 256 x 136 blocks of 8, the picture 240 x 135.
constexpr HostPortDesc kFullHd = {1920, 1080, 2048, 1088, KOLO_COLOR_NV12};

struct Translated {
  explicit Translated(const std::vector<HostUsecaseParam>& params, HostPortDesc in = kFullHd,
                      HostPortDesc out = kFullHd)
      : status(GetDriverUsecaseParamsFromKolo(in, out, {params.data(), static_cast<int32_t>(params.size())}, usecase,
                                              options)) {}

  zod_driver_usecase_params_t usecase{};
  HostUsecaseOptions options;
  // Has to stay the last member. Members are initialised in the order of their declaration, and
  // the call that yields the status writes into usecase and options; with the status first,
  // usecase{} would wipe the result.
  int status;
};

TEST(Ports, OddSizesGrowWhereThereIsRoom) {
  // True stands for both sides growing by one, false for neither. In the third row the width has
  // room but the height has none, so both stay odd. P010 needs 1920 * 2 = 3840 in the third field,
  // and 3839 is one short. Format 2 stays odd in spite of enough room.
  const std::pair<HostPortDesc, bool> cases[] = {
      {{1919, 1079, 0, 0, KOLO_COLOR_NV12_BREL}, true},   {{1919, 1079, 1920, 1080, KOLO_COLOR_NV12}, true},
      {{1919, 1079, 1920, 1079, KOLO_COLOR_NV21}, false}, {{1919, 1079, 3839, 1080, KOLO_COLOR_P010}, false},
      {{1919, 1079, 3840, 1080, KOLO_COLOR_P010}, true},  {{1919, 1079, 1920, 1080, 2}, false},
  };
  for (const auto& [port, grows] : cases) {
    const HostPortDesc copy = CopyPortFormat(port);
    EXPECT_EQ(std::pair(+copy.width, +copy.height), std::pair(1919 + grows, 1079 + grows)) << port.color_format;
  }
}

TEST(Ports, HaveBufferAttributes) {
  // Linear formats fill two planes; a height of 1081 leaves 540 chroma rows, rounded down. 131070
  // * 65535 exceeds 32 bits and is held at UINT32_MAX, while 131070 * 32767 still fits. Compressed
  // formats fill four planes, with 1080 rounded up to 1088 rows and 544 for chroma. A width of
  // zero is no error and gives zeros throughout.
  const struct {
    HostPortDesc port;
    std::vector<uint32_t> strides, sizes;
  } cases[] = {
      {{1920, 1080, 1920, 1081, 3}, {1920, 1920, 0, 0}, {1920 * 1081, 1920 * 540, 0, 0}},
      {{1920, 1080, 1920, 1088, KOLO_COLOR_P010}, {3840, 3840, 0, 0}, {3840 * 1088, 3840 * 544, 0, 0}},
      {{1920, 1080, 65535, 65535, KOLO_COLOR_P010}, {131070, 131070, 0, 0}, {UINT32_MAX, 131070u * 32767, 0, 0}},
      {{1920, 1080, 0, 0, KOLO_COLOR_NV21_BREL}, {64, 1920, 64, 1920}, {12288, 1920 * 1088, 8192, 1920 * 544}},
      {{1920, 1080, 0, 0, KOLO_COLOR_P010_BREL}, {64, 3840, 64, 3840}, {20480, 3840 * 1088, 12288, 3840 * 544}},
      {{1920, 1080, 0, 0, KOLO_COLOR_TP10_BREL}, {64, 2560, 64, 2560}, {20480, 2560 * 1088, 12288, 2560 * 544}},
      {{0, 1080, 0, 0, KOLO_COLOR_NV12_BREL}, {0, 0, 0, 0}, {0, 0, 0, 0}},
  };
  for (const auto& c : cases) {
    kolo_buffer_attributes attributes = {.index = 9};
    ASSERT_EQ(kolo_get_buffer_attributes(&attributes, c.port), 0);
    EXPECT_EQ(attributes.index, 0u);
    EXPECT_THAT(attributes.plane_stride, testing::ElementsAreArray(c.strides));
    EXPECT_THAT(attributes.plane_size, testing::ElementsAreArray(c.sizes));
  }

  LogCapture log;
  kolo_buffer_attributes untouched = {.index = 9};
  EXPECT_EQ(kolo_get_buffer_attributes(&untouched, {1920, 1080, 1920, 1080, 9}), 1);
  EXPECT_EQ(untouched.index, 9u);
  EXPECT_EQ(kolo_get_buffer_attributes(nullptr, kFullHd), 1);
  // The capture began before both refused calls, so equality also shows that the unknown format 9
  // is refused without a message.
  EXPECT_EQ(log.Text(), "kolo_get_buffer_attributes: Null pointer recived\n");
}

TEST(UsecaseParams, EachKeySetsItsField) {
#define READ(expression) [](const Translated& t) -> double { return t.expression; }
  // Values arrive as 64 bits. Key 3 keeps the low 32, so 0x100000007 becomes 7, whereas key 7 asks
  // whether the whole value is nonzero, so 0x100000000 counts as 1. Key 11 sets two fields.
  // Strength 99 is divided by ten and cut to 9; 77 merely marks an option that is not set.
  const struct {
    HostUsecaseParam param;
    double (*read)(const Translated&);
    double by_default, expected;
  } cases[] = {
      {Param(0, 1), READ(usecase.pipeline_mode), 0, 2},
      {Param(1, 2), READ(usecase.latency_mode), 0, 2},
      {Param(2, 24), READ(usecase.frame_rate_hint), 30, 24},
      {Param(3, 0x100000007), READ(usecase.force_half_res), 0, 7},
      {Param(4, 1), READ(usecase.advance_out_frame_seq), 0, 1},
      {Param(5, -3), READ(usecase.max_nom_in_frame_rate), 0, -3},
      {Param(6, 1), READ(usecase.force_gme_disable), 0, 1},
      {Param(7, 0x100000000), READ(options.mvr_no_overlap), 0, 1},
      {Param(8, 0x100000002), READ(usecase.mbi_desc.format), 5, 7},
      {Param(8, 2), READ(usecase.low_res_mbi_en), 1, 0},
      {PortParam({1921, 1080, 0, 0, KOLO_COLOR_NV21_BREL}), READ(usecase.ext_ds_width), 0, 1922},
      {PortParam({960, 540, 1024, 544}), READ(options.ext_ds_fmt_desc.has_value()), 0, 1},
      {Param(10, 1), READ(usecase.full_search_me_en), 0, 1},
      {Param(11, 5), READ(usecase.camera_2x_into_1x_mv), 0, 5},
      {Param(11, 5), READ(usecase.camera_vote_en), 0, 1},
      {Param(12, 1), READ(options.camera_gfb_decision_disable), 0, 1},
      {Param(13, 2), READ(usecase.mv_dir), 0, 2},
      {Param(14, 3), READ(options.max_num_initial_frame_repeats), 0, 3},
      {Param(15, 99), READ(options.local_fb_strength_level.value_or(77)), 77, 9},
      {Param(16, 1), READ(usecase.scale_mode_disable), 0, 1},
  };
#undef READ
  for (const auto& c : cases) {
    // Checking the untouched translation first proves that the expected value comes from the key
    // and was not there before.
    EXPECT_EQ(c.read(Translated({})), c.by_default) << "key " << c.param.key;
    const Translated translated({c.param});
    EXPECT_EQ(translated.status, ZOX_OK);
    EXPECT_EQ(c.read(translated), c.expected) << "key " << c.param.key;
  }
}

TEST(UsecaseParams, TheMetadataGridsFollowKeysThatComeLater) {
  constexpr HostPortDesc kHd = {1280, 720, 1280, 720};
  // The half-resolution key stands behind the grid key, yet still counts: 1280 x 720 would give
  // 160 x 90 blocks, and half of that is 80 x 45. The low grid halves again, with 22.5 rows
  // rounded up to 23.
  const Translated translated({Param(KOLO_KEY_EXT_MBI, 1), Param(KOLO_KEY_FORCE_HALF_RES, 1)}, kHd, kHd);
  EXPECT_EQ(translated.usecase.mbi_desc, (zod_mbi_desc_t{ZOD_MBI_DRUSK3, 80, 45}));
  EXPECT_EQ(translated.usecase.low_res_mbi_desc, (zod_mbi_desc_t{ZOD_MBI_DRUSK3, 40, 23}));
}

TEST(UsecaseParams, BadEntriesAreNamed) {
  // The text is what the key's own setter logs. A frame rate of -1 is refused without one, which
  // leaves the messages of the callers. Keys 8 and 9 also check the value type, and a downscale
  // port needs more than 900 for a width of 960.
  const std::pair<HostUsecaseParam, const char*> cases[] = {
      {Param(0, 2), "SetUsecasePipeline: Unsupported usecase pipeline mode (2)\n"},
      {Param(1, -1), "SetUsecaseLatency: Unsupported usecase latency mode (-1)\n"},
      {Param(2, -1), ""},
      {Param(8, 4), "SetUsecaseExtMbiOpts: Unsupported usecase external mbi format (4)\n"},
      {{.key = 8, .value_type = KOLO_VALUE_PORT}, "SetUsecaseExtMbiOpts: Invalid value type: 1\n"},
      {Param(9, 0), "SetUsecaseExtDsOpts: Invalid value type: 0\n"},
      {PortParam({960, 540, 0, 0, 3}), "SetUsecaseExtDsOpts: Unsupported external downscale pixel format\n"},
      {PortParam({960, 540, 900, 540}), "SetUsecaseExtDsOpts: Unable to set external downscale image_fmt_desc_t\n"},
      {Param(13, 3), "SetUsecaseMvDir: Unsupported usecase motion vector direction (3)\n"},
      {Param(15, 101), "SetUsecaseLocalFbStrength: Invalid local fallback strength of 101\n"},
  };
  for (const auto& [param, message] : cases) {
    LogCapture log;
    // A valid entry goes first, so that the reported index must be 1 and cannot be a constant 0.
    EXPECT_EQ(Translated({Param(16, 1), param}).status, ZOX_FAILED);
    EXPECT_EQ(log.Text(), std::string(message) + "ApplyUsecaseConfig: Invalid usecase config param at index 1 (key=" +
                              std::to_string(param.key) +
                              ")\nUpdateDriverUsecaseParams: Unable to apply usecase config" +
                              (param.key == KOLO_KEY_EXT_MBI ? " using the post map\n" : "\n"));
  }
}

TEST(UsecaseParams, BothPortsNeedTheSameKnownFormat) {
  LogCapture log;
  // Format 2 also differs from the output's NV12, but the log shows just the unsupported input, so
  // the formats are checked one by one before they are compared.
  EXPECT_EQ(Translated({}, {.color_format = 2}, kFullHd).status, ZOX_FAILED);
  EXPECT_EQ(Translated({}, kFullHd, {.color_format = 9}).status, ZOX_FAILED);
  EXPECT_EQ(Translated({}, kFullHd, {.color_format = KOLO_COLOR_NV21}).status, ZOX_FAILED);
  EXPECT_THAT(log.Texts(), ElementsAre(HasSubstr("Unsupported input"), HasSubstr("Unsupported output"),
                                       HasSubstr("format must match")));
}

TEST(UsecaseParams, TheWorstCaseHasItsOwnDownscaledFrame) {
  const HostUsecaseParam param = PortParam({320, 180});
  // Left uninitialised, so the values below must be written by the call. The parameter's 320 x 180
  // must not show up in them.
  zod_driver_usecase_params_t usecase;
  ASSERT_EQ(GetWorstcaseDriverUsecaseParamsFromKolo({&param, 1}, usecase), ZOX_OK);
  EXPECT_EQ(std::tuple(usecase.ext_ds_fmt, usecase.ext_ds_width, usecase.ext_ds_height),
            std::tuple(IMAGE_FMT_P010_BREL, 1920u, 1080u));
}

TEST(MbiQuery, GivesGridsAndSizes) {
  using Props = std::tuple<int, int, int, uint32_t, uint32_t>;
  const auto tuple_of = [](HostMbiProps p) {
    return Props(p.present, p.width_blocks, p.height_blocks, p.size, p.alignment);
  };
  // 129600 is 240 * 135 * 4 bytes, without padding; 139264 equals 256 * 136 * 4, a padded grid. At
  // 3840 x 2160 a block covers twice as much each way, so the grid stays 240 x 135. Half
  // resolution turns 135 rows into 68, rounded up. Formats 2 and 3 have no low grid.
  const struct {
    uint32_t format;
    HostPortDesc port;
    int64_t force_half_res;
    Props full, low;
  } cases[] = {
      {0, kFullHd, 0, {1, 240, 135, 139264, 4096}, {1, 120, 68, 34816, 4096}},
      {1, kFullHd, 0, {1, 240, 135, 129600, 4096}, {1, 120, 68, 32640, 4096}},
      {2, kFullHd, 0, {1, 240, 135, 139264, 4096}, {}},
      {3, kFullHd, 0, {1, 240, 135, 129600, 4096}, {}},
      {1, {3840, 2160}, 0, {1, 240, 135, 129600, 4096}, {1, 120, 68, 32640, 4096}},
      {1, kFullHd, 1, {1, 120, 68, 32640, 4096}, {1, 60, 34, 8160, 4096}},
  };
  // Shared by the cases without clearing. The third case follows one that filled both entries, so
  // its empty low grid shows that the query overwrites an entry that does not apply.
  HostMbiProps props[2];
  for (const auto& c : cases) {
    const HostUsecaseParam param = Param(KOLO_KEY_FORCE_HALF_RES, c.force_half_res);
    ASSERT_EQ(kolo_svc_query_zod_mbi_req_zod(c.format, &c.port, &param, 1, props), KOLO_OK);
    EXPECT_EQ(tuple_of(props[0]), c.full);
    EXPECT_EQ(tuple_of(props[1]), c.low);
  }
  LogCapture log;
  EXPECT_EQ(kolo_svc_query_zod_mbi_req_zod(4, &kFullHd, nullptr, 0, props), KOLO_FAILED);
  EXPECT_EQ(log.Text(), "GetKoloMbiProps: Invalid external mbi format (4) provided\n");
}

TEST(Controls, TheLevelChoosesStrengthAndBypass) {
  // Levels 0 and 1 map to strengths 1 and 0, the other way round. Out of range, 7 and -1 get the
  // top strength of 3, but not the bypass, which belongs to level 3 itself.
  for (const auto& [level, strength] : {std::pair<int16_t, int>{0, 1}, {1, 0}, {2, 2}, {3, 3}, {7, 3}, {-1, 3}}) {
    const HostDynCtrls host = {.valid = 1, .level = level};
    McConfigParams params{};
    zod_dynamic_ctrls_t dyn{};
    SelectMcConfig(host, params);
    TranslateDynamicCtrls(host, {}, dyn);
    EXPECT_EQ(params.strength, strength);
    EXPECT_EQ(dyn.interp_bypass != 0, level == 3);
  }
}

TEST(Controls, SelectTheConfigButLeaveWhatTheUsecaseChose) {
  // The local strength and the feature flags must survive both calls; the frame count must not,
  // and ends at 0.
  McConfigParams params = {.local_fb_strength = 7, .feature_flags = 3, .num_interp_frames = 1};
  SelectMcConfig({.valid = 1, .mode = 1, .smart_fb_level = 55}, params);
  EXPECT_EQ(std::tuple(params.type, params.smart_fb_strength, params.scaling.in_quality), std::tuple(1, 5, 1u));
  // A level of 250 would be 25 after the division by ten and is limited to 10, where 55 gave 5.
  // Quality 9 becomes 3, as the 0 before became 1.
  SelectMcConfig({.valid = 1, .mode = 2, .smart_fb_level = 250, .residual_gain = 0.5, .in_quality = 9}, params);
  EXPECT_EQ(std::tuple(params.type, params.smart_fb_strength, params.scaling.in_quality), std::tuple(0, 10, 3u));
  EXPECT_EQ(params.scaling.residual_gain, 0.5f);
  EXPECT_EQ(std::tuple(params.local_fb_strength, params.feature_flags, params.num_interp_frames),
            std::tuple(7, 3u, 0u));
}

TEST(Controls, TheUsecaseChoosesFeaturesAndLocalFallback) {
  // Flag 1 needs both the no-overlap key and half resolution. The camera key adds 2 and the
  // decision key 4, hence 6. Local strength is 5 by default and 10 with the camera key, but an
  // explicit one wins, even 0.
  const struct {
    std::vector<HostUsecaseParam> params;
    uint32_t feature_flags;
    uint16_t local_fb_strength;
  } cases[] = {
      {{Param(KOLO_KEY_MVR_NO_OVERLAP, 1)}, 0, 5},
      {{Param(KOLO_KEY_MVR_NO_OVERLAP, 1), Param(KOLO_KEY_FORCE_HALF_RES, 1)}, 1, 5},
      {{Param(KOLO_KEY_CAMERA_2X_INTO_1X_MV, 1), Param(KOLO_KEY_CAMERA_GFB_DECISION_DISABLE, 1)}, 6, 10},
      {{Param(KOLO_KEY_CAMERA_2X_INTO_1X_MV, 1), Param(KOLO_KEY_LOCAL_FB_STRENGTH, 0)}, 2, 0},
  };
  for (const auto& c : cases) {
    const Translated translated(c.params);
    const McConfigParams params = DefaultMcConfigParams(translated.usecase, translated.options);
    EXPECT_EQ(std::pair(params.feature_flags, params.local_fb_strength),
              std::pair(c.feature_flags, c.local_fb_strength));
  }
}

TEST(Controls, RatesCountOnlyInTheirMode) {
  const auto rates = [](uint32_t mode, uint8_t nominal) {
    zod_dynamic_ctrls_t dyn = kDefaultDynCtrls;
    TranslateDynamicCtrls({.valid = 1,
                           .mode = mode,
                           .interp_rate = 3,
                           .use_nom_frame_rate = nominal,
                           .nom_input_frame_rate = 24,
                           .nom_output_frame_rate = 60},
                          {}, dyn);
    return std::vector<double>{1.0 * dyn.use_nom_frame_rate, 1.0 * dyn.interp_rate, dyn.nom_input_frame_rate,
                               dyn.nom_output_frame_rate, dyn.snap_thresh_ratio};
  };
  EXPECT_THAT(rates(0, 0), ElementsAre(0, 0, 0, 0, 0));
  EXPECT_THAT(rates(0, 1), ElementsAre(0, 0, 0, 0, 0));
  EXPECT_THAT(rates(1, 0), ElementsAre(0, 3, 0, 0, 0));
  // Mode 2 takes the nominal pair and ignores the interpolation rate of 3. The 9 is stored as a
  // plain 1.
  EXPECT_THAT(rates(2, 9), ElementsAre(1, 0, 24, 60, 0.21));
}

TEST(Controls, TheHintComesInStepsWithGpuMetadata) {
  const auto hint_with = [](HostMbiFormat format, double hint) {
    zod_dynamic_ctrls_t dyn{};
    TranslateDynamicCtrls({.valid = 1, .frame_rate_hint = hint}, Translated({Param(KOLO_KEY_EXT_MBI, format)}).usecase,
                          dyn);
    return dyn.frame_rate_hint;
  };
  // Hints are not rounded to the nearest step: 20 lies closer to 15 but gives 30, and 50 gives 60
  // although 45 is nearer. Negative values and NAN end at 15, while 0 stays 0.
  const std::pair<double, double> cases[] = {{0, 0}, {50, 60}, {47, 45}, {20, 30}, {19.99, 15}, {-1, 15}, {NAN, 15}};
  for (const auto& [hint, step] : cases) EXPECT_EQ(hint_with(KOLO_MBI_GPU_ALIGNED, hint), step);
  EXPECT_EQ(hint_with(KOLO_MBI_CODEC_ALIGNED, 47), 47);
}

}  // namespace
}  // namespace service_test
