// Writes one scanned page as a PDF file. The image is the first object, so that its data begins near the file's start;
// the page's metadata follows right behind it.
//
// With PDFRAS_TRACE naming a file, each call adds a line to it: what was asked for, in which order.

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <string>
#include <string_view>

#include "os/image/os_pdfraster.h"
#include "sim/pdfras/protection.h"

#define PDFRAS_EXPORT extern "C" __attribute__((visibility("default")))

namespace {

constexpr size_t kSignatureRoom = 8192;  // bytes, of which the file has two digits each

// Opens and closes the file for each line, so that the lines written so far survive if the process
// ends abruptly. Without the variable it does nothing.
__attribute__((format(printf, 1, 2))) void Trace(const char* format, ...)
{
    const char* const name = getenv("PDFRAS_TRACE");
    FILE* const file = name && *name ? fopen(name, "ae") : nullptr;
    if (!file)
        return;
    va_list values;
    va_start(values, format);
    vfprintf(file, format, values);
    va_end(values);
    fputc('\n', file);
    fclose(file);
}

// These are the object numbers in the file. The texts below refer to them as literals, such as 5 0
// R for PAGES, so a new order here has to be followed there. OBJECTS is 11, the size of the
// cross-reference table with its entry 0.
enum Object { IMAGE = 1, METADATA, CONTENT, PAGE, PAGES, CATALOG, INFO, ENCRYPTION, FIELD, SIGNATURE, OBJECTS };

// Holds the settings until the writing starts and then emits the objects in order, noting where
// each begins. What WriteImage puts into the file can't be changed later, so format, compression,
// width and encryption have to be set before it. EndPage needs the height that WriteImage stores,
// and EndDocument needs all the offsets.
class Encoder {
public:
    explicit Encoder(OsPdfrasterServices* services) : m_services(services) {}
    // The services belong to the caller and have to outlive the encoder.
    ~Encoder() { m_services->release(m_services->pool); }
    Encoder(const Encoder&) = delete;
    Encoder& operator=(const Encoder&) = delete;

    void WriteImage(int rows, std::string_view data)
    {
        // The format is the index here, so it has to be from 0 to 3; place 2 has no colour space.
        constexpr const char* kColours[] = {"/DeviceGray /BitsPerComponent 1", "/DeviceGray /BitsPerComponent 8", "",
                                            "/DeviceRGB /BitsPerComponent 8"};
        std::string filter;
        if (compression == OS_PDFRASTER_COMPRESSION_JPEG)
            filter = " /Filter /DCTDecode";
        if (compression == OS_PDFRASTER_COMPRESSION_GROUP4)
            filter = " /Filter /CCITTFaxDecode /DecodeParms << /K -1 /Columns " + std::to_string(width) + " /Rows " +
                     std::to_string(rows) + " >>";
        height = rows;
        // The bytes above 127 in the comment line mark the file as binary for programs that copy
        // it.
        Put("%PDF-1.7\n%\xE2\xE3\xCF\xD3\n");
        PutStream(IMAGE,
                  "/Type /XObject /Subtype /Image /Width " + std::to_string(width) + " /Height " + std::to_string(rows) +
                      " /ColorSpace " + kColours[format] + filter,
                  data, true, "\r\n");
    }

    void WriteMetadata(std::string_view text)
    {
        // Stays readable when the encryption leaves the metadata out; without encryption the flag
        // has no effect.
        PutStream(METADATA, "/Type /Metadata /Subtype /XML", text, encryption.EncryptsMetadata(), "\n");
    }

    void EndPage()
    {
        // Points are pixels * 72 / resolution: 2550 pixels at 300 per inch are 612 points. An
        // image fills a unit square, so the matrix in the page's content scales it to the whole
        // page.
        const std::string size =
            std::to_string(width * 72.0 / xresolution) + " 0 0 " + std::to_string(height * 72.0 / yresolution);
        PutStream(CONTENT, "", "q " + size + " 0 0 cm /strip0 Do Q", true, "\n");
        // The metadata is referred to only if it has been written by now, so WriteMetadata has to
        // come before the end of the page.
        PutObject(PAGE, "<< /Type /Page /Parent 5 0 R /MediaBox [ 0 0 " + std::to_string(width * 72.0 / xresolution) + " " +
                            std::to_string(height * 72.0 / yresolution) +
                            " ] /Resources << /XObject << /strip0 1 0 R >> >> /Contents 3 0 R" +
                            (m_offsets.contains(METADATA) ? " /Metadata 2 0 R" : "") + (signer ? " /Annots [ 9 0 R ]" : "") +
                            " >>");
    }

