// The parser's work: each of up to two metadata buffers goes through the loader of its format.
#pragma once

#include <cstdint>

#include "algo/runtime/zod_workers.h"
#include "zod_mbi.h"
#include "zod_mv.h"

namespace zod::algo::mbi_parser::impl {

constexpr int kNumInputs = 2;

struct MbiParserCtx {
  struct Input {
    uintptr_t address;  // 0: there is none
    MvArrSetDesc_s set;
  };

  zod_mbi_desc_t desc;
  Input input[kNumInputs];
};

bool HasVectors(uint32_t format);

// Does nothing for address 0.
int ParseMbi(const zod_mbi_desc_t& desc, uintptr_t address, MvArrSetDesc_s* set, bool use_ref);

// All inputs: one after the other, or each on a worker of its own.
int ParseMbiSequentialRef(MbiParserCtx* ctx);
int ParseMbiSequential(MbiParserCtx* ctx);
int ParseMbiParallel(zod::utils::ZodWorkers<MbiParserCtx>& workers);

}  // namespace zod::algo::mbi_parser::impl
