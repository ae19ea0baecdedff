// References, their control blocks and their pools, on one thread.
#include <gtest/gtest.h>

#include <string>

#include "gen_pipeline/circular_pool.h"

namespace gen_pipeline {
namespace {

// Ids count up from 0 with each CreateRef on the pool, and a reader shares its id with its writer,
// so the notes in served tell who was called and in what order. The pool is declared after the
// resources that it points to, and is destroyed before them.
class Refs : public testing::Test {
 protected:
  // With a count of 0 the pool has no resources, so whoever asks has to wait. The array allows 2
  // at most.
  void Fill(int count) {
    ASSERT_EQ(pool.Init("numbers", {}), ZOX_OK);
    for (int i = 0; i < count; ++i) ASSERT_EQ(pool.AddResource(&resources[i]), ZOX_OK);
  }

  // A callback that notes "W<id> " or "R<id> ".
  RequestCallback Note() {
    return
        [this](RefInfo info) { served += (info.type == RefType::WRITE ? "W" : "R") + std::to_string(info.id) + " "; };
  }

  int resources[2] = {};
  CircularPool<int> pool;
  std::string served;
};

TEST_F(Refs, AResourceGoesToTheOldestWaitingWriterWithItsLastReference) {
  Fill(2);
  auto [a, a_out] = pool.CreateRef();
  auto [b, b_out] = pool.CreateRef();
  auto [c, c_out] = pool.CreateRef();
  auto [d, d_out] = pool.CreateRef();
  EXPECT_TRUE(a_out.TryAssignResource(Note()) && a_out.get() == &resources[0]);
  EXPECT_TRUE(b_out.TryAssignResource(Note()) && b_out.get() == &resources[1]);
  EXPECT_FALSE(c_out.TryAssignResource(Note()));
  EXPECT_FALSE(d_out.TryAssignResource(Note()));

  ReadRef<int> copy = a;
  a_out.Release();
  a.Release();
  EXPECT_EQ(served, "");
  // Two readers outlived the writer and kept resource 0 in use. The last of them passes it to c,
  // id 2, which asked before d.
  copy.Release();
  EXPECT_EQ(served, "W2 ");
  EXPECT_TRUE(c_out.TryAssignResource({}) && c_out.get() == &resources[0]);
  EXPECT_FALSE(d_out.TryAssignResource({}));
}

TEST_F(Refs, ReadersWaitForTheWritersEnd) {
  Fill(1);
  auto [reader, writer] = pool.CreateRef();
  ReadRef<int> late = reader;
  ReadRef<int> moved_away = reader;
  ASSERT_TRUE(writer.TryAssignResource({}));
  EXPECT_FALSE(reader.TryAssignResource(Note()));
  EXPECT_FALSE(moved_away.TryAssignResource(Note()));
  // The request does not move along with the reference, so served shows a single R0 for the two
  // that asked.
  const ReadRef<int> without_request = std::move(moved_away);
  EXPECT_TRUE(moved_away.IsNull());

  *writer = 7;
  writer.Release();
  EXPECT_EQ(served, "R0 ");
  EXPECT_TRUE(reader.TryAssignResource({}) && *reader == 7);
  // Asking after the writer's end succeeds at once, and the callback is not called.
  EXPECT_TRUE(late.TryAssignResource(Note()) && *late == 7);
  EXPECT_EQ(served, "R0 ");
}

TEST_F(Refs, AFailedWriterTellsItsReadersAndFreesTheResourceAtOnce) {
  Fill(1);
  auto [reader, writer] = pool.CreateRef();
  auto [d, d_out] = pool.CreateRef();
  ASSERT_TRUE(writer.TryAssignResource({}));
  EXPECT_FALSE(reader.TryAssignResource(Note()));
  EXPECT_FALSE(d_out.TryAssignResource(Note()));

  writer.Invalidate({1, 5});
  // The reader is told first. Then the resource goes to d, id 1, although the reader still has its
  // reference, because a failed value leaves nothing to read.
  EXPECT_EQ(served, "R0 W1 ");
  EXPECT_TRUE(d_out.TryAssignResource({}) && d_out.get() == &resources[0]);
  EXPECT_TRUE(reader.TryAssignResource({}));
  EXPECT_EQ(reader.get(), nullptr);
  EXPECT_EQ(reader.GetErrorInfo(), (ErrorInfo{1, 5}));
}

TEST_F(Refs, ReadersOfAWriterThatNeverAskedGetAResourceThemselves) {
  Fill(0);
  auto [gone, gone_out] = pool.CreateRef();
  EXPECT_FALSE(gone_out.TryAssignResource(Note()));
  auto [early, early_out] = pool.CreateRef();
  EXPECT_FALSE(early.TryAssignResource(Note()));
  // This writer ends without having asked for a resource, so its waiting reader needs one from the
  // pool. The late reader below gets into the same position by asking after its writer's end.
  early_out.Release();
  auto [late, late_out] = pool.CreateRef();
  late_out.Release();
  EXPECT_FALSE(late.TryAssignResource(Note()));
  gone.Release();  // it loses its place at the head of the line
  gone_out.Release();

  EXPECT_EQ(pool.AddResource(nullptr), ZOX_NULL_ARG);
  // Resource 0 goes to early, id 1, and resource 1 to late, id 2. The first in line would have
  // been gone, had it kept its place.
  for (int& resource : resources) EXPECT_EQ(pool.AddResource(&resource), ZOX_OK);
  EXPECT_EQ(served, "R1 R2 ");
  EXPECT_TRUE(late.TryAssignResource({}) && late.get() == &resources[1]);
}

TEST_F(Refs, HaveNames) {
  Fill(0);
  EXPECT_STREQ(pool.CreateRef().first.name(), "numbers");
  EXPECT_EQ(pool.CreateRef(std::string(40, 'x').c_str()).second.name(), std::string(31, 'x'));

  WriteRef<int> null = NullRef{};
  EXPECT_TRUE(null.IsNull() && !null && null.TryAssignResource({}) && null.get() == nullptr);
  EXPECT_STREQ(null.name(), "Null");
  EXPECT_EQ(null.id(), UINT64_MAX);
}

TEST_F(Refs, ChecksSkipNullOnesOnlyIfAsked) {
  Fill(0);
  const ReadRef<int> none = pool.CreateRef().first;
  const ReadRef<int> null;
  ReadRef<int> three = none, four = none;
  // Each copy keeps its own error, so none stays without one although all three come from the same
  // reference.
  three.Invalidate({1, 3});
  four.Invalidate({1, 4});
  EXPECT_EQ(CheckRefsAllowNull(three, none), (ErrorInfo{1, 3}));
  EXPECT_EQ(CheckRefsAllowNull(three, four), (ErrorInfo{1, 3}));
  EXPECT_EQ(CheckRefsAllowNull(null, four), (ErrorInfo{1, 4}));
  EXPECT_EQ(CheckRefsAllowNull(none, null), ErrorInfo{});
  EXPECT_EQ(CheckRefsAllowNull(null, null), ErrorInfo{});
  // The first reference passes, then the null one settles the result as {0, 2}, whatever error
  // four holds.
  EXPECT_EQ(CheckRefs(none, null, four), (ErrorInfo{0, 2}));
}

TEST(RefsDeathTest, MisuseStopsTheProgram) {
  struct : impl::PoolRefIntf {
    void RequestResource(impl::RefCtrlBlk&) override {}
    void UnlinkRefCtrlBlk(impl::RefCtrlBlk&) override {}
  } no_pool;
  const auto release_twice = [&] {
    const impl::SharedRefCtrlBlk blk(new impl::RefCtrlBlk("", 0, no_pool, impl::RefCtrlBlk::ResourceState::WRITEABLE));
    blk->MakeResourceReadable();
    // The first call took the block out of WRITEABLE, so this one trips the assertion.
    blk->MakeResourceReadable();
  };
  EXPECT_DEATH(release_twice(),
               "ZODDriver/libs/GenPipeline/src/gen_pipeline_ref_base:470 resource_state_ == ResourceState::WRITEABLE");

  const auto clear_while_waited_for = [] {
    CircularPool<int> pool;
    WriteRef<int> writer = pool.CreateRef().second;
    // The pool has no resource to give, so the writer stays in the line that Clear requires to be
    // empty.
    writer.TryAssignResource({});
    pool.Clear();
  };
  EXPECT_DEATH(clear_while_waited_for(), "gen_pipeline_circular_pool_base:142 waiting_ctrl_blks_.size");
}

}  // namespace
}  // namespace gen_pipeline
