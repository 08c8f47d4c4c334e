#include "exchange/sheets/SheetFile.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "exchange/sheets/XlsxFile.h"
#include "shared/Loc.h"
#include <fstream>

namespace {

enum class SheetKind { None, Xlsx };

SheetKind KindOf(const std::string &path) {
  char bytes[32] = {};
  std::ifstream(path, std::ios::binary).read(bytes, sizeof bytes);
  const std::string_view start(bytes, sizeof bytes);
  if (start.starts_with("PK\x03\x04") && TZippedXml(path).Has("xl/workbook.xml")) return SheetKind::Xlsx;
  return SheetKind::None;
}

} // namespace

bool IsSheetFile(const std::string &path) {
  try {
    return KindOf(path) != SheetKind::None;
  } catch (const ETovarelle &) {
    return false;
  }
}

std::unique_ptr<TSheetFile> OpenSheetFile(const std::string &path) {
  switch (KindOf(path)) {
  case SheetKind::Xlsx: return std::make_unique<TXlsxFile>(path);
  case SheetKind::None: break;
  }
  throw ETovarelle(LocFormat("qsSheetUnknown", FileNameOf(path)));
}
