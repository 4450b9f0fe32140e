#pragma once
// Start and stop of the services that every process of the suite runs on: tracked memory, log, configuration, locale.
// Callers serialise these calls.

// The deliverable's identity document (<arguments> with uniquename, entity, loglevel, ...). Each deliverable defines it.
extern const char* g_szOsXml;

// A program says at the begin of main that it is one: g_OsCfgHinstance = g_szApplicationPath. Without that the framework
// takes itself for a shared library.
extern void* g_OsCfgHinstance;
extern char g_szApplicationPath[512];

extern "C" {

// arguments: null, or an <arguments> document with the addresses of the caller's own configuration tables.
void OsServicesStart(const char* arguments, int logcollector);
void OsServicesStop();

// Rebuilds the document that the process's threads and children inherit. Null texts are taken from the configuration.
void OsServicesSetArguments(const char* logpath, const char* logmodel, const char* loglevel, const char* document,
                            const char* rootpath, const char* legacyrootpath, const char* application,
                            bool frominterfaceopen, bool forcesetaccess);
void OsServicesSetLogCollectorArguments(bool on);

// Prepares the services arguments from an <interfaceopen> task, before the start. purge: forget inherited ones first.
void OsServicesProcessInterfaceOpen(const char* task, bool purge);
}
