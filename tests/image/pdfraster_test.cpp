/*
 * Covers PDF/raster files: when they may be written, how they are locked, signed and encrypted,
 * and what happens when that fails. The constructor allows the format and names a trace file, in
 * which the calls made for a document can be read afterwards. Tests create the file from the
 * shared m_report, compare the trace where the calls matter, and let qpdf, pdfsig and pdfimages
 * judge the result independently.
 */
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "tests/image/image_fixture.h"

namespace {

class OsImagePdfraster : public OsImageTest {
protected:
    OsImagePdfraster()
    {
        Set(OS_CFGTAG_FORCEPDFRASTERSUPPORTED, "1");
        // The environment belongs to the whole process, so each test replaces the path that the
        // one before it left, whose folder is gone.
        setenv("PDFRAS_TRACE", Path("trace").c_str(), 1);
        const std::string data(200 * 100, 'd');
        m_report = Report(Make("data", data), data.size(), 200, 100, 300, OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE);
    }

    // Makes a self-signed certificate with an unprotected key, valid for two days. The pem serves
    // as a recipient for encryption, and the pfx, which holds the key as well, for signing.
    void MakeCertificate() const
    {
        Run("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=Scans -days 2 -keyout " + Path("key.pem") + " -out " +
            Path("cert.pem") + " && openssl pkcs12 -export -passout pass:secret -in " + Path("cert.pem") + " -inkey " +
            Path("key.pem") + " -out " + Path("cert.pfx"));
    }
    std::string File() const { return Path("a.pdf"); }

