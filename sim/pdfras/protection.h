#pragma once
// Encryption of a PDF file's texts and streams with AES-256, and its signature.

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

class PdfEncryption {
public:
    // For those who know one of the passwords, or who hold the private key of a certificate (a PEM or DER file, which
    // may be unusable).
    void SetPasswords(const std::string& user, const std::string& owner, int32_t permissions, bool metadata);
    bool SetCertificate(const std::string& file, int32_t permissions, bool metadata);

    explicit operator bool() const { return !m_key.empty(); }
    bool EncryptsMetadata() const { return m_metadata; }
    const std::string& Dictionary() const { return m_dictionary; }

    static size_t Length(size_t plain) { return 16 + (plain / 16 + 1) * 16; }
    void Encrypt(std::string_view plain, const std::function<void(const void*, size_t)>& write) const;

private:
    std::string m_key;
    std::string m_dictionary;
    bool m_metadata = true;
};

// A certificate with its private key, from a PKCS #12 file.
class PdfSigner {
public:
    PdfSigner() = default;
    ~PdfSigner();
    PdfSigner(const PdfSigner&) = delete;
    PdfSigner& operator=(const PdfSigner&) = delete;

    bool Load(const char* file, const char* password);
    explicit operator bool() const { return m_key; }
    std::string Sign(const std::string& bytes) const;  // a detached PKCS #7 signature; empty when it fails

private:
    struct evp_pkey_st* m_key = nullptr;
    struct x509_st* m_certificate = nullptr;
};

std::string PdfHex(std::string_view bytes);
