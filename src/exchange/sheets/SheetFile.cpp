/*
 * Decides from a file's first bytes, and from its extension where those don't tell enough, which
 * reader can take it. IsSheetFile and OpenSheetFile both go through KindOf, so a file that the
 * first accepts also gets a reader from the second, as long as it doesn't change in between. For
 * an unknown kind, opening throws.
 */
#include "exchange/sheets/SheetFile.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "exchange/sheets/AccessFile.h"
#include "exchange/sheets/DbfFile.h"
#include "exchange/sheets/OdsFile.h"
#include "exchange/sheets/XlsFile.h"
#include "exchange/sheets/XlsxFile.h"
#include "shared/Loc.h"
#include <fstream>
#include <string_view>

namespace {

enum class SheetKind { None, Xlsx, Ods, Xls, Access, Dbf };

/// Also one that is damaged: its reader then says so.
bool IsXlsx(const std::string &path) {
  try {
    return TZippedXml(path).Has("xl/workbook.xml");
  } catch (const ETovarelle &) {
    return ExtensionOf(path).starts_with("xls");
  }
}

SheetKind KindOf(const std::string &path) {
  // Zeros stay where the file is shorter or can't be read, and the tests below find no match
  // there.
  char bytes[96] = {};
  std::ifstream(path, std::ios::binary).read(bytes, sizeof bytes);
  const std::string_view start(bytes, sizeof bytes);
  const bool isZip = start.starts_with("PK\x03\x04");
  if (isZip && IsXlsx(path)) return SheetKind::Xlsx;
  // An ODS archive starts with an uncompressed entry that holds its type, so the text is found
  // without unpacking.
  if (isZip && (start.find("opendocument.spreadsheet") != start.npos || ExtensionOf(path) == "ods"))
    return SheetKind::Ods;
  if (start.starts_with("\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1")) return SheetKind::Xls;
  // Both names stand behind four other bytes.
  if (start.substr(4).starts_with("Standard Jet DB") || start.substr(4).starts_with("Standard ACE DB"))
    return SheetKind::Access;
  if (ExtensionOf(path) == "dbf") return SheetKind::Dbf; // begins like anything else
  return SheetKind::None;
}

} // namespace

bool IsSheetFile(const std::string &path) { return KindOf(path) != SheetKind::None; }

std::unique_ptr<TSheetFile> OpenSheetFile(const std::string &path) {
  switch (KindOf(path)) {
  case SheetKind::Xlsx: return std::make_unique<TXlsxFile>(path);
  case SheetKind::Ods: return std::make_unique<TOdsFile>(path);
  case SheetKind::Xls: return std::make_unique<TXlsFile>(path);
  case SheetKind::Access: return std::make_unique<TAccessFile>(path);
  case SheetKind::Dbf: return std::make_unique<TDbfFile>(path);
  case SheetKind::None: break;
  }
  throw ETovarelle(LocFormat("qsSheetUnknown", FileNameOf(path)));
}
