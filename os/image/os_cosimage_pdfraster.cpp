// Writes one image with its metadata as a PDF/raster file of a single page, through a shared
// library loaded at run time. CreatePdfraster checks the protection, the metadata and the image
// data before it creates the output. The library then hands the finished bytes back through
// OutputWriterLaunchpad to OutputWriter, which passes them on to m_pdfrasteroutput and counts
// them. Whether it worked is read from m_pdfrasterwritten and m_pdfrasterfailed, because the
// results of the encoder's page calls aren't looked at. These members belong to one run and are
// set anew at its start.
#define OS_UNIT "os_cosimage"
// PDF/raster files, written by a library that comes with the model.

#include <cxxabi.h>
#include <strings.h>

#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/image/os_cosimageimpl.h"

namespace {

constexpr uint32_t kPdfrasterSpareRoom = 65536;  // for all that isn't image data
// A packet must stay below this length; PdfrasterMakeXmp gives an empty string otherwise.
constexpr size_t kPdfrasterXmp = 65535;

const char* PdfrasterBool(bool value)
{
    return value ? "true" : "false";
}

// What shall protect the file: two passwords, or a certificate file.
struct PdfrasterProtection {
    // After a successful Read either both passwords are filled or the certificate is. Apply tells
    // the two cases apart by whether the certificate is empty.
    std::string user;
    std::string owner;
    std::string certificate;

    // False when the document asks for a protection that can't be given.
    bool Read(const char* profile);
    // Needs a Read that returned true, and an encoder whose page hasn't been started.
    void Apply(const OsPdfrasterFunctions& library, void* encoder) const;
};

// A missing element and one that is too long both come back empty, so callers need a single test.
// The size counts a closing zero: 64 admits 63 characters.
std::string PdfrasterElement(const char* profile, const char* name, size_t size)
{
    std::string text = OsImageGetElement(profile, name).value_or("");
    return text.size() < size ? text : "";
}

bool PdfrasterProtection::Read(const char* profile)
{
    const std::string type = PdfrasterElement(profile, "type", 64);
    OsLogDebug("<td> encryption: name=<%s> profile=<%s> type=<%s>", PdfrasterElement(profile, "name", 512).c_str(),
               PdfrasterElement(profile, "profile", 512).c_str(), type.c_str());
    if (type == "password") {
        user = PdfrasterElement(profile, "passwordUser", 512);
        owner = PdfrasterElement(profile, "passwordOwner", 512);
        // The log learns whether the passwords are there, not what they are.
        OsLogDebug("<td> encryption passwords: user=%s owner=%s", PdfrasterBool(!user.empty()),
                   PdfrasterBool(!owner.empty()));
        if (!user.empty() && !owner.empty())
            return true;
        OsLogError("The encryption profile lacks a password...");
        return false;
    }
    if (type != "publicKey") {
        OsLogError("Unrecognized encryption profile type...<%s>", type.c_str());
        return false;
    }
    const std::string keytype = PdfrasterElement(profile, "publicKeyType", 128);
    certificate = PdfrasterElement(profile, "publicKey", 512);
    OsLogDebug("<td> encryption certificate: type=%s file=%s", keytype.c_str(), certificate.c_str());
    if (keytype.empty() || certificate.empty()) {
        OsLogError("The encryption profile lacks a public key...");
        return false;
    }
    // Case doesn't matter here, so "AES256" passes as well; the type above has to match exactly.
    if (strcasecmp(keytype.c_str(), "aes256") != 0) {
        OsLogError("Unrecognized encryption algorithm...<%s>", keytype.c_str());
        return false;
    }
    return true;
}

void PdfrasterProtection::Apply(const OsPdfrasterFunctions& library, void* encoder) const
{
    // Base 0 lets the setting be decimal, octal or hexadecimal; an empty setting gives 0.
    const int32_t encryptmetadata =
        static_cast<int32_t>(strtol(OsCfgSetting(OS_CFGTAG_FORCEPDFRASTERENCRYPTMETADATA), nullptr, 0));
    // The recipient borrows the characters of certificate and is used in the certificate case
    // alone.
    const OsPdfrasterRecipient recipient = {certificate.c_str(), OS_PDFRASTER_PERMISSIONS};
    if (certificate.empty())
        library.pdfr_encoder_set_AES256_encrypter(encoder, user.c_str(), owner.c_str(), OS_PDFRASTER_PERMISSIONS,
                                                  encryptmetadata);
    else
        library.pdfr_encoder_set_pubsec_encrypter(encoder, &recipient, 1, OS_PDFRASTER_ALGORITHM_AES256, encryptmetadata);
}

// The scan's metadata as the packet of the page; empty when it doesn't fit.
std::string PdfrasterMakeXmp(const char* metadata)
{
    const size_t length = strlen(metadata);
    // Base64 makes 4 characters of 3 bytes, so this is ample: 300 bytes of metadata become 400
    // characters, and the room is 2224.
    std::string base64(4 * length + 1024, '\0');
    int written = 0;
    if (COsMem::ConvertToBase64(base64.data(), static_cast<int>(base64.size()), &written, metadata, static_cast<int>(length),
                                false) != OS_STS_SUCCESS)
        return "";
    // Without the cut, the zeros that filled the buffer would end up in the middle of the packet.
    base64.resize(written);
    const std::string packet =
        "<?xpacket begin=\"?\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>"
        "<x:xmpdata xmlns:x=\"adobe:ns:meta/\">"
        "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\""
        " xmlns:twaindirect=\"http://www.twaindirect.org/ns/twaindirect/1.0/\">"
        "<rdf:Description rdf:about=\"http://www.twaindirect.org/metadata\">"
        "<twaindirect:metadata>" +
        base64 + "</twaindirect:metadata></rdf:Description></rdf:RDF></x:xmpdata><?xpacket end=\"w\"?>";
    // Because of the growth by a third, metadata of somewhat more than 48000 bytes is already too
    // long. The caller takes the empty result as an error and doesn't drop the metadata silently.
    return packet.size() < kPdfrasterXmp ? packet : "";
}

}  // namespace