    void EndDocument()
    {
        PutObject(PAGES, "<< /Type /Pages /Kids [ 4 0 R ] /Count 1 >>");
        PutObject(CATALOG, std::string("<< /Type /Catalog /Pages 5 0 R") +
                               (signer ? " /AcroForm << /Fields [ 9 0 R ] /SigFlags 3 >>" : "") + " >>");
        PutObject(INFO, "<< /Creator " + Text(creator) + " >>");
        // Its strings go out as they are, not through Text, because a reader needs them to get the
        // key.
        if (encryption)
            PutObject(ENCRYPTION, encryption.Dictionary());
        if (signer)
            PutSignature();

        // Taken before the table is written, since startxref has to point at its first byte.
        const uint32_t xref = m_written;
        char line[32];
        Put("xref\n0 " + std::to_string(OBJECTS) + "\n0000000000 65535 f \n");
        for (int object = 1; object < OBJECTS; ++object) {
            const auto found = m_offsets.find(object);
            const bool used = found != m_offsets.end();
            // An entry is exactly 20 bytes, because readers compute its place. The image begins
            // behind the 15 bytes of the header, so its entry is 0000000015 00000 n. Objects that
            // weren't written are listed as free.
            snprintf(line, sizeof line, "%010u %05u %c \n", used ? found->second : 0, used ? 0 : 65535, used ? 'n' : 'f');
            Put(line);
        }
        // Sixteen fixed bytes, the same in each file; the keys made by PdfEncryption don't depend
        // on them.
        const std::string id = PdfHex("PDF/raster page.");
        Put("trailer\n<< /Size " + std::to_string(OBJECTS) + " /Root 6 0 R /Info 7 0 R /ID [ " + id + " " + id + " ]" +
            (encryption ? " /Encrypt 8 0 R" : "") + " >>\n%PDF-raster-1.0\nstartxref\n" + std::to_string(xref) +
            "\n%%EOF\n");
        // This has to wait for the last byte, as the signature covers the trailer too.
        if (signer && !refused)
            Sign();
    }

    bool refused = false;  // to be encrypted, but can't be: nothing is written
    PdfEncryption encryption;
    PdfSigner signer;
    // The keys are names of entries in the signature's dictionary, without their slash.
    std::map<std::string, std::string> signature;  // texts that it shows
    std::string creator;
    // Starts at 1, so that the division in EndPage works when no resolution was set.
    double xresolution = 1;
    double yresolution = 1;
    int format = 0;
    int compression = 0;
    int width = 0;
    int height = 0;

private:
    void Put(std::string_view text) { Put(text.data(), text.size()); }
    void Put(const void* data, size_t size)
    {
        // Counts also what is held back or dropped, so that the offsets are positions in the
        // finished file.
        m_written += static_cast<uint32_t>(size);
        if (refused)
            return;
        if (signer)  // the signature covers what follows it too
            m_held.append(static_cast<const char*>(data), size);
        else
            m_services->write(data, 0, static_cast<uint32_t>(size), m_services->context);
    }

    void Begin(int object)
    {
        // Has to happen before the object's number is written, as the table points at that number.
        m_offsets[object] = m_written;
        Put(std::to_string(object) + " 0 obj\n");
    }
    void PutObject(int object, const std::string& text)
    {
        Begin(object);
        Put(text + "\nendobj\n");
    }
    void PutStream(int object, const std::string& dictionary, std::string_view data, bool encrypted, const char* lineend)
    {
        encrypted = encrypted && encryption;
        Begin(object);
        // The length stands before the data, so for encrypted data it is computed in advance. It
        // has to match what Encrypt writes, start value and padding included.
        const size_t length = encrypted ? PdfEncryption::Length(data.size()) : data.size();
        Put("<< " + dictionary + " /Length " + std::to_string(length) + " >>" + lineend + "stream" + lineend);
        if (encrypted)
            encryption.Encrypt(data, [this](const void* bytes, size_t size) { Put(bytes, size); });
        else
            Put(data);
        // The line end before endstream isn't part of the stated length.
        Put(std::string(lineend) + "endstream" + lineend + "endobj\n");
    }
    // Returns a hexadecimal string for a dictionary. Encrypt picks a new random start value for
    // each text, so equal texts look different in the file.
    std::string Text(const std::string& text) const
    {
        if (!encryption)
            return PdfHex(text);
        std::string encrypted;
        encryption.Encrypt(text,
                           [&](const void* bytes, size_t size) { encrypted.append(static_cast<const char*>(bytes), size); });
        return PdfHex(encrypted);
    }

