/*
 * Unpacks one file of a ZIP archive block by block and hands each block to expat, whose C
 * callbacks pass elements and text on to a TXmlEvents. TParsing stands between the two: it holds
 * back exceptions until expat has returned and stops the parser when the events want no more.
 * TZippedXml::Read then decides whether the end was wanted, an exception or damage.
 */
#include "exchange/sheets/ZippedXml.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "shared/Loc.h"
#include <exception>
#include <expat.h>
#include <vector>
#include <zip.h>

namespace {

std::string_view WithoutPrefix(const char *name) {
  const std::string_view whole = name;
  return whole.substr(whole.find(':') + 1); // 0 without a prefix
}

/// The parser is written in C: nothing may be thrown through it.
struct TParsing {
  TXmlEvents &Events;
  XML_Parser Parser;
  std::exception_ptr Failure = nullptr;

  // Expat may still make a few calls after XML_StopParser; the first test keeps them from the
  // events.
  template <class TCall> void Run(TCall call) {
    if (Failure || Events.IsDone) return;
    try {
      call();
    } catch (...) {
      Failure = std::current_exception();
    }
    if (Failure || Events.IsDone) XML_StopParser(Parser, XML_FALSE);
  }
};

void XMLCALL OnStart(void *data, const char *name, const char **attributes) {
  auto &parsing = *static_cast<TParsing *>(data);
  parsing.Run([&] { parsing.Events.Start(WithoutPrefix(name), TXmlEvents::TAttributes(attributes)); });
}

void XMLCALL OnEnd(void *data, const char *name) {
  auto &parsing = *static_cast<TParsing *>(data);
  parsing.Run([&] { parsing.Events.End(WithoutPrefix(name)); });
}

void XMLCALL OnText(void *data, const char *text, int length) {
  auto &parsing = *static_cast<TParsing *>(data);
  parsing.Run([&] { parsing.Events.Text({text, static_cast<size_t>(length)}); });
}

/// Spreadsheets declare no entities; those that would grow without end come from elsewhere.
void XMLCALL OnDocumentType(void *data, const char *, const char *, const char *, int) {
  // No Failure is set, so Read sees a bad status and reports the file as damaged.
  XML_StopParser(static_cast<TParsing *>(data)->Parser, XML_FALSE);
}

} // namespace

// The view points into expat's memory and holds only during the call of Start.
std::string_view TXmlEvents::TAttributes::operator[](std::string_view name) const {
  for (const char **at = list_; *at; at += 2)
    if (WithoutPrefix(*at) == name) return at[1];
  return {};
}

TZippedXml::TZippedXml(const std::string &path) : path_(path), zip_(zip_open(path.c_str(), ZIP_RDONLY, nullptr)) {
  if (!zip_) Fail();
}

TZippedXml::~TZippedXml() { zip_discard(zip_); }

void TZippedXml::Fail() const { throw ETovarelle(LocFormat("qsSheetDamaged", FileNameOf(path_))); }

bool TZippedXml::Has(const std::string &name) const { return zip_name_locate(zip_, name.c_str(), ZIP_FL_NOCASE) >= 0; }

void TZippedXml::Read(const std::string &name, TXmlEvents &events, const std::function<bool()> &step) const {
  constexpr int blockSize = 1 << 16;
  const zip_int64_t index = zip_name_locate(zip_, name.c_str(), ZIP_FL_NOCASE);
  zip_stat_t entry;
  // The size from the archive's directory serves as BytesTotal only; the limit is tested against
  // what was really unpacked.
  if (index < 0 || zip_stat_index(zip_, static_cast<zip_uint64_t>(index), 0, &entry) != 0) Fail();
  const std::unique_ptr<zip_file_t, int (*)(zip_file_t *)> file(
      zip_fopen_index(zip_, static_cast<zip_uint64_t>(index), 0), zip_fclose);
  if (!file) Fail();
  const std::unique_ptr<XML_ParserStruct, void (*)(XML_Parser)> parser(XML_ParserCreate(nullptr), XML_ParserFree);
  TParsing parsing{events, parser.get()};
  XML_SetUserData(parser.get(), &parsing);
  XML_SetElementHandler(parser.get(), OnStart, OnEnd);
  XML_SetCharacterDataHandler(parser.get(), OnText);
  XML_SetStartDoctypeDeclHandler(parser.get(), OnDocumentType);
  // IsDone isn't reset, so events that have finished can't be used for another file.
  events.BytesRead = 0;
  events.BytesTotal = static_cast<int64_t>(entry.size);
  // The empty block at the end is parsed too: it tells expat that this was all, which makes a file
  // that breaks off an error.
  for (zip_int64_t length = 1; length > 0;) {
    void *block = XML_GetBuffer(parser.get(), blockSize);
    length = block ? zip_fread(file.get(), block, blockSize) : -1;
    if (length < 0) Fail();
    events.BytesRead += length;
    if (events.BytesRead > events.LongestFile) Fail();
    if (step) step();
    const XML_Status status = XML_ParseBuffer(parser.get(), static_cast<int>(length), length == 0);
    // A stopped parser also returns an error status, so Failure and IsDone must be looked at
    // before it.
    if (parsing.Failure) std::rethrow_exception(parsing.Failure);
    if (events.IsDone) return;
    if (status != XML_STATUS_OK) Fail();
  }
}
