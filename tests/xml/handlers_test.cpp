#include <gmock/gmock.h>

#include <filesystem>

#include "tests/support/common/handlers.h"

namespace {

// Every reader of every deliverable, and of the simulated parts beside them.
TEST(HandlersTest, EveryTemplateFindsItsHandlers)
{
    const std::filesystem::path build(SUITE_BUILD_DIR);
    std::vector<std::filesystem::path> files = {build / "velmond", build / "tarnix"};
    std::error_code error;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(build / "model", error))
        if (entry.path().extension() == ".so")
            files.push_back(entry.path());

    int templates = 0;
    for (const std::filesystem::path& file : files) {
        if (!std::filesystem::exists(file))
            continue;
        const OsTestHandlers handlers = OsTestFindHandlers(file);
        EXPECT_THAT(handlers.missing, testing::IsEmpty()) << file;
        templates += handlers.templates;
    }
    if (templates == 0)
        GTEST_SKIP() << "nothing built yet that reads XML along a template";
}

// The search itself: this program's tests hold a template with a handler that doesn't exist.
TEST(HandlersTest, MissingHandlerIsFound)
{
    const std::filesystem::path self = std::filesystem::read_symlink("/proc/self/exe");
    EXPECT_THAT(OsTestFindHandlers(self).missing, testing::Contains(testing::EndsWith("test.Gone (class CTestReader)")));
}

}  // namespace