    void PutSignature()
    {
        PutObject(FIELD, "<< /Type /Annot /Subtype /Widget /FT /Sig /T " + Text("Signature") +
                             " /Rect [ 0 0 0 0 ] /F 132 /P 4 0 R /V 10 0 R >>");
        std::string texts;
        for (const auto& [key, text] : signature)
            texts += " /" + key + " " + Text(text);
        Begin(SIGNATURE);
        // The byte range and the signature can't be known yet, so room is left for both and their
        // positions are noted for Sign.
        Put("<< /Type /Sig /Filter /Adobe.PPKLite /SubFilter /adbe.pkcs7.detached" + texts + " /ByteRange ");
        m_range = m_written;
        // Three numbers of up to 10 digits with their brackets and spaces take 38 characters,
        // which leaves some of the 48 as blanks.
        Put(std::string(48, ' ') + " /Contents ");
        m_contents = m_written;
        // The signature itself isn't encrypted, so this doesn't go through Text.
        Put(PdfHex(std::string(kSignatureRoom, '\0')) + " >>\nendobj\n");
    }

    // Fills the gaps that PutSignature left and hands over the whole file in one piece. The
    // replacements keep the length, so the offsets in the table stay right.
    void Sign()
    {
        // The gap is the 16384 digits with both angle brackets, 16386 characters. What lies before
        // and after it is signed.
        const size_t behind = m_contents + 2 * kSignatureRoom + 2;
        const std::string range = "[ 0 " + std::to_string(m_contents) + " " + std::to_string(behind) + " " +
                                  std::to_string(m_held.size() - behind) + " ]";
        // Has to be filled in before signing, because the range lies within the signed bytes.
        m_held.replace(m_range, range.size(), range);
        const std::string signed_ = signer.Sign(m_held.substr(0, m_contents) + m_held.substr(behind));
        if (signed_.empty() || signed_.size() > kSignatureRoom)
            return;  // nothing is written
        const std::string digits = PdfHex(signed_);
        // The closing bracket is left out, so the zeros that remain serve as filling up to the one
        // already there. A signature of 2000 bytes replaces the opening bracket and 4000 digits;
        // 12384 zeros follow.
        m_held.replace(m_contents, digits.size() - 1, digits, 0, digits.size() - 1);
        m_services->write(m_held.data(), 0, static_cast<uint32_t>(m_held.size()), m_services->context);
    }

    OsPdfrasterServices* m_services;
    // Also tells which objects have been written at all.
    std::map<int, uint32_t> m_offsets;
    uint32_t m_written = 0;
    // The whole file, as long as there is a signer; otherwise it stays empty.
    std::string m_held;
    size_t m_range = 0;
    size_t m_contents = 0;
};

Encoder& Of(void* encoder)
{
    return *static_cast<Encoder*>(encoder);
}

void SetSignatureText(void* encoder, const char* key, const char* text)
{
    Trace("signature %s <%s>", key, text);
    Of(encoder).signature[key] = text;
}

}  // namespace

PDFRAS_EXPORT void* pd_alloc_new_pool(OsPdfrasterServices* services)
{
    Trace("pool");
    // The encoder doesn't use this memory; it just passes the services' pool to release when it is
    // destroyed.
    return services->allocate(64);
}

PDFRAS_EXPORT void* pdfr_encoder_create(int32_t apilevel, OsPdfrasterServices* services)
{
    Trace("create %d", apilevel);
    return new Encoder(services);
}

PDFRAS_EXPORT void* pdfr_signed_encoder_create(int32_t apilevel, OsPdfrasterServices* services, const char* certificate,
                                               const char* password)
{
    Trace("create signed %d <%s>", apilevel, certificate);
    auto* const encoder = new Encoder(services);
    if (encoder->signer.Load(certificate, password))
        return encoder;
    // This also releases the pool, so after a null answer the caller has no encoder to destroy and
    // no pool left.
    delete encoder;
    return nullptr;
}

