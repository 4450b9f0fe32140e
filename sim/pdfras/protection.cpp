/*
 * Makes the file key and the encryption dictionary of a PDF, encrypts data with that key, and
 * signs bytes with a certificate. SetPasswords or SetCertificate has to succeed before Encrypt is
 * used, since they fill the key that it reads; the dictionary tells a reader how to get the same
 * key back. PdfSigner is independent of this: Load fills its key and certificate, and Sign uses
 * them.
 */
#include "sim/pdfras/protection.h"

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/pkcs7.h>
#include <openssl/rand.h>
#include <openssl/x509.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <numeric>

namespace {

const unsigned char* Bytes(std::string_view text)
{
    return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* Bytes(std::string& text)
{
    return reinterpret_cast<unsigned char*>(text.data());
}

std::string Random(size_t size)
{
    std::string bytes(size, '\0');
    RAND_bytes(Bytes(bytes), static_cast<int>(size));
    return bytes;
}

std::string Hash(const EVP_MD* kind, const std::string& text)
{
    std::string hash(EVP_MD_size(kind), '\0');
    EVP_Digest(text.data(), text.size(), Bytes(hash), nullptr, kind, nullptr);
    return hash;
}

// Whole blocks without padding.
std::string Cipher(const EVP_CIPHER* kind, std::string_view key, const char* start, const std::string& text)
{
    // The text has to be a multiple of 16 bytes long; the rest of an incomplete block would stay
    // in the context and be missing from the result.
    std::string out(text.size(), '\0');
    int length = 0;
    EVP_CIPHER_CTX* const context = EVP_CIPHER_CTX_new();
    // ECB takes no start value, hence the null.
    EVP_EncryptInit_ex(context, kind, nullptr, Bytes(key), start ? Bytes(start) : nullptr);
    EVP_CIPHER_CTX_set_padding(context, 0);
    EVP_EncryptUpdate(context, Bytes(out), &length, Bytes(text), static_cast<int>(text.size()));
    EVP_CIPHER_CTX_free(context);
    return out;
}

// The hardened hash of PDF 2.0 (ISO 32000-2, algorithm 2.B).
std::string PasswordHash(const std::string& password, const std::string& salt, const std::string& user)
{
    std::string key = Hash(EVP_sha256(), password + salt + user);
    for (int round = 0;; ++round) {
        std::string once = password + key + user;
        std::string text;
        // 64 copies make whole blocks of any length: a password of 5 bytes with a key of 32 gives
        // 37 * 64 = 2368 bytes, or 148 blocks.
        for (int i = 0; i < 64; ++i)
            text += once;
        // The hash's first 16 bytes are the key and the next 16 the start value. The shortest hash
        // has 32 bytes, so both are there.
        const std::string mixed = Cipher(EVP_aes_128_cbc(), std::string_view(key).substr(0, 16), key.data() + 16, text);
        // The algorithm wants the first 16 bytes as one big number modulo 3. Since 256 % 3 is 1,
        // the sum of the bytes has the same remainder.
        const int sum = std::accumulate(mixed.begin(), mixed.begin() + 16, 0,
                                        [](int total, char byte) { return total + static_cast<uint8_t>(byte); });
        key = Hash(sum % 3 == 0 ? EVP_sha256() : sum % 3 == 1 ? EVP_sha384() : EVP_sha512(), mixed);
        // Rounds count from 0, so at least 64 are made. After round 63 the last byte may be at
        // most 32, after round 64 at most 33, and so on; by round 286 every byte value passes.
        if (round >= 63 && static_cast<uint8_t>(mixed.back()) <= round + 1 - 32)
            return key.substr(0, 32);
    }
}

// Copies the bytes as they lie in memory, which is the wanted order on a little-endian machine.
std::string Little32(uint32_t value)
{
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

// Bits that the format reserves are set.
uint32_t Permissions(int32_t permissions)
{
    // For example, 4 becomes 0xFFFFF0C4, which the dictionary shows as the signed number -3900.
    return 0xFFFFF0C0u | static_cast<uint32_t>(permissions);
}

}  // namespace

std::string PdfHex(std::string_view bytes)
{
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string hex = "<";
    for (const char byte : bytes) {
        // Without the cast, a byte above 127 could be negative and give a negative index.
        hex += kDigits[static_cast<uint8_t>(byte) >> 4];
        hex += kDigits[byte & 15];
    }
    return hex + ">";
}

void PdfEncryption::SetPasswords(const std::string& user, const std::string& owner, int32_t permissions, bool metadata)
{
    const std::string zero(16, '\0');
    const std::string key = Random(32);
    const std::string usercheck = Random(8), userkey = Random(8), ownercheck = Random(8), ownerkey = Random(8);
    // 48 bytes: the hash, the salt to check the password and the salt to unlock the key. The
    // owner's hash includes all of them, so this has to be made first.
    const std::string u = PasswordHash(user, usercheck, "") + usercheck + userkey;
    const std::string o = PasswordHash(owner, ownercheck, u) + ownercheck + ownerkey;
    // The file key is locked once for each password, so either of them recovers it. Its 32 bytes
    // are two whole blocks.
    const std::string ue = Cipher(EVP_aes_256_cbc(), PasswordHash(user, userkey, ""), zero.data(), key);
    const std::string oe = Cipher(EVP_aes_256_cbc(), PasswordHash(owner, ownerkey, u), zero.data(), key);
    // One block of 4 + 4 + 4 + 4 bytes, by which a reader can check the permissions and the
    // metadata flag against the dictionary.
    const std::string perms =
        Cipher(EVP_aes_256_ecb(), key, nullptr,
               Little32(Permissions(permissions)) + Little32(0xFFFFFFFF) + (metadata ? "Tadb" : "Fadb") + Random(4));
    m_metadata = metadata;
    m_dictionary = "<< /Filter /Standard /V 5 /R 6 /Length 256 /P " +
                   std::to_string(static_cast<int32_t>(Permissions(permissions))) + " /U " + PdfHex(u) + " /O " + PdfHex(o) +
                   " /UE " + PdfHex(ue) + " /OE " + PdfHex(oe) + " /Perms " + PdfHex(perms) +
                   " /CF << /StdCF << /CFM /AESV3 /AuthEvent /DocOpen /Length 32 >> >> /StmF /StdCF /StrF /StdCF" +
                   (metadata ? "" : " /EncryptMetadata false") + " >>";
    m_key = key;
}

bool PdfEncryption::SetCertificate(const std::string& file, int32_t permissions, bool metadata)
{
    const std::unique_ptr<FILE, int (*)(FILE*)> stream(fopen(file.c_str(), "rbe"), fclose);
    if (!stream)
        return false;
    X509* certificate = PEM_read_X509(stream.get(), nullptr, nullptr, nullptr);
    if (!certificate) {
        // The attempt to read PEM has moved the position, and DER has to be read from the start.
        rewind(stream.get());
        certificate = d2i_X509_fp(stream.get(), nullptr);
    }
    if (!certificate)
        return false;

    // The recipient decrypts a seed, of which everybody makes the key.
    const std::string seed = Random(20);
    // The swap puts the permissions' high byte first, after the 20 bytes of the seed.
    std::string message = seed + Little32(__builtin_bswap32(Permissions(permissions)));
    STACK_OF(X509)* const recipients = sk_X509_new_null();
    sk_X509_push(recipients, certificate);
    BIO* const in = BIO_new_mem_buf(message.data(), static_cast<int>(message.size()));
    PKCS7* const envelope = PKCS7_encrypt(recipients, in, EVP_aes_256_cbc(), PKCS7_BINARY);
    unsigned char* encoded = nullptr;
    const int length = envelope ? i2d_PKCS7(envelope, &encoded) : 0;
    const std::string recipient(reinterpret_cast<const char*>(encoded), std::max(length, 0));
    OPENSSL_free(encoded);
    PKCS7_free(envelope);
    BIO_free(in);
    // Frees the list but not the certificate in it, which is freed next.
    sk_X509_free(recipients);
    X509_free(certificate);
    if (recipient.empty())
        return false;

    // Nothing is stored until the envelope exists, so a failure leaves the object as it was.
    m_metadata = metadata;
    m_dictionary =
        "<< /Filter /Adobe.PubSec /SubFilter /adbe.pkcs7.s5 /V 5 /Length 256 /CF << /DefaultCryptFilter << /CFM /AESV3"
        " /AuthEvent /DocOpen /Length 32 /Recipients [ " +
        PdfHex(recipient) + " ]" + (metadata ? "" : " /EncryptMetadata false") +
        " >> >> /StmF /DefaultCryptFilter /StrF /DefaultCryptFilter >>";
    // The hash covers the very bytes that the dictionary shows as recipient; encoding them anew
    // could change the key. Four bytes more tell that the metadata stays readable.
    m_key = Hash(EVP_sha256(), seed + recipient + (metadata ? "" : "\xFF\xFF\xFF\xFF"));
    return true;
}

void PdfEncryption::Encrypt(std::string_view plain, const std::function<void(const void*, size_t)>& write) const
{
    constexpr size_t kPiece = 1 << 20;
    const std::string start = Random(16);
    // An update can return up to a block more than it was given, hence the spare room.
    std::string buffer(kPiece + 32, '\0');
    int length = 0;
    EVP_CIPHER_CTX* const context = EVP_CIPHER_CTX_new();
    EVP_EncryptInit_ex(context, EVP_aes_256_cbc(), nullptr, Bytes(m_key), Bytes(start));
    write(start.data(), start.size());
    // The chaining goes on from piece to piece, so the pieces don't show in the result.
    for (size_t at = 0; at < plain.size(); at += kPiece) {
        const std::string_view piece = plain.substr(at, kPiece);
        EVP_EncryptUpdate(context, Bytes(buffer), &length, Bytes(piece), static_cast<int>(piece.size()));
        write(buffer.data(), length);
    }
    // Padding is added even to whole blocks, as Length expects: 100 bytes become 16 + 112 = 128,
    // and an empty text becomes 32.
    EVP_EncryptFinal_ex(context, Bytes(buffer), &length);
    write(buffer.data(), length);
    EVP_CIPHER_CTX_free(context);
}

PdfSigner::~PdfSigner()
{
    EVP_PKEY_free(m_key);
    X509_free(m_certificate);
}

bool PdfSigner::Load(const char* file, const char* password)
{
    const std::unique_ptr<FILE, int (*)(FILE*)> stream(fopen(file, "rbe"), fclose);
    PKCS12* const box = stream ? d2i_PKCS12_fp(stream.get(), nullptr) : nullptr;
    const bool opened = box && PKCS12_parse(box, password, &m_key, &m_certificate, nullptr) == 1;
    PKCS12_free(box);
    return opened && m_key && m_certificate;
}

std::string PdfSigner::Sign(const std::string& bytes) const
{
    BIO* const in = BIO_new_mem_buf(bytes.data(), static_cast<int>(bytes.size()));
    // Binary mode keeps OpenSSL from translating line ends, which would change what is signed.
    PKCS7* const signature = PKCS7_sign(m_certificate, m_key, nullptr, in, PKCS7_DETACHED | PKCS7_BINARY);
    unsigned char* encoded = nullptr;
    const int length = signature ? i2d_PKCS7(signature, &encoded) : 0;
    const std::string result(reinterpret_cast<const char*>(encoded), std::max(length, 0));
    OPENSSL_free(encoded);
    PKCS7_free(signature);
    BIO_free(in);
    return result;
}
