/*
 * Runs XML documents through the template dispatch of COsXml and compares the handler calls, in
 * order, with what the template promises. A test registers m_reader with DispatchAddObject, loads
 * a template whose attributes name handlers as 'object.function', and then dispatches a document,
 * in that order. The handlers of CTestReader hand their callback to Note, which turns it into one
 * line of text in calls. Dispatch empties that list before it starts, so an expectation covers a
 * single document.
 */
#include <gmock/gmock.h>

#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"
#include "tests/xml/xml_fixture.h"

// Outside an unnamed namespace, because its handlers are found by name.
class CTestReader {
public:
    // One line for a call: kind, level and tag, then '#' and the id if there is one, then '=' and
    // the content. The element a with id 5 and nothing in it gives "enter 0 a#5=".
    std::vector<std::string> calls;
    // The line at which a handler asks to stop. Empty matches nothing, since a line begins with
    // its kind.
    std::string stopAt;

private:
    EOSSTS Note(const char* kind, const OsXmlCallback* callback)
    {
        // Room for 15 characters and the terminator. A longer id would be left out of the line
        // like a missing one, as only success counts.
        char id[16];
        const bool hasId = callback->posxml->NodeGetProperty("id", id, sizeof id) == OS_STS_SUCCESS;
        // Content with a line break is left out. That keeps the layout COsXmlTask gives its
        // commands out of the expectations: "enter 1 set" has no '=', while "exit 2 p=1" has.
        calls.push_back(std::string(kind) + " " + std::to_string(callback->lLevel) + " " + callback->szTag +
                        (hasId ? "#" + std::string(id) : "") +
                        (strchr(callback->szContent, '\n') ? "" : "=" + std::string(callback->szContent)));
        callback->posxml->NodeChild();  // where a handler leaves the document doesn't matter
        // Compared after the line was added, so the call that stops the dispatch is itself still
        // in the list.
        return calls.back() == stopAt ? OS_STS_CALLBACK_STOP : OS_STS_SUCCESS;
    }

    // A handler is looked up as class, underscore and function, as the message about
    // CTestReader_Gone further down shows. Renaming the class or a handler therefore means
    // changing the strings in the tests as well.
    OS_XML_HANDLER(CTestReader, Enter);
    OS_XML_HANDLER(CTestReader, Exit);
    OS_XML_HANDLER(CTestReader, Unknown);
    OS_XML_HANDLER(CTestReader, Unordered);
};

// clang-format off
EOSSTS CTestReader::Enter(OsXmlCallback* a_posxmlcallback) { return Note("enter", a_posxmlcallback); }
EOSSTS CTestReader::Exit(OsXmlCallback* a_posxmlcallback) { return Note("exit", a_posxmlcallback); }
EOSSTS CTestReader::Unknown(OsXmlCallback* a_posxmlcallback) { return Note("unknown", a_posxmlcallback); }
EOSSTS CTestReader::Unordered(OsXmlCallback* a_posxmlcallback) { return Note("unordered", a_posxmlcallback); }
// clang-format on

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class DispatchTest : public XmlTest {
protected:
    EOSSTS Load(const char* text) { return m_xml.DispatchLoad(text); }

    std::vector<std::string> Dispatch(const char* text, EOSSTS expected = OS_STS_SUCCESS)
    {
        m_reader.calls.clear();
        EXPECT_EQ(m_xml.DocumentLoadAndDispatch(text, this), expected) << text;
        return m_reader.calls;
    }

    // Declared before m_xml and so destroyed after it, because m_xml is given its address.
    CTestReader m_reader;
    COsXml m_xml;
};

