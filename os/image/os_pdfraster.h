/*
 * Describes the binary interface to a library that is bound by name at run time, so no header of
 * the library checks it at compile time. The caller fills a services structure with its callbacks
 * and passes it when it creates an encoder; the library's calls then go through a table of
 * function pointers. One macro list yields that table, which keeps names and signatures in a
 * single place. The size assertions hold the layouts to 64-bit pointers.
 */
#pragma once
// The calls of the PDF/raster writer library, which is loaded at run time and exports them by these names.

#include <cstddef>
#include <cstdint>

// Takes the bytes from data + offset on; answers their number, or 0 when they were not written.
using OsPdfrasterWrite = uint32_t (*)(const void* data, uint32_t offset, uint32_t length, void* context);

// What the library needs of its caller. It must stay as long as the encoder.
struct OsPdfrasterServices {
    // The library reads these members by their offset, so their order is as binding as their
    // types.
    void* (*allocate)(size_t size);
    void (*release)(void* block);
    void (*reporterror)(const char* text);  // may be null
    // The callback has no object of its own, so a static function such as OutputWriterLaunchpad in
    // COsImageImpl has to find its object through the context.
    OsPdfrasterWrite write;
    void* context;
    // Has the parameters and result of the standard memset.
    void* (*fill)(void* block, int value, size_t size);
    // pd_alloc_new_pool takes this same structure, so the callbacks above have to be set before a
    // pool can be made and stored here.
    void* pool;
};
// Seven pointers of 8 bytes each make 56. A build with 32-bit pointers stops here instead of
// handing over a wrong layout.
static_assert(sizeof(OsPdfrasterServices) == 56);

struct OsPdfrasterRecipient {
    const char* certificate;  // a file
    // Four bytes of padding follow, since the pointer aligns the structure to 8: 8 + 4 + 4 = 16.
    // In an array of recipients, the next one begins there.
    int32_t permissions;
};
static_assert(sizeof(OsPdfrasterRecipient) == 16);

// The fixed underlying type matches the int32_t parameters of the calls. The values cross over to
// the library as they are, so they can't be renumbered; the formats, for instance, go from 1 to 3.
enum : int32_t {
    OS_PDFRASTER_APILEVEL = 1,
    OS_PDFRASTER_FORMAT_BW = 0,
    OS_PDFRASTER_FORMAT_GRAY8 = 1,
    OS_PDFRASTER_FORMAT_RGB24 = 3,
    OS_PDFRASTER_COMPRESSION_NONE = 0,
    OS_PDFRASTER_COMPRESSION_JPEG = 1,
    OS_PDFRASTER_COMPRESSION_GROUP4 = 2,
    OS_PDFRASTER_PERMISSIONS = 260,
    OS_PDFRASTER_ALGORITHM_AES256 = 3,
};

// OS_PDFRASTER(result, name, arguments): encoders, signatures and pools are the library's own.
#define OS_PDFRASTER_FUNCTIONS                                                                                             \
    OS_PDFRASTER(void*, pdfr_encoder_get_digitalsignature, (void* encoder))                                                \
    OS_PDFRASTER(void, pdfr_digitalsignature_set_contactinfo, (void* signature, const char* text))                         \
    OS_PDFRASTER(void, pdfr_digitalsignature_set_location, (void* signature, const char* text))                            \
    OS_PDFRASTER(void, pdfr_digitalsignature_set_name, (void* signature, const char* text))                                \
    OS_PDFRASTER(void, pdfr_digitalsignature_set_reason, (void* signature, const char* text))                              \
    OS_PDFRASTER(void*, pdfr_encoder_create, (int32_t apilevel, OsPdfrasterServices* services))                            \
    OS_PDFRASTER(void*, pdfr_signed_encoder_create,                                                                        \
                 (int32_t apilevel, OsPdfrasterServices* services, const char* certificate, const char* password))         \
    OS_PDFRASTER(void, pdfr_encoder_set_creator, (void* encoder, const char* text))                                        \
    OS_PDFRASTER(void, pdfr_encoder_set_resolution, (void* encoder, double x, double y))                                   \
    OS_PDFRASTER(void, pdfr_encoder_set_pixelformat, (void* encoder, int32_t format))                                      \
    OS_PDFRASTER(void, pdfr_encoder_set_compression, (void* encoder, int32_t compression))                                 \
    OS_PDFRASTER(void, pdfr_encoder_start_page, (void* encoder, int32_t width))                                            \
    OS_PDFRASTER(void, pdfr_encoder_write_strip, (void* encoder, int32_t rows, const void* data, size_t length))           \
    OS_PDFRASTER(void, pdfr_encoder_write_page_xmp, (void* encoder, const char* text))                                     \
    OS_PDFRASTER(void, pdfr_encoder_end_page, (void* encoder))                                                             \
    OS_PDFRASTER(void, pdfr_encoder_end_document, (void* encoder))                                                         \
    OS_PDFRASTER(void, pdfr_encoder_destroy, (void* encoder))                                                              \
    OS_PDFRASTER(void, pdfr_encoder_set_AES256_encrypter,                                                                  \
                 (void* encoder, const char* user, const char* owner, int32_t permissions, int32_t encryptmetadata))       \
    OS_PDFRASTER(                                                                                                          \
        void, pdfr_encoder_set_pubsec_encrypter,                                                                           \
        (void* encoder, const OsPdfrasterRecipient* recipients, size_t count, int32_t algorithm, int32_t encryptmetadata)) \
    OS_PDFRASTER(void*, pd_alloc_new_pool, (OsPdfrasterServices * services))

// Each entry of the list becomes a pointer of the same name. The one for pdfr_encoder_end_page
// expands to void (*pdfr_encoder_end_page)(void* encoder). The macro is undefined afterwards, so
// that other code can give it another meaning and walk the same list, for example to look up each
// name.
struct OsPdfrasterFunctions {
#define OS_PDFRASTER(result, name, arguments) result(*name) arguments;
    OS_PDFRASTER_FUNCTIONS
#undef OS_PDFRASTER
};
// Twenty entries in the list, one pointer each. Whoever adds or removes a call has to change this
// number too.
static_assert(sizeof(OsPdfrasterFunctions) == 20 * sizeof(void*));