PDFRAS_EXPORT void* pdfr_encoder_get_digitalsignature(void* encoder)
{
    // The encoder serves as its own signature handle, which is why SetSignatureText can cast it
    // back to an encoder. Without a signer the answer is null.
    return Of(encoder).signer ? encoder : nullptr;
}

PDFRAS_EXPORT void pdfr_digitalsignature_set_contactinfo(void* signature, const char* text)
{
    SetSignatureText(signature, "ContactInfo", text);
}

PDFRAS_EXPORT void pdfr_digitalsignature_set_location(void* signature, const char* text)
{
    SetSignatureText(signature, "Location", text);
}

PDFRAS_EXPORT void pdfr_digitalsignature_set_name(void* signature, const char* text)
{
    SetSignatureText(signature, "Name", text);
}

PDFRAS_EXPORT void pdfr_digitalsignature_set_reason(void* signature, const char* text)
{
    SetSignatureText(signature, "Reason", text);
}

PDFRAS_EXPORT void pdfr_encoder_set_creator(void* encoder, const char* text)
{
    Trace("creator <%s>", text);
    Of(encoder).creator = text;
}

PDFRAS_EXPORT void pdfr_encoder_set_AES256_encrypter(void* encoder, const char* user, const char* owner, int32_t permissions,
                                                     int32_t encryptmetadata)
{
    Trace("passwords %d %d", permissions, encryptmetadata);
    // Has to be called before the strip is written, or the image would go out unencrypted in a
    // file that claims encryption.
    Of(encoder).encryption.SetPasswords(user, owner, permissions, encryptmetadata != 0);
}

PDFRAS_EXPORT void pdfr_encoder_set_pubsec_encrypter(void* encoder, const OsPdfrasterRecipient* recipients, size_t count,
                                                     int32_t algorithm, int32_t encryptmetadata)
{
    // Reads the first recipient, so there has to be one. The count and the algorithm go to the
    // trace alone; the encryption is AES-256 in any case.
    Trace("recipients %zu <%s> %d %d %d", count, recipients->certificate, recipients->permissions, algorithm,
          encryptmetadata);
    // The caller gets no error here. The flag makes Put drop everything, so that a page meant to
    // be encrypted isn't written in the clear.
    Of(encoder).refused =
        !Of(encoder).encryption.SetCertificate(recipients->certificate, recipients->permissions, encryptmetadata != 0);
}

PDFRAS_EXPORT void pdfr_encoder_set_resolution(void* encoder, double x, double y)
{
    Trace("resolution %g %g", x, y);
    Of(encoder).xresolution = x;
    Of(encoder).yresolution = y;
}

PDFRAS_EXPORT void pdfr_encoder_set_pixelformat(void* encoder, int32_t format)
{
    Trace("pixelformat %d", format);
    Of(encoder).format = format;
}

PDFRAS_EXPORT void pdfr_encoder_set_compression(void* encoder, int32_t compression)
{
    Trace("compression %d", compression);
    Of(encoder).compression = compression;
}

PDFRAS_EXPORT void pdfr_encoder_start_page(void* encoder, int32_t width)
{
    Trace("page %d", width);
    // Has to be known before the strip, whose dictionary states it.
    Of(encoder).width = width;
}

PDFRAS_EXPORT void pdfr_encoder_write_strip(void* encoder, int32_t rows, const void* data, size_t length)
{
    Trace("strip %d %zu", rows, length);
    // The data is passed on without a copy, unless a signer makes the encoder hold the file back.
    Of(encoder).WriteImage(rows, {static_cast<const char*>(data), length});
}

PDFRAS_EXPORT void pdfr_encoder_write_page_xmp(void* encoder, const char* text)
{
    Trace("xmp");
    Of(encoder).WriteMetadata(text);
}

PDFRAS_EXPORT void pdfr_encoder_end_page(void* encoder)
{
    Trace("end page");
    Of(encoder).EndPage();
}

PDFRAS_EXPORT void pdfr_encoder_end_document(void* encoder)
{
    Trace("end document");
    Of(encoder).EndDocument();
}

PDFRAS_EXPORT void pdfr_encoder_destroy(void* encoder)
{
    Trace("destroy");
    // The cast is needed for the destructor to run, which releases the pool.
    delete static_cast<Encoder*>(encoder);
}

// The caller binds the functions with these types.
#define OS_PDFRASTER(result, name, arguments) static_assert(std::is_same_v<decltype(&name), result(*) arguments>);
OS_PDFRASTER_FUNCTIONS
#undef OS_PDFRASTER