// A reader takes a task as the suite writes it.
TEST_F(DispatchTest, ReadsATask)
{
    ASSERT_EQ(m_xml.DispatchAddObject("testreader", "CTestReader", &m_reader), OS_STS_SUCCESS);
    ASSERT_EQ(
        Load("<task unknown='testreader.Unknown' unordered='testreader.Unordered'>"
             "<set enter='testreader.Enter' exit='testreader.Exit'>"
             "<p exit='testreader.Exit'/><q exit='testreader.Exit'/><r exit='testreader.Exit'/><s exit='testreader.Exit'/>"
             "</set></task>"),
        OS_STS_SUCCESS);

    COsXmlTask task(nullptr, 0);
    task.StartTask(7, 0, nullptr, nullptr);
    task.StartCommand("set", 1);
    task.AddArgument("p", 1);
    task.AddArgument("q", "two");
    // The markup in this value has to come back as plain content of r, not as a child element s.
    task.AddArgumentSafe("r", "<s>&</s>");
    task.FinalizeCommand("set");
    // The template's order is p, q, r, s. Here q comes where p was due, p comes after q, and r
    // comes where q was due, so these three are reported as unordered before their exit; s
    // directly follows r and is not. The command before leaves out s at the end, which counts as
    // in order.
    task.StartCommand("set", 1);
    task.AddArgument("q", 1);
    task.AddArgument("p", 2);
    task.AddArgument("r", 3);
    task.AddArgument("s", 4);
    // The template has no such element inside set, so it is reported once as unknown and its own
    // argument p is passed over.
    task.StartCommand("other", 2);
    task.AddArgument("p", 5);
    task.FinalizeCommand("other");
    task.FinalizeCommand("set");
    task.FinalizeTask(false, false);
    ASSERT_FALSE(task.IsError(true));
    // The task states its own length, which has to agree with the finished text, so it is read
    // after FinalizeTask.
    uint64_t bytes = 0;
    EXPECT_TRUE(COsXml::GetTaskPropertyBytes(task.GetTaskBuffer(), &bytes));
    EXPECT_EQ(bytes, strlen(task.GetTaskBuffer()));

    EXPECT_THAT(Dispatch(task.GetTaskBuffer()),
                ElementsAre("enter 1 set", "exit 2 p=1", "exit 2 q=two", "exit 2 r=<s>&</s>", "exit 1 set", "enter 1 set",
                            "unordered 2 q=1", "exit 2 q=1", "unordered 2 p=2", "exit 2 p=2", "unordered 2 r=3",
                            "exit 2 r=3", "exit 2 s=4", "unknown 2 other", "exit 1 set"));
    EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(DispatchTest, CallsHandlersInOrder)
{
    // The templates below say 'test' although the object is registered as 'testreader': the
    // shorter name finds it too.
    ASSERT_EQ(m_xml.DispatchAddObject("testreader", "CTestReader", &m_reader), OS_STS_SUCCESS);
    ASSERT_EQ(
        Load(
            "<a enter='test.Enter' exit='test.Exit' unknown='test.Unknown'><b exit='test.Exit'/><c><d exit='test.Exit'/></c></a>"),
        OS_STS_SUCCESS);
    EXPECT_THAT(Dispatch("<other><b/></other>"), ElementsAre("unknown 0 other=<b/>"));
    // Of two elements at the top, the first alone is dispatched.
    EXPECT_THAT(Dispatch("<a id='5'/><a id='6'/>"), ElementsAre("enter 0 a#5=", "exit 0 a#5="));
    // Element b has no unknown handler, so the one of a serves for x and y inside it. Having an
    // exit handler alone, b is silent when it opens.
    EXPECT_THAT(Dispatch("<a><b><x/><y>1</y></b></a>"),
                ElementsAre("enter 0 a=<b><x/><y>1</y></b>", "unknown 2 x=", "unknown 2 y=1", "exit 1 b=<x/><y>1</y>",
                            "exit 0 a=<b><x/><y>1</y></b>"));
    // An element without a handler of its own shows none of its parent's or child's.
    EXPECT_THAT(Dispatch("<a><c><d>1</d></c></a>"),
                ElementsAre("enter 0 a=<c><d>1</d></c>", "exit 2 d=1", "exit 0 a=<c><d>1</d></c>"));

    // Stopping at d skips the exit of a, and the handler's status becomes the result of the whole
    // dispatch.
    m_reader.stopAt = "exit 2 d=1";
    EXPECT_THAT(Dispatch("<a><c><d>1</d></c></a>", OS_STS_CALLBACK_STOP),
                ElementsAre("enter 0 a=<c><d>1</d></c>", "exit 2 d=1"));
    // The text is parsed in full before the first call, so a document that breaks later on doesn't
    // even reach the enter handler of a.
    EXPECT_THAT(Dispatch("<a><c></a>", OS_STS_BADXML), IsEmpty());
    EXPECT_THAT(Dispatch(nullptr, OS_STS_BADXML), IsEmpty());

    // As deep as a document may be.
    std::string deepest, ends;
    for (int i = 0; i < 64; ++i)
        deepest += "<a>", ends += "</a>";
    // The innermost opening tag starts at 63 * 3 = 189. Levels count from 0, so the 64th element
    // reports level 63.
    ASSERT_EQ(Load((deepest + ends).replace(63 * 3, 3, "<a exit='test.Exit'>").c_str()), OS_STS_SUCCESS);
    EXPECT_THAT(Dispatch((deepest + ends).c_str()), ElementsAre("exit 63 a="));
}

TEST_F(DispatchTest, RefusesATemplateItCannotServe)
{
    EXPECT_EQ(Load("<a enter='test.Enter'/>"), OS_STS_FAIL);
    EXPECT_THAT(Errors(), ElementsAre("Must call DispatchAddObject first (null list)..."));
    ASSERT_EQ(m_xml.DispatchAddObject("testreader", "CTestReader", &m_reader), OS_STS_SUCCESS);
    const struct {
        const char* text;
        const char* message;
    } cases[] = {
        {"<a enter='test'/>", "callback property must be 'object.function'..."},
        {"<a enter='x.Enter'/>",
         "could not find <x> in object list. Declare objects in DispatchAddObject() before calling DispatchLoad()"},
        {"<a><b enter='test.Enter' exit='test.Gone'/></a>", "callback function <CTestReader_Gone> evaluates to NULL"},
    };
    // One bad handler refuses the whole template, even if others in it are good, and leaves none
    // loaded, so the dispatch that follows has nothing to go by.
    for (const auto& sample : cases) {
        EXPECT_EQ(Load(sample.text), OS_STS_FAIL);
        EXPECT_THAT(Errors(), testing::Contains(sample.message));
        Dispatch("<a></a>", OS_STS_FAIL);
        EXPECT_THAT(Errors(), ElementsAre("Must call DispatchLoad first..."));
    }
    // The refusals above don't lose the registered object; a good template loads without adding it
    // again.
    EXPECT_EQ(Load("<a enter='test.Enter'/>"), OS_STS_SUCCESS);
    EXPECT_THAT(Dispatch("<a></a>"), ElementsAre("enter 0 a="));
}

}  // namespace
