// Measures the project's XML and JSON classes against pugixml, rapidjson and std::string, mostly
// in pairs that do the same job on the same text. XmlBenchText and XmlBenchJson build the input
// before the timed loop, so its making is not measured. What varies, a text size or a number of
// elements, comes from the registrations at the end and is read as state.range(0). Results go
// through DoNotOptimize where the compiler could otherwise drop the work.
#define OS_UNIT "xml_bench"

// XML documents and tasks beside pugixml, JSON beside rapidjson.

#include <benchmark/benchmark.h>

#include <rapidjson/document.h>
#include <memory>
#include <pugixml.hpp>
#include <sstream>
#include <string>

#include "os/core/memory/os_cosmem.h"
#include "os/xml/os_cosjson.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// Also the switch between the two kinds of text: XmlBenchText compares its size with this value.
constexpr int kXmlBenchTask = 2 << 10;
constexpr int kXmlBenchLarge = 10 << 20;

// Either a task as an application sends it, or a large report of the same kind of elements with attributes and CDATA.
std::string XmlBenchText(int size)
{
    std::string text =
        "<task bytes='00000000000000002048' id='00000000000000000005' reply='00000000000000000000'>\n\t<setmany>\n";
    // Stops 40 bytes early to leave room for the closing tags, which take 20. The last element is
    // added whole, so the text can end a little above the size.
    for (int i = 0; static_cast<int>(text.size()) < size - 40; ++i) {
        const std::string number = std::to_string(i);
        // Just this one size gives the short form. Any other, such as the 64 KiB of the replacing
        // benchmarks, gives the form with the <max> elements that they look for.
        if (size == kXmlBenchTask)
            text += "\t\t<datum>\n\t\t\t<id>" + number + "</id>\n\t\t\t<value>" + number + "</value>\n\t\t</datum>\n";
        else
            text += "\t\t<datum id='" + number + "' kind='color'>\n\t\t\t<label><![CDATA[Text & more " + number +
                    "]]></label>\n\t\t\t<min>0</min>\n\t\t\t<max>255</max>\n\t\t</datum>\n";
    }
    return text + "\t</setmany>\n</task>\n";
}

void XmlLoadCOsXml(benchmark::State& state)
{
    // Declared before the document and so destroyed after it.
    const COsMem memory(OS_MEMMETHOD_GLOBALALLOC, 1);
    const std::string text = XmlBenchText(static_cast<int>(state.range(0)));
    COsXml xml;
    for (auto _ : state)
        if (xml.DocumentLoad(text.data(), static_cast<int>(text.size())) != OS_STS_SUCCESS)
            state.SkipWithError("not loaded");
    // Turns the result into bytes per second, which makes the small and the large text comparable.
    state.SetBytesProcessed(state.iterations() * text.size());
}

void XmlLoadPugixml(benchmark::State& state)
{
    const std::string text = XmlBenchText(static_cast<int>(state.range(0)));
    pugi::xml_document document;
    // load_buffer copies the text and first frees the tree of the round before, so both are in the
    // measured time.
    for (auto _ : state)
        if (!document.load_buffer(text.data(), text.size()))
            state.SkipWithError("not loaded");
    state.SetBytesProcessed(state.iterations() * text.size());
}

// One value out of a task: a search against a parse with its navigation.
void XmlValueGetContent(benchmark::State& state)
{
    const std::string text = XmlBenchText(kXmlBenchTask);
    char value[32];
    for (auto _ : state)
        benchmark::DoNotOptimize(COsXml::GetContent(text.c_str(), "<value>", "</value>", value, sizeof value, true));
}

void XmlValuePugixml(benchmark::State& state)
{
    const std::string text = XmlBenchText(kXmlBenchTask);
    pugi::xml_document document;
    for (auto _ : state) {
        // The parse belongs to the cost: the whole text is read for one value. child gives the
        // first match, so the value is that of element 0.
        document.load_buffer(text.data(), text.size());
        benchmark::DoNotOptimize(document.child("task").child("setmany").child("datum").child_value("value"));
    }
}

void XmlReplaceContent(benchmark::State& state)
{
    const COsMem memory(OS_MEMMETHOD_GLOBALALLOC, 1);
    std::string text = XmlBenchText(64 << 10);
    // The replacement works inside this buffer, and the size passed on counts the spare bytes.
    // "255" becomes "65535" and then alternates with "1", so the text is never more than 2 bytes
    // longer than at first.
    text.resize(text.size() + 64);
    bool longer = false;
    for (auto _ : state)
        benchmark::DoNotOptimize(
            COsXml::ReplaceContent(text.data(), text.size(), "<max>", "</max>", (longer = !longer) ? "65535" : "1"));
}

