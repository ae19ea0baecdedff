// A pixel pipe moves pixels through a copy engine of the caller's choice: whole planes from one image to another, or,
// in ROI mode, rectangles of one plane to or from a linear region.
//
//   Init -> OpenUsecase -> TransferPlanes ...                                             -> CloseUsecase
//                       -> ActivateRoiMode -> TransferRoi, Wait ... -> DeActivateRoiMode ->
//
// Operations return 0, or a failure with a message; a failed query gives zeros, or the default ImageLimits. Without
// an open use case they return 1 silently, except that closing and sleeping succeed. One thread at a time uses a pipe,
// and the thread that started a transfer waits for it.
#pragma once

#include <memory>
#include <tuple>
#include <utility>

#include "zox/image.h"
#include "zox/image_limits.h"
#include "zox/pixel_pipe/types.h"

namespace zox::pixel_pipe {

class PixelPipeEngineImpl;

class ZOX_CLASS_API PixelPipe {
 public:
  using AlignedRoiParams = std::tuple<Status, RoiShape, LinearRegionDesc>;

  // ---- What a caller needs to size its tiles before it opens a use case ----

  static bool Supported();
  static bool EngineSupported(Engine engine);
  static bool EngineIsAsync(Engine engine);
  static bool WaitTypeSupported(WaitType wait_type, Engine engine);
  static BufProp GetScratchBufProp(Engine engine);
  static bool PixelPipeConfigSupported(const PixelPipeConfig& config);
  static std::pair<Status, ImageLimits> GetImageLimits(const PixelPipeConfig& config);
  static std::pair<Status, RoiLimits> GetRoiLimits(const PixelPipeConfig& config);
  // Rounds the shape, and the region's stride and scanlines, up so that a grid of such tiles meets the RoiLimits.
  static AlignedRoiParams GetAlignedRoiParams(const PixelPipeConfig& config, const RoiShape& shape,
                                              const LinearRegionDesc& region);
  static std::pair<Status, uint32_t> GetEfficientRoiWidth(const PixelPipeConfig& config);
  // When threads share a frame, their first rows must be multiples of this.
  static std::pair<Status, uint32_t> GetThreadSliceRowAlignment(const PixelPipeConfig& config);

  // ---- The use case ----

  PixelPipe();
  ~PixelPipe();  // closes the use case

  Status Init();
  // Closes an earlier use case first. The new one also takes smaller images, and the luma form of its format.
  Status OpenUsecase(const UsecaseParams& params, const BufDesc& scratch);
  // Ends ROI mode first. After a failure the use case is still open.
  Status CloseUsecase();

  std::pair<Status, UsecaseParams> GetUsecaseParams() const;
  AlignedRoiParams GetAlignedRoiParams(const RoiShape& shape, const LinearRegionDesc& region) const;
  std::pair<Status, uint32_t> GetEfficientRoiWidth() const;
  std::pair<Status, uint32_t> GetThreadSliceRowAlignment() const;

  Status Vote(const VoteParams& vote);  // refused while asleep
  Status EnterSleep();                  // waits for a transfer in flight
  Status ExitSleep();

  // ---- Transfers ----

  // Between images of the same format and size; complete on return. Refused in ROI mode.
  Status TransferPlanes(const image_t& src, image_t& dst, const TransferPlanesOpts& opts);

  // Ends an earlier activation. The image's buffer must stay until this one ends.
  Status ActivateRoiMode(const image_t& image, const RoiModeOpts& opts);
  // Waits for a transfer in flight.
  Status DeActivateRoiMode();
  // The place of a later tile in a region that was laid out for the tile `roi_start_desc`.
  std::pair<Status, LinearRegionDesc> GetFrameLinearRegionDesc(const RoiDesc& roi_start_desc, const RoiDesc& roi_desc,
                                                               const LinearRegionDesc& start_region) const;
  // The ROI must fit the region and the plane, whose padding it may reach into.
  Status TransferRoi(const RoiDesc& roi, const LinearRegionDesc& region, const TransferRoiOpts& opts);
  // Completes the transfer in flight, if there is one. The result is also stored in `status`, unless that is null.
  Status Wait(Status* status = nullptr);

 private:
  std::unique_ptr<PixelPipeEngineImpl> impl_;  // null without a use case
};

// Walks a frame in tiles, and cuts the last ones of a row or a column to the frame. The frame begins at `start`.
//
//   for (RoiIterator tile(first, width, height); !tile.Done(); tile.UpdateRoiShape()) {
//     pipe.TransferRoi(tile.current, ...);
//     tile.current.row += first.height;   // the caller chooses the way
//   }
class ZOX_CLASS_API RoiIterator {
 public:
  RoiIterator(const RoiDesc& start, int32_t frame_width, int32_t frame_height);

  // True when `current` lies outside the frame, or a size is negative.
  bool Done() const;
  // Call it after each move of `current`.
  void UpdateRoiShape();

  RoiDesc current;

 private:
  bool InsideFrame() const;
  int64_t ColsLeft() const { return int64_t{start_.col} + frame_width_ - current.col; }
  int64_t RowsLeft() const { return int64_t{start_.row} + frame_height_ - current.row; }

  RoiDesc start_;
  int32_t frame_width_;
  int32_t frame_height_;
};

}  // namespace zox::pixel_pipe