// ---- The library ----

void COsImageImpl::LoadPdfraster()
{
    m_pdfrasterlibrary = OsNew<COsFile>();
    if (!m_pdfrasterlibrary) {
        OsLogError("OsMemNew failed...");
        return;
    }
    char path[512] = "";
    COsCfg::GetPath(path, sizeof path, OS_PATH_READABLE_FILE_MODELDIR_PDFRAS_PDFRAS_WRITER);
    // The writer comes with the model and may be absent, so this is noted at debug level.
    // CreatePdfraster then refuses its work.
    if (m_pdfrasterlibrary->SharedLibraryLoad(path, OS_FILEOPEN_CREATE, nullptr, OS_SHAREFLAG_ADDDIRECTORY) !=
        OS_STS_SUCCESS) {
        OsLogDebug("pdfras_writer not found...<%s>", path);
        OsDelete(m_pdfrasterlibrary);
        return;
    }

    // The list OS_PDFRASTER_FUNCTIONS is expanded twice with different meanings of OS_PDFRASTER:
    // here it fills the table, below it logs it. The name in an entry is both the member and the
    // symbol looked up, so the two must be spelled alike.
    bool complete = true;
#define OS_PDFRASTER(result, name, arguments)                                                                  \
    m_pdfraster.name = reinterpret_cast<result(*) arguments>(m_pdfrasterlibrary->SharedLibraryGetProc(#name)); \
    complete = complete && m_pdfraster.name;
    OS_PDFRASTER_FUNCTIONS
#undef OS_PDFRASTER
    if (complete)
        return;

    OsLogDebug("failed to load all PDF/raster writer functions...");
    // Names are filled up with dots to 40 characters so that the addresses line up:
    // pd_alloc_new_pool gets 23 dots. The functions that are missing show as null pointers.
    const auto log = [](const char* name, const void* address) {
        std::string padded(name);
        padded.resize(40, '.');
        OsLogDebug("%s%p", padded.c_str(), address);
    };
#define OS_PDFRASTER(result, name, arguments) log(#name, reinterpret_cast<const void*>(m_pdfraster.name));
    OS_PDFRASTER_FUNCTIONS
#undef OS_PDFRASTER
    m_pdfraster = {};
    // The table is emptied along with this, since its pointers lead into the library that is given
    // up. A partly filled table is of no use, as the writer calls its functions without testing
    // them.
    OsDelete(m_pdfrasterlibrary);
}

// The library calls this as a plain function; context is the object that CreatePdfraster put into
// m_pdfrasterservices. A result of 0 tells it that nothing was written.
uint32_t COsImageImpl::OutputWriterLaunchpad(const void* data, uint32_t offset, uint32_t length, void* context)
{
    return data && context && length ? static_cast<COsImageImpl*>(context)->OutputWriter(data, offset, length) : 0;
}

uint32_t COsImageImpl::OutputWriter(const void* data, uint32_t offset, uint32_t length)
{
    // With no output the bytes are dropped but reported as written, so the library sees no error.
    if (!m_pdfrasteroutput)
        return length;
    // The amount written can't exceed the room, so the subtraction can't wrap. An image of 1000
    // bytes has a room of 66536; after 66000 bytes, a piece of 600 is refused because 536 are
    // left.
    if (length > m_pdfrasterroom - m_pdfrasterwritten) {
        OsLogSerious("OsMemSharedRemap failed...");
        // The return value reaches the library alone. The flag carries the failure on to
        // CreatePdfraster, which tests it when the encoder is done.
        m_pdfrasterfailed = true;
        return 0;
    }
    // The offset counts within the data handed over, not within the file. The file grows strictly
    // in the order of the calls.
    if (m_pdfrasteroutput->Write(static_cast<const char*>(data) + offset, length) != OS_STS_SUCCESS) {
        m_pdfrasterfailed = true;
        return 0;
    }
    m_pdfrasterwritten += length;
    return length;
}

// ---- The file ----

// Signed when there is a certificate: the caller's, or the configured one when signing is wanted. Null when it can't be
// used.
void* COsImageImpl::MakePdfrasterEncoder(const char* pfxfile, const char* pfxpassword, bool sign)
{
    const char* certificate = nullptr;
    // The caller's certificate is used even when sign is false. Its password may be an empty
    // string but not null.
    if (pfxfile && *pfxfile && pfxpassword && COsFile::Exists(pfxfile)) {
        certificate = pfxfile;
    } else if (sign) {
        certificate = OsCfgSetting(OS_CFGTAG_PDFRASTERPFXFILE00);
        // File and password are replaced together, so that the configured file isn't opened with
        // the caller's password.
        pfxpassword = OsCfgSetting(OS_CFGTAG_PDFRASTERPFXPASSWORD00);
        if (!*certificate || !COsFile::Exists(certificate)) {
            OsLogError("Can't find PdfrasterPfxFile...<%s>", certificate);
            certificate = nullptr;
        }
    }

    const OsPdfrasterFunctions& library = m_pdfraster;
    // Both kinds of encoder get the address of the member, which outlives this call, because the
    // library writes through these services later on.
    void* const encoder = certificate ? library.pdfr_signed_encoder_create(OS_PDFRASTER_APILEVEL, &m_pdfrasterservices,
                                                                           certificate, pfxpassword)
                                      : library.pdfr_encoder_create(OS_PDFRASTER_APILEVEL, &m_pdfrasterservices);
    if (!encoder) {
        OsLogError("the PDF/raster writer gives no encoder...<%s>", certificate ? certificate : "");
        return nullptr;
    }
    library.pdfr_encoder_set_creator(encoder, "Pilvo Ostrim LLC");
    if (!certificate)
        return encoder;
    OsLogDebug("<td> digitalsignature: file=<%s> pass=%s", certificate, PdfrasterBool(*pfxpassword));
    // The texts are a supplement: without a signature object they are skipped and the encoder is
    // returned all the same.
    if (void* const signature = library.pdfr_encoder_get_digitalsignature(encoder)) {
        library.pdfr_digitalsignature_set_contactinfo(signature, "contact info");
        library.pdfr_digitalsignature_set_location(signature, "PC");
        library.pdfr_digitalsignature_set_name(signature, "DOVAV-Aruzev-ar-ARUVI");
        library.pdfr_digitalsignature_set_reason(signature, "Scanning");
    }
    return encoder;
}

// The image data as one strip: as it is, or in the packed copy when its rows are padded. Null when it isn't all there.
const uint8_t* COsImageImpl::GetPdfrasterStrip(OsImageView& data, OsPtr<uint8_t>& copy, size_t& length)
{
    // The result points into data or into copy. Both belong to the caller, who has to keep them
    // until the strip is written.
    if (!data.Open(m_dataname, COsMem::GetPageSize())) {
        OsLogSerious("OsMemSharedAlloc failed...");
        return nullptr;
    }
    const uint8_t* const strip = data.Read(0, m_image.size);
    if (!strip)
        OsLogSerious("OsMemSharedRemap failed...");
    length = m_image.size;
    // Compressed data has no rows of fixed length, so it is handed over as it stands.
    if (!strip || m_eosimagecompression != OS_IMAGECOMPRESSION_NONE)
        return strip;

    const size_t packed = GetPackedRowLength();
    // The stored row length follows from the size, so the height must not be 0. Ten rows of 1001
    // gray pixels, each padded to 1004 bytes, have a size of 10040; stored is 1004, packed 1001
    // and the new length 10010.
    const size_t stored = m_image.size / m_image.height;
    length = packed * m_image.height;
    if (stored == packed)
        return strip;
    if (stored < packed) {
        OsLogError("the data is shorter than the image...%u", m_image.size);
        return nullptr;
    }
    copy = OsPtr<uint8_t>(OsAlloc(length));
    if (!copy) {
        OsLogSerious("OsMemAlloc failed...");
        return nullptr;
    }
    // The padding stands at the end of a row, so copying the first packed bytes of each row drops
    // it. The order of the rows stays.
    for (size_t row = 0; row < m_image.height; ++row)
        memcpy(copy.get() + row * packed, strip + row * stored, packed);
    return copy.get();
}

// The one page, and the end of the file.
void COsImageImpl::WritePdfrasterPage(void* encoder, int32_t format, int32_t compression, const uint8_t* strip,
                                      size_t length, const std::string& xmp)
{
    const OsPdfrasterFunctions& library = m_pdfraster;
    // Resolution, format and compression are set before the page starts, and the metadata goes in
    // before it ends. The last call destroys the encoder, so the caller must not use it
    // afterwards.
    library.pdfr_encoder_set_resolution(encoder, m_image.resolution, m_image.resolution);
    library.pdfr_encoder_set_pixelformat(encoder, format);
    library.pdfr_encoder_set_compression(encoder, compression);
    library.pdfr_encoder_start_page(encoder, static_cast<int32_t>(m_image.width));
    library.pdfr_encoder_write_strip(encoder, static_cast<int32_t>(m_image.height), strip, length);
    if (!xmp.empty())
        library.pdfr_encoder_write_page_xmp(encoder, xmp.c_str());
    library.pdfr_encoder_end_page(encoder);
    library.pdfr_encoder_end_document(encoder);
    library.pdfr_encoder_destroy(encoder);
}

EOSSTS COsImageImpl::CreatePdfraster(const char* name, const OsImageTarget& target, uint64_t dataoffset, const char* pfxfile,
                                     const char* pfxpassword, const char* encryptionprofile, bool sign)
{
    const bool encrypt = encryptionprofile && *encryptionprofile;
    OsLogDebug("<td> CreatePdfraster: <%s> %d %d %d %d <%s> <%s> <%s> <%d>", name, target.temporary, target.keepmapped,
               target.direct, static_cast<int>(dataoffset), pfxfile ? pfxfile : "",
               PdfrasterBool(pfxpassword && *pfxpassword), PdfrasterBool(encrypt), sign);
    if (!m_pdfrasterlibrary) {
        OsLogError("COsImageImpl::CreatePdfraster not supported...");
        return OS_STS_FAIL;
    }
    if (!IsComplete(true) || !IsTarget(target))
        return OS_STS_FAIL;
    // An image that can't be protected as asked isn't written at all.
    PdfrasterProtection protection;
    if (encrypt && !protection.Read(encryptionprofile))
        return OS_STS_FAIL;
    const bool described = metadata && metadata[0];
    const std::string xmp = described ? PdfrasterMakeXmp(metadata.get()) : "";
    // An empty packet is an error only when there was metadata to put into it; an image without
    // any is written without a packet.
    if (described && xmp.empty()) {
        OsLogError("the metadata is too long...%d", static_cast<int>(strlen(metadata.get())));
        return OS_STS_FAIL;
    }
    // These two are declared here because strip points into one of them until the page is written.
    OsImageView data;
    OsPtr<uint8_t> copy;
    size_t length = 0;
    const uint8_t* const strip = GetPdfrasterStrip(data, copy, length);
    if (!strip)
        return OS_STS_FAIL;

    m_pdfrasterwritten = 0;
    m_pdfrasterfailed = false;
    // A plain file is created with a fixed room, which OutputWriter enforces; what isn't used is
    // cut off at the end. A direct target has no such limit.
    m_pdfrasterroom = target.direct ? UINT64_MAX : uint64_t{m_image.size} + kPdfrasterSpareRoom;
    // The output has to stand before the encoder is made, since the library's writes go into it.
    m_pdfrasteroutput = std::make_unique<OsImageOutput>();
    if (m_pdfrasteroutput->Create(name, m_pdfrasterroom, target) != OS_STS_SUCCESS) {
        m_pdfrasteroutput.reset();
        return OS_STS_FAIL;
    }

    // The values of the enumerations serve as indexes, so the order here must follow theirs. Place
    // 0 is the undefined value.
    constexpr int32_t kFormats[] = {0, OS_PDFRASTER_FORMAT_BW, OS_PDFRASTER_FORMAT_GRAY8, OS_PDFRASTER_FORMAT_RGB24};
    constexpr int32_t kCompressions[] = {0, OS_PDFRASTER_COMPRESSION_NONE, OS_PDFRASTER_COMPRESSION_GROUP4,
                                         OS_PDFRASTER_COMPRESSION_JPEG};
    const int32_t format = kFormats[m_eosimageformat];
    const int32_t compression = kCompressions[m_eosimagecompression];
    try {
        // The pool is made with the same table it is then stored in, so the table is filled first
        // and the pool added after.
        m_pdfrasterservices = {malloc, free, nullptr, OutputWriterLaunchpad, this, memset, nullptr};
        m_pdfrasterservices.pool = m_pdfraster.pd_alloc_new_pool(&m_pdfrasterservices);
        void* const encoder = MakePdfrasterEncoder(pfxfile, pfxpassword, sign);
        if (!encoder) {
            m_pdfrasteroutput.reset();
            return OS_STS_FAIL;
        }
        if (encrypt)
            protection.Apply(m_pdfraster, encoder);
        WritePdfrasterPage(encoder, format, compression, strip, length, xmp);
    } catch (abi::__forced_unwind&) {
        // Cancelling a thread unwinds the stack with this exception. It has to go on, because the
        // process is ended when a handler swallows it; hence this handler stands before the
        // general one.
        throw;
    } catch (...) {
        OsLogError("unable to open <%s> for writing", name);
        OsLogError("image length: %u", m_image.size);
        OsLogError("image offset: %u", 0);
        OsLogError("pixelFormat:  %d", format);
        OsLogError("compression:  %d", compression);
        OsLogError("resolution:   %u", m_image.resolution);
        OsLogError("width:        %u", m_image.width);
        OsLogError("height:       %u", m_image.height);
        if (!target.direct)  // a plain file stays open until Close
            m_pdfrasteroutput.reset();
        return OS_STS_FAIL;
    }

    // The member is null from here on, and the output is destroyed on whichever return follows.
    const std::unique_ptr<OsImageOutput> output = std::move(m_pdfrasteroutput);
    // A run in which the library wrote nothing counts as failed too.
    if (m_pdfrasterfailed || !m_pdfrasterwritten)
        return OS_STS_FAIL;
    if (const EOSSTS status = output->Close(static_cast<int64_t>(m_pdfrasterwritten)); status != OS_STS_SUCCESS)
        return status;
    // From now on the size is that of the whole PDF file, no longer that of the image data.
    m_image.size = static_cast<uint32_t>(m_pdfrasterwritten);
    // The view was made for the full room and is shortened to the bytes really written, so that
    // the kept image doesn't end in unused space.
    if (!target.direct && !output->View().Cut(m_pdfrasterwritten, COsMem::GetPageSize()))
        return OS_STS_FAIL;
    if (target.keepmapped) {
        m_kept = std::move(output->View());
        m_outputkept = true;
    }
    return OS_STS_SUCCESS;
}
