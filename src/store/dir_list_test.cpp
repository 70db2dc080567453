#include "store/dir_list.h"

#include <gtest/gtest.h>

#include "store/subscribed_dirs_list.h"
namespace ovx {
namespace {

std::string show(const DirList& list) {
    std::string out;
    for (const auto& dir : list) out += dir.name + "=" + std::to_string(dir.uid) + " ";
    return out;
}

TEST(DirList, KeepsFoldersBesideTheirParents) {
    DirList list;
    std::uint32_t uid = 0;
    for (const char* name : {"ab", "a-b", "A", "a.b", "a b", "\xC3\xA4", "a.B"}) list.add({name, ++uid});
    EXPECT_EQ(show(list), "\xC3\xA4=6 A=3 a.b=4 a b=5 a-b=2 ab=1 ");
    EXPECT_TRUE(list.hasChildren("a"));
    EXPECT_FALSE(list.hasChildren("ab"));
    EXPECT_TRUE(list.contains("A.B"));
    EXPECT_FALSE(list.contains("a."));

    DirList deep;
    deep.add({"x.y.z", 7});
    deep.add({"X", 3});
    EXPECT_EQ(show(deep.expandParents()), "X=3 x.y=0 x.y.z=7 ");
}

TEST(SubscribedDirsList, RenamesAFolderWithAllBelowIt) {
    SubscribedDirsList list;
    for (const char* name : {"Work", "Work.A", "Workshop", "work", "   ", ""}) EXPECT_TRUE(list.add(name));
    EXPECT_FALSE(list.renameHierarchy("Work", ""));
    EXPECT_FALSE(list.renameHierarchy("Play", "Job"));
    EXPECT_TRUE(list.renameHierarchy("WORK", "Job"));
    EXPECT_EQ(list.items(), (std::vector<std::string>{"Workshop", "Job", "Job.A"}));
    while (list.getItemCount() < SubscribedDirsList::most) ASSERT_TRUE(list.add(std::to_string(list.getItemCount())));
    EXPECT_FALSE(list.add("one more"));
    EXPECT_TRUE(list.add("JOB"));
}

}  // namespace
}  // namespace ovx