    std::string m_report;
};

const char* const kPasswords =
    "<name>n</name><profile>p</profile><type>password</type><passwordUser>reader</passwordUser>"
    "<passwordOwner>boss</passwordOwner>";

TEST_F(OsImagePdfraster, NeedsTheSettingAndTheLibrary)
{
    // With the value 2 the environment variable decides. It is removed first because the caller's
    // environment could already contain it.
    Set(OS_CFGTAG_FORCEPDFRASTERSUPPORTED, "2");
    unsetenv("ZOR_TWAINPROTOCOL");
    {
        COsImage image;
        EXPECT_EQ(Create(image, File(), m_report, OS_IMAGEFILEFORMAT_PDFRASTER), OS_STS_FAIL);
        EXPECT_TRUE(m_installation.IsLogged("COsImageImpl::CreatePdfraster not supported..."));
    }
    setenv("ZOR_TWAINPROTOCOL", "direct", 1);
    COsImage image;
    EXPECT_EQ(Create(image, File(), m_report, OS_IMAGEFILEFORMAT_PDFRASTER), OS_STS_SUCCESS);
}

TEST_F(OsImagePdfraster, LocksAFileWithPasswords)
{
    const std::string metadata(1000, 'm');
    COsImage image;
    image.SetMetadata(COsString::StrDuplicate(metadata.c_str(), "test", __LINE__));
    // In place of a longer file.
    Make("a.pdf", std::string(90000, 'o'));
    ASSERT_EQ(Create(image, File(), m_report, OS_IMAGEFILEFORMAT_PDFRASTER, {.direct = true, .encryption = kPasswords}),
              OS_STS_SUCCESS);
    // The whole trace is compared, so the order counts too: passwords come before the page, and
    // the metadata after the strip of 100 rows with 200 * 100 bytes.
    EXPECT_EQ(Read(Path("trace")),
              "pool\ncreate 1\ncreator <Pilvo Ostrim LLC>\npasswords 260 1\nresolution 300 300\npixelformat 1\n"
              "compression 0\npage 200\nstrip 100 20000\nxmp\nend page\nend document\ndestroy\n");
    EXPECT_LT(Read(File()).size(), 30000u);
    for (const char* const password : {"reader", "boss"})
        Run("qpdf --check --password=" + std::string(password) + " " + File());
    // The exclamation mark turns the exit status round: Run is content only if qpdf can't open the
    // file without a password.
    Run("! qpdf --check " + File());
    Run("pdfimages -upw reader -png " + File() + " " + Path("page"));
    // pdfimages could end without an image, so the file must exist and not be empty.
    Run("test -s " + Path("page-000.png"));
}

// Nobody may take a file for protected that isn't.
TEST_F(OsImagePdfraster, WritesNothingThatItCannotProtect)
{
    // A password missing on either side, one of 600 characters, an unknown type, an unsupported
    // cipher and a missing certificate each have to end in failure and leave no file.
    const std::string profiles[] = {
        "<type>password</type><passwordUser>reader</passwordUser><passwordOwner></passwordOwner>",
        "<type>password</type><passwordOwner>boss</passwordOwner>",
        "<type>password</type><passwordUser>" + std::string(600, 'x') + "</passwordUser><passwordOwner>boss</passwordOwner>",
        "<type>lock</type><passwordUser>reader</passwordUser><passwordOwner>boss</passwordOwner>",
        "<type>publicKey</type><publicKeyType>rc4</publicKeyType><publicKey>/tmp/x.pem</publicKey>",
        "<type>publicKey</type><publicKeyType>aes256</publicKeyType>",
    };
    COsImage image;
    for (const std::string& profile : profiles) {
        EXPECT_EQ(Create(image, File(), m_report, OS_IMAGEFILEFORMAT_PDFRASTER, {.encryption = profile.c_str()}),
                  OS_STS_FAIL)
            << profile;
        EXPECT_FALSE(COsFile::Exists(File().c_str())) << profile;
    }
    // The refusals may be logged, but not with the passwords in them; xxxx stands for the long
    // one.
    for (const char* const secret : {"reader", "boss", "xxxx"})
        EXPECT_FALSE(m_installation.IsLogged(secret)) << secret;
    // A certificate that can't be read is found out by the library.
    EXPECT_EQ(Create(image, File(), m_report, OS_IMAGEFILEFORMAT_PDFRASTER,
                     {.encryption = "<type>publicKey</type><publicKeyType>AES256</publicKeyType>"
                                    "<publicKey>/none.pem</publicKey>"}),
              OS_STS_FAIL);
}

TEST_F(OsImagePdfraster, SignsAndEncryptsWithCertificates)
{
    MakeCertificate();
    const std::string certificate = Path("cert.pfx");
    Set(OS_CFGTAG_PDFRASTERPFXFILE00, certificate.c_str());
    Set(OS_CFGTAG_PDFRASTERPFXPASSWORD00, "secret");
    COsImage image;
    // Here the certificate comes from the settings, chosen by the sign option; further down a pfx
    // file is passed directly.
    ASSERT_EQ(Create(image, File(), m_report, OS_IMAGEFILEFORMAT_PDFRASTER, {.sign = true}), OS_STS_SUCCESS);
    const std::string expected = "pool\ncreate signed 1 <" + certificate +
                                 ">\ncreator <Pilvo Ostrim LLC>\nsignature ContactInfo <contact info>\n"
                                 "signature Location <PC>\nsignature Name <DOVAV-Aruzev-ar-ARUVI>\n"
                                 "signature Reason <Scanning>\nresolution 300 300\n";
    // Only the beginning is compared, up to the resolution, because signing shows in the calls
    // before the page.
    EXPECT_EQ(Read(Path("trace")).substr(0, expected.size()), expected);
    Run("qpdf --check " + File());
    // The certificate is self-signed, so pdfsig checks the signature alone and not who issued it.
    EXPECT_NE(Run("pdfsig -nocert " + File()).find("Signature is Valid"), std::string::npos);

    // A certificate that is there but can't be opened is an error.
    EXPECT_EQ(Create(image, File(), m_report, OS_IMAGEFILEFORMAT_PDFRASTER,
                     {.pfxfile = certificate.c_str(), .pfxpassword = "wrong"}),
              OS_STS_FAIL);
    Set(OS_CFGTAG_PDFRASTERPFXFILE00, "/none.pfx");
    // A certificate from the settings that doesn't exist is merely logged, and the file is written
    // without a signature. A caller who needs one can't rely on the status alone.
    EXPECT_EQ(Create(image, File(), m_report, OS_IMAGEFILEFORMAT_PDFRASTER, {.sign = true}), OS_STS_SUCCESS);
    EXPECT_TRUE(m_installation.IsLogged("Can't find PdfrasterPfxFile...</none.pfx>"));
    // The added true lets Run accept any exit status of pdfsig, since just its output matters
    // here.
    EXPECT_EQ(Run("pdfsig -nocert " + File() + " || true").find("Signature is Valid"), std::string::npos);
    EXPECT_FALSE(m_installation.IsLogged("secret"));

    const std::string profile =
        "<type>publicKey</type><publicKeyType>AES256</publicKeyType><publicKey>" + Path("cert.pem") + "</publicKey>";
    ASSERT_EQ(Create(image, File(), m_report, OS_IMAGEFILEFORMAT_PDFRASTER, {.encryption = profile.c_str()}),
              OS_STS_SUCCESS);
    EXPECT_NE(Read(Path("trace")).find("recipients 1 <" + Path("cert.pem") + "> 260 3 1\n"), std::string::npos);
    // The page consists of 20000 equal bytes, so a run of 100 of them in the file would mean that
    // the pixels are readable without the key.
    EXPECT_EQ(Read(File()).find(std::string(100, 'd')), std::string::npos);
}

// A full disk is a failure, not a short file.
TEST_F(OsImagePdfraster, ReportsAFileThatCouldNotBeWritten)
{
    COsImage image;
    // /dev/full can be opened, but every write to it fails for lack of space, so the error appears
    // only while data is written out.
    EXPECT_EQ(Create(image, "/dev/full", m_report, OS_IMAGEFILEFORMAT_PDFRASTER, {.direct = true}), OS_STS_FAIL);
    EXPECT_EQ(Create(image, "/dev/full", m_report, OS_IMAGEFILEFORMAT_TIFF, {.direct = true}), OS_STS_FAIL);
}

// The counterpart to padded bitmap rows: 1700 bits are 213 bytes, and the 3 bytes behind them in
// the block must not reach the file. Ten rows therefore make a strip of 2130 bytes, not 2160.
TEST_F(OsImagePdfraster, PacksPaddedRows)
{
    std::string data;
    for (int row = 0; row < 10; ++row)
        data += std::string(213, static_cast<char>(row * 20)) + "pad";
    COsImage image;
    ASSERT_EQ(Create(image, File(),
                     Report(Make("data", data), data.size(), 1700, 10, 200, OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_NONE),
                     OS_IMAGEFILEFORMAT_PDFRASTER, {.keepmapped = true}),
              OS_STS_SUCCESS);
    EXPECT_NE(Read(Path("trace")).find("strip 10 2130\n"), std::string::npos);
    const std::string file = Read(File());
    EXPECT_EQ(file.find("pad"), std::string::npos);
    // The file has to be complete while it is still mapped, and Close must not change it any more.
    EXPECT_TRUE(file.ends_with("%%EOF\n"));
    image.Close(false, false, false);
    EXPECT_EQ(Read(File()), file);
}

}  // namespace
