#pragma once
// Reading the program's XML resources.

#include <functional>
#include <string>

#include "os/xml/os_cosxml.h"

// kAppSuccess, with the root as the current node, or kAppFailed.
int TrxLoadResource(const char* name, COsXml& xml);

// Makes each child of the current node the current one in turn, until the visitor answers false. False without children.
bool TrxForEachChild(COsXml& xml, const std::function<bool(const std::string& name)>& visit);

// Of the current node; empty when it has none.
std::string TrxContent(COsXml& xml);
std::string TrxAttribute(COsXml& xml, const char* name);
