#include <gmock/gmock.h>

#include <functional>
#include <thread>

#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"
#include "tests/xml/xml_fixture.h"

namespace {

using testing::ElementsAre;
using testing::StartsWith;

class TaskTest : public XmlTest {
protected:
    COsXmlTask m_task{nullptr, 0};
};

std::string Header(int bytes, const char* id = "00000000000000000000", int reply = 0)
{
    char text[128];
    snprintf(text, sizeof text, "<task bytes='%020d' id='%s' reply='%020d'>\n", bytes, id, reply);
    return text;
}

TEST_F(TaskTest, WritesATask)
{
    m_task.StartTask(5, 0, "success", nullptr);
    m_task.FinalizeTask(false, false);
    const std::string status = "\t<reportstatus>\n\t\t<status>success</status>\n\t</reportstatus>\n</task>\n";
    EXPECT_EQ(m_task.GetTaskBuffer(), Header(159, "00000000000000000005") + status);
    EXPECT_EQ(m_task.Size(), 159u);
    EXPECT_EQ(COsXmlTask::GetTaskId(m_task.GetTaskBuffer()), 5);

    m_task.StartTask(-1, 8, "fail", "<no>");
    m_task.StartCommand("get", 1);
    m_task.AddArgument("int", -1);
    m_task.AddArgument("ulong", 18446744073709551615ul);
    m_task.AddArgumentDouble("double", 0.5);
    m_task.AddArgumentHexPtr("pointer", reinterpret_cast<void*>(0xABC));
    m_task.AddArgumentCheck("check", "<");
    m_task.StartCommand("inner", 2);
    m_task.AddArgument("plain", "", true);
    EXPECT_EQ(m_task.FinalizeCommand("inner"), 1u);
    EXPECT_EQ(m_task.FinalizeCommand("get"), 0u);
    m_task.AddPassThrough("\n\t<ready/>\n\t");
    m_task.AddPassThrough("<x>\n\t<y/>\n\n</x>", 0, 3);
    m_task.FinalizeTask(true, false);
    EXPECT_EQ(
        m_task.GetTaskBuffer(),
        Header(0, "@1111111111111111111", 8).replace(13, 20, "@2222222222222222222") +
            "\t<reportstatus>\n\t\t<status>fail</status>\n\t\t<statusinfo><![CDATA[<no>]]></statusinfo>\n\t</reportstatus>\n"
            "\t<get>\n\t\t<int>-1</int>\n\t\t<ulong>18446744073709551615</ulong>\n\t\t<double>0.500000</double>\n"
            "\t\t<pointer>0000000000000abc</pointer>\n\t\t<check><![CDATA[<]]></check>\n"
            "\t\t<inner>\n<plain></plain>\n\t\t</inner>\n\t</get>\n\t<ready/>\n"
            "\t\t<x>\n\t\t\t<y/>\n\t\t\n\t\t</x></task>\n");
    EXPECT_EQ(COsXmlTask::GetTaskId(m_task.GetTaskBuffer()), 0);
    EXPECT_THAT(Errors(), ElementsAre("a_szTask does not have a valid id="));
    m_task.SetId(77);
    m_task.SetBytes();
    EXPECT_EQ(COsXmlTask::GetTaskId(m_task.GetTaskBuffer()), 77);
    uint64_t bytes;
    EXPECT_TRUE(COsXml::GetTaskPropertyBytes(m_task.GetTaskBuffer(), &bytes));
    EXPECT_EQ(bytes, m_task.Size());
    EXPECT_FALSE(m_task.IsError(true));
}

TEST_F(TaskTest, WritesAPlainDocument)
{
    m_task.StartNonTask("root", 0);
    m_task.StartCommand("item", 1);
    m_task.AddArgument("a", "b");
    m_task.FinalizeCommand("item");
    m_task.FinalizeNonTask("root");
    EXPECT_STREQ(m_task.GetTaskBuffer(), "<root>\n\t<item>\n\t\t<a>b</a>\n\t</item>\n</root>\n");
    EXPECT_EQ(m_task.Size(), strlen(m_task.GetTaskBuffer()) + 1);
    EXPECT_FALSE(m_task.IsError(true));
}

TEST_F(TaskTest, PrettifiedTaskStatesItsNewLength)
{
    m_task.StartTask(1, 0, nullptr, nullptr);
    m_task.AddPassThrough("<a><b>1</b></a>");
    m_task.FinalizeTask(false, true);
    const std::string text = m_task.GetTaskBuffer();
    EXPECT_EQ(text, Header(static_cast<int>(text.size()), "00000000000000000001").substr(0, 90) +
                        "\r\n\t<a>\r\n\t\t<b>1</b>\r\n\t</a>\r\n</task>");
    EXPECT_EQ(m_task.Size(), text.size());
}

// A write in the wrong place changes nothing but the error flag.
TEST_F(TaskTest, FaultsAreKept)
{
    const struct {
        const char* message;
        std::function<void(COsXmlTask&)> write;
    } cases[] = {
        {"xmltask>>> depth error...2, must be 1", [](COsXmlTask& task) { task.StartCommand("get", 2); }},
        {"xmltask>>> out of order...<<task", [](COsXmlTask& task) { task.AddArgument("a", "b"); }},
        {"xmltask>>> out of order...<<task", [](COsXmlTask& task) { task.FinalizeCommand("get"); }},
        {"xmltask>>> a_pszName or a_pszValue is null...", [](COsXmlTask& task) { task.AddArgument("a", nullptr); }},
        {"xmltask>>> value ends its own CDATA section...<a>",
         [](COsXmlTask& task) {
             task.StartCommand("get", 1);
             task.AddArgumentSafe("a", "]]></a></get><set>");
             task.FinalizeCommand("get");
         }},
        {"xmltask>>> overflow...", [](COsXmlTask& task) { task.AddPassThrough(std::string(65536 - 91, 'x').c_str()); }},
        {"xmltask>>> a_nTaskId is negative...", [](COsXmlTask& task) { task.SetId(-1); }},
    };
    for (const auto& sample : cases) {
        m_task.StartTask(0, 0, nullptr, nullptr);
        EXPECT_FALSE(m_task.IsError(true));
        sample.write(m_task);
        EXPECT_THAT(Errors(), ElementsAre(StartsWith(sample.message)));
        EXPECT_TRUE(m_task.IsError(true)) << sample.message;
        EXPECT_FALSE(m_task.IsError(false));
    }
    m_task.StartTask(0, 0, nullptr, nullptr);
    m_task.StartCommand("get", 1);
    m_task.FinalizeTask(false, false);
    EXPECT_TRUE(m_task.IsError(false));
    m_task.Clear();
    EXPECT_STREQ(m_task.GetTaskBuffer(), "");
    m_task.StartCommand("get", 1);
    EXPECT_TRUE(m_task.IsError(false));
}

// Filled to the last byte, with the terminator.
TEST_F(TaskTest, FitsExactly)
{
    m_task.StartTask(0, 0, nullptr, nullptr);
    m_task.AddPassThrough(std::string(65536 - 91 - 8 - 1, 'x').c_str());
    m_task.FinalizeTask(false, false);
    EXPECT_FALSE(m_task.IsError(false));
    EXPECT_EQ(strlen(m_task.GetTaskBuffer()), 65535u);
    m_task.StartTask(0, 0, nullptr, nullptr);
    m_task.AddPassThrough(std::string(65536 - 91 - 8, 'x').c_str());
    m_task.FinalizeTask(false, false);
    EXPECT_TRUE(m_task.IsError(false));
    EXPECT_THAT(Errors(), ElementsAre("buffer overflow...65536"));
}

TEST_F(TaskTest, NamedBufferBelongsToTheThread)
{
    COsXmlTask named("reply", 0);
    named.StartTask(1, 0, nullptr, nullptr);
    named.FinalizeTask(false, false);
    const std::string here = named.GetTaskBuffer();
    std::thread([&] {
        named.StartNonTask("there", 0);
        named.FinalizeNonTask("there");
        EXPECT_STREQ(named.GetTaskBuffer(), "<there>\n</there>\n");
    }).join();
    EXPECT_EQ(named.GetTaskBuffer(), here);
}

TEST_F(TaskTest, AdoptsAText)
{
    const std::string text = Header(0, "@1111111111111111111") + "</task>\n";
    EXPECT_EQ(m_task.SetTaskBuffer(text.c_str()), OS_STS_SUCCESS);
    EXPECT_EQ(m_task.SetTaskBuffer(m_task.GetTaskBuffer()), OS_STS_SUCCESS);
    m_task.SetId(3);
    m_task.SetBytes();
    EXPECT_EQ(m_task.GetTaskBuffer(), Header(99, "00000000000000000003") + "</task>\n");
    // There is no room for twenty digits.
    EXPECT_EQ(m_task.SetTaskBuffer("<task id='1' reply='2'></task>"), OS_STS_SUCCESS);
    m_task.SetId(3);
    EXPECT_STREQ(m_task.GetTaskBuffer(), "<task id='1' reply='2'></task>");
}

TEST_F(TaskTest, RepliesGetTheirOwnNumbers)
{
    const std::string request = Header(0, "00000000005000000001");
    const std::string body = "\t<reportstatus>\n\t</reportstatus>\n</task>\n";
    int counter = 6;
    const std::string reply =
        COsXmlTask::FixReplyTaskAttributes(request.c_str(), ("<task id='1'>\r\n" + body).c_str(), &m_task, &counter);
    std::string expected = Header(static_cast<int>(91 + body.size()), "00000000000000000007") + body;
    expected.replace(68, 20, "00000000005000000001");
    EXPECT_EQ(reply, expected);

    std::string patched = Header(1, "00000000000000000001", 1) + body;
    COsXmlTask::FixDestroyReplyTaskAttributes(request.c_str(), patched.data(), &counter);
    EXPECT_EQ(patched, expected.replace(39, 20, "00000000000000000008"));

    std::string other = "<task id='1'>" + body;
    const std::string before = other;
    COsXmlTask::FixDestroyReplyTaskAttributes(request.c_str(), other.data(), &counter);
    EXPECT_EQ(other, before);

    EXPECT_STREQ(COsXmlTask::FixReplyTaskAttributes(request.c_str(), "", &m_task, &counter), COsXmlTask::ReportStatusFail());
    EXPECT_STREQ(COsXmlTask::FixReplyTaskAttributes(request.c_str(), "<task>", &m_task, &counter), "<task>");
    const std::string large = "<task>" + std::string(70000, 'x') + "</task>";
    EXPECT_STREQ(COsXmlTask::FixReplyTaskAttributes(request.c_str(), large.c_str(), &m_task, &counter),
                 COsXmlTask::ReportStatusFail());
}

TEST_F(TaskTest, ReadyRepliesStateTheirLength)
{
    for (const char* const reply :
         {COsXmlTask::ReportStatusSuccess(), COsXmlTask::ReportStatusFail(), COsXmlTask::ReportStatusBusy(),
          COsXmlTask::ReportStatusDisconnected(), COsXmlTask::ReportStatusNotavailable(), COsXmlTask::ReportStatusNotowner(),
          COsXmlTask::ReportStatusTimeout()}) {
        uint64_t bytes;
        EXPECT_TRUE(COsXml::GetTaskPropertyBytes(reply, &bytes));
        EXPECT_EQ(bytes, strlen(reply));
    }
}

}  // namespace