void XmlReplaceString(benchmark::State& state)
{
    std::string text = XmlBenchText(64 << 10);
    bool longer = false;
    for (auto _ : state) {
        // 5 is the length of "<max>", so start is the first character of the value. This first
        // <max> is near the beginning, and nearly the whole 64 KiB must move behind it.
        const size_t start = text.find("<max>") + 5;
        text.replace(start, text.find("</max>", start) - start, (longer = !longer) ? "65535" : "1");
    }
}

// A reply with many values, as the text that is sent.
void XmlWriteCOsXmlTask(benchmark::State& state)
{
    const COsMem memory(OS_MEMMETHOD_GLOBALALLOC, 1);
    // One task object for all rounds, begun anew by StartTask, so its construction is not
    // measured.
    COsXmlTask task(nullptr, 1 << 20);
    for (auto _ : state) {
        task.StartTask(1, 0, "success", nullptr);
        for (int i = 0; i < state.range(0); ++i) {
            task.StartCommand("datum", 1);
            task.AddArgument("id", i);
            task.AddArgument("name", "resolution");
            task.FinalizeCommand("datum");
        }
        task.FinalizeTask(false, false);
        benchmark::DoNotOptimize(task.GetTaskBuffer());
    }
}

void XmlWritePugixml(benchmark::State& state)
{
    for (auto _ : state) {
        // A new document in each round, as appending to the old one would make the text grow. Its
        // construction and destruction are in the time.
        pugi::xml_document document;
        pugi::xml_node task = document.append_child("task");
        for (int i = 0; i < state.range(0); ++i) {
            pugi::xml_node datum = task.append_child("datum");
            datum.append_child("id").text().set(i);
            datum.append_child("name").text().set("resolution");
        }
        std::ostringstream out;
        // The tree becomes text only here, and str() then copies it once more out of the stream.
        document.save(out);
        benchmark::DoNotOptimize(out.str());
    }
}

// A status as a network scanner answers it: read, then two values by their paths.
std::string XmlBenchJson()
{
    std::string text = "{\"events\":[";
    for (int i = 0; i < 100; ++i)
        text += "{\"id\":" + std::to_string(i) + ",\"name\":\"event\"},";
    // Each event ends with a comma, and the empty object after the last one keeps the list valid.
    // It has 101 elements, the events at 0 to 99. SystemStatus follows them, so a reader from the
    // front has to pass them all.
    return text + "{}],\"SystemStatus\":{\"Vid\":\"1\",\"Pid\":\"2\"}}";
}

void XmlJsonCOsJson(benchmark::State& state)
{
    const std::string text = XmlBenchJson();
    COsJson json;
    char value[16];
    for (auto _ : state) {
        json.Load(text.c_str());
        // The two paths lead to the last event and to a value behind the whole list. The second
        // overwrites the first, since finding them is what counts.
        if (!json.Get("events[99].id", value, sizeof value) || !json.Get("SystemStatus.Pid", value, sizeof value))
            state.SkipWithError("not found");
        benchmark::DoNotOptimize(value);
    }
    state.SetBytesProcessed(state.iterations() * text.size());
}

void XmlJsonRapidjson(benchmark::State& state)
{
    const std::string text = XmlBenchJson();
    for (auto _ : state) {
        // The document is new in each round, so its memory is also taken and freed within the
        // time.
        rapidjson::Document document;
        document.Parse(text.c_str());
        benchmark::DoNotOptimize(document["events"][99]["id"].GetInt());
        benchmark::DoNotOptimize(document["SystemStatus"]["Pid"].GetString());
    }
    state.SetBytesProcessed(state.iterations() * text.size());
}

// The argument is the size of the text in bytes, 2048 and 10,485,760.
BENCHMARK(XmlLoadCOsXml)->Arg(kXmlBenchTask)->Arg(kXmlBenchLarge);
BENCHMARK(XmlLoadPugixml)->Arg(kXmlBenchTask)->Arg(kXmlBenchLarge);
BENCHMARK(XmlValueGetContent);
BENCHMARK(XmlValuePugixml);
BENCHMARK(XmlReplaceContent);
BENCHMARK(XmlReplaceString);
// Here the argument is the number of datum elements, and it must be the same for both writers to
// be comparable.
BENCHMARK(XmlWriteCOsXmlTask)->Arg(20)->Arg(1000);
BENCHMARK(XmlWritePugixml)->Arg(20)->Arg(1000);
BENCHMARK(XmlJsonCOsJson);
BENCHMARK(XmlJsonRapidjson);

}  // namespace
