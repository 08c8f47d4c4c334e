#include "exchange/sheets/ListSources.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "exchange/sheets/SheetFile.h"
#include "recipients/ListImport.h"
#include "shared/Loc.h"

namespace {

/// None when the person gives up.
std::optional<std::string> AskTable(const std::vector<std::string> &tables, TAsk &ask) {
  if (tables.size() == 1) return tables[0];
  const std::optional<int> chosen =
      ask.AskChoice({.text = Loc("qsSheetChooseTable"), .choices = tables, .caption = Loc("qsImportCaption")});
  return chosen ? std::optional(tables.at(static_cast<size_t>(*chosen))) : std::nullopt;
}

std::optional<TImportedList> ReadSheet(const std::string &path, TAsk &ask) {
  const std::unique_ptr<TSheetFile> file = OpenSheetFile(path);
  const std::vector<std::string> tables = file->Tables();
  if (tables.empty()) throw ETovarelle(Loc("qsNulResultImport"));
  const std::optional<std::string> table = AskTable(tables, ask);
  if (!table) return std::nullopt;
  TImportedList imported;
  ask.RunUntilEnough(LocFormat("qsImportLabel", FileNameOf(path)), [&](TProgress &progress) {
    TSheetRows rows(&progress);
    file->Read(*table, rows);
    imported = rows.TakeList(FileNameOf(path));
  });
  imported.Source = path;
  return imported;
}

std::optional<TImportedList> ReadFileOfAnyKind(const TListRequest &request, const char *kinds, TAsk &ask) {
  std::string path = request.File;
  if (path.empty()) path = ask.AskFile({.kinds = kinds, .start = request.Start}).value_or("");
  if (path.empty()) return std::nullopt;
  if (!IsSheetFile(path)) return ReadListFile(path, "", ask);
  try {
    return ReadSheet(path, ask);
  } catch (const EAbort &) {
  } catch (const ETovarelle &error) {
    ask.Ask({.text = error.what(), .caption = Loc("qsImportCaption"), .picture = Picture::Error});
  }
  return std::nullopt;
}

} // namespace

bool TListSources::IsUsable(RecipientSource source) const {
  const auto found = sources_.find(source);
  return found != sources_.end() && (!found->second.IsUsable || found->second.IsUsable());
}

std::optional<TImportedList> TListSources::Read(RecipientSource source, const TListRequest &request) const {
  const auto found = sources_.find(source);
  return found == sources_.end() ? std::nullopt : found->second.Read(request);
}

void AddFileSources(TListSources &sources, TAsk &ask) {
  const auto reader = [&ask](const char *kinds) {
    return TListSource{
        .Read = [&ask, kinds](const TListRequest &request) { return ReadFileOfAnyKind(request, kinds, ask); }};
  };
  sources.Add(RecipientSource::Text, reader("Lists,all"));
  sources.Add(RecipientSource::Database, reader("Sheets,all"));
}
