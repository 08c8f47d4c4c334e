/*
 * Fills the table of sources with readers for files and address books, and finds there the reader
 * that serves a choice. A chosen file goes either to the reader of text lists or to that of
 * sheets, which gets the names of the tables, asks for one if there are several, and takes its
 * rows while progress is shown. In a sheet, stopping travels up as EAbort and ends silently
 * without a list, while a failure is shown as a message. The readers are kept as closures that
 * hold the TAsk by reference, so it has to outlive the sources.
 */
#include "exchange/sheets/ListSources.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "data/RowsWhere.h"
#include "exchange/sheets/SheetFile.h"
#include "recipients/ListImport.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

/// "Abgemeldet", "Unsubscribed": by its name the table holds people who want nothing.
bool IsOfBlocked(const std::string &table) {
  constexpr std::string_view words[] = {"abgemeld", "abmeld", "sperr",   "block", "black", "stop",  "unsub",
                                        "opt out",  "optout", "desinsc", "desab", "noire", "negra", "baja"};
  // A word may stand anywhere in the name: "Kunden abgemeldet 2020" is found by "abgemeld".
  const std::string name = FoldText(table);
  return std::ranges::any_of(words, [&](std::string_view word) { return name.find(word) != name.npos; });
}

/// How many of its first rows have an address.
int CountPeople(TSheetFile &file, const std::string &table, TProgress &progress) {
  constexpr int enough = 500;
  TSheetRows rows(&progress);
  // A sample is enough to compare tables; a long one needn't be read to its end for a mere
  // proposal.
  rows.StopAfter(enough);
  try {
    file.Read(table, rows);
  } catch (const ETovarelle &) { // whoever chooses it is told
  }
  // After a failure these are the rows that came before it, and they still count.
  const TDataList list = rows.TakeRows();
  // A row counts once, however many of its cells hold an address.
  const auto hasAddress = [](const TRow &row) {
    return std::ranges::any_of(ParseTokens(row.TabLine(), "\t"),
                               [](const std::string &cell) { return IsEmail(CorrectEmailWithNote(cell)); });
  };
  return static_cast<int>(RowsWhere(list.Rows(), hasAddress).size());
}

/// Whoever takes the proposal mustn't block the customers, nor write to those who want nothing.
int LikelyTable(TSheetFile &file, const std::vector<std::string> &tables, bool isOfBlocked, TProgress &progress) {
  // Here the name alone decides and no table is read; without a telling name the first one is
  // proposed.
  if (isOfBlocked) {
    const auto likely = std::ranges::find_if(tables, IsOfBlocked);
    return likely == tables.end() ? 0 : static_cast<int>(likely - tables.begin());
  }
  // Tables of blocked people get -1 and so never exceed the start value, while one without any
  // address gets 0 and does. With 0, 320 and -1 the second table is proposed; of equal ones the
  // first stays, and if all are blocked, index 0.
  int likely = 0, most = -1;
  for (size_t i = 0; i < tables.size(); ++i)
    if (const int people = IsOfBlocked(tables[i]) ? -1 : CountPeople(file, tables[i], progress); people > most)
      most = people, likely = static_cast<int>(i);
  return likely;
}

std::string AskTable(TSheetFile &file, const std::vector<std::string> &tables, bool isOfBlocked, TAsk &ask,
                     TProgress &progress) {
  // The caller has already left when there are no tables, so a single one needs no question and no
  // sample of its rows.
  if (tables.size() == 1) return tables[0];
  const std::optional<int> chosen =
      ask.AskChoice({.text = Loc(isOfBlocked ? "qsListChooseTable" : "qsSheetChooseTable"),
                     .choices = tables,
                     .caption = Loc(isOfBlocked ? "qsListImportCaption" : "qsImportCaption"),
                     .chosen = LikelyTable(file, tables, isOfBlocked, progress)});
  if (!chosen) throw EAbort();
  return tables.at(static_cast<size_t>(*chosen));
}

/// Our own tables for other programs have "M_" before each name.
void TakeOwnNames(TDataList &list) {
  constexpr std::string_view mark = "M_";
  const auto isOwn = [&](const TFieldDef &column) { return column.FName.starts_with(mark); };
  // A single column without the mark leaves all names as they are, for then "M_" may belong to the
  // names: "M_Name" and "M_City" become "Name" and "City", but "M_Name" beside "City" stays.
  if (!std::all_of(list.Fields().begin(), list.Fields().end(), isOwn)) return;
  for (TFieldDef &column : list.Fields()) column.FName.erase(0, mark.size());
}

std::optional<TImportedList> ReadSheet(const std::string &path, bool takesHiddenRows, TAsk &ask) {
  TImportedList imported;
  // Filled while progress is shown, but needed after it, when the question about these columns is
  // asked.
  std::string zeroColumns;
  ask.RunWithProgress(LocFormat("qsImportLabel", FileNameOf(path)), true, [&](TProgress &progress) {
    const std::unique_ptr<TSheetFile> file = OpenSheetFile(path);
    // Has to be set before the tables are asked for, since reading their names may already take
    // long. A stop never comes back as false but leaves as EAbort through all the readers.
    file->Wait = [&progress] {
      if (!progress.Step(0, 0)) throw EAbort();
      return true;
    };
    const std::vector<std::string> tables = file->Tables();
    if (tables.empty()) return;
    TSheetRows rows(&progress);
    if (takesHiddenRows) rows.TakeHiddenRows();
    // The wish for hidden rows also tells that the list is of blocked people, and so steers both
    // the proposal and the wording of the question.
    file->Read(AskTable(*file, tables, takesHiddenRows, ask, progress), rows);
    imported = rows.TakeList(FileNameOf(path));
    TakeOwnNames(imported.List);
    zeroColumns = rows.ZeroColumns();
    file->Wait(); // who has stopped it meanwhile wants no list
  });
  if (!zeroColumns.empty() && !AskAct(ask, {.text = LocFormat("qsSheetOnlyZeros", zeroColumns),
                                            .caption = Loc("qsImportCaption"),
                                            .acts = {"qsSheetTakeZeros"},
                                            .enterLeaves = true}))
    return std::nullopt;
  imported.Source = path;
  return imported;
}

/// "~$List.xlsx" only tells who has "List.xlsx" open, and stands before it in each file window.
std::string WithoutLock(const std::string &path) {
  // From "~$List.xlsx" the first two characters go, which leaves "List.xlsx" in the same folder.
  // The minimum keeps substr from throwing for names shorter than that; the path changes only if
  // the other file exists.
  const std::string name = FileNameOf(path), locked = FolderOf(path) + name.substr(std::min<size_t>(2, name.size()));
  return name.starts_with("~$") && FileExists(locked) ? locked : path;
}

std::optional<TImportedList> ReadFileOfAnyKind(const TListRequest &request, const char *kinds, TAsk &ask) {
  std::string path = request.File;
  if (path.empty()) path = ask.AskFile({.kinds = kinds, .start = request.Start}).value_or("");
  if (path.empty()) return std::nullopt;
  path = WithoutLock(path);
  // The file itself decides on the reader, not the source that was chosen: `kinds` only serves the
  // question for a file, so a spreadsheet picked under "Text" is read as one too.
  if (!IsSheetFile(path)) return ReadListFile(path, "", ask);
  try {
    return ReadSheet(path, request.TakesHiddenRows, ask);
  } catch (const EAbort &) {
  } catch (const ETovarelle &error) {
    ask.Ask({.text = error.what(), .caption = Loc("qsImportCaption"), .picture = Picture::Error});
  }
  return std::nullopt;
}

/// Nobody in the address book can be written to.
std::optional<TImportedList> OrTellNobody(TImportedList list, TAsk &ask) {
  if (list.List.GetCount()) return list;
  ask.Ask({.text = Loc("qsNoContacts"), .caption = Loc("qsImportCaption"), .picture = Picture::Information});
  return std::nullopt;
}

} // namespace

Offer TListSources::OfferOf(RecipientSource source) const {
  const auto found = sources_.find(source);
  // A source without OfferNow is one that needs nothing of the machine, hence open.
  if (found == sources_.end()) return Offer::Hidden;
  return found->second.OfferNow ? found->second.OfferNow() : Offer::Open;
}

std::optional<TImportedList> TListSources::Read(RecipientSource source, const TListRequest &request) const {
  const auto found = sources_.find(source);
  return found == sources_.end() ? std::nullopt : found->second.Read(request);
}

void AddFileSources(TListSources &sources, TAsk &ask) {
  // `kinds` is kept as a bare pointer, which is enough for the literals passed below.
  const auto reader = [&ask](const char *kinds) {
    return TListSource{
        .Read = [&ask, kinds](const TListRequest &request) { return ReadFileOfAnyKind(request, kinds, ask); }};
  };
  sources.Add(RecipientSource::Text, reader("Lists,all"));
  sources.Add(RecipientSource::Database, reader("Sheets,all"));
}

void AddContactSources(TListSources &sources, TAsk &ask, const TContactPrograms &programs) {
  // Both closures keep copies of what they need from `programs`, so that may be gone after the
  // call. Contacts are read only when the source is chosen, whereas `offer` runs each time someone
  // asks for the state and may find another one.
  const auto add = [&](RecipientSource source, const char *name, auto read, auto offer) {
    sources.Add(source, {.Read = [&ask, name, read](
                                     const TListRequest &) { return OrTellNobody(ListOfContacts(read(), name), ask); },
                         .OfferNow = offer});
  };
  const auto isThere = [](bool there) { return there ? Offer::Open : Offer::Hidden; };
  add(
      RecipientSource::WindowsContacts, "WinMail",
      [folder = programs.WindowsContacts] { return VistaImportContacts(folder); },
      [isThere, folder = programs.WindowsContacts] {
        // The folder alone isn't enough: without a single contact in it the source stays hidden.
        return isThere(DirectoryExists(folder) && !GetFiles(folder, "*.contact").empty());
      });
  add(
      RecipientSource::AddressBook, "WAB",
      [open = programs.OpenAddressBook] {
        TWinAddressBook book(open);
        return WabImport(book);
      },
      [isThere, open = programs.OpenAddressBook] { return isThere(TWinAddressBook(open).connect()); });
  // Greyed: who chooses it is told how its contacts come in.
  add(
      RecipientSource::Outlook, "OTL",
      [read = programs.ReadOutlook] { return (read ? read() : std::nullopt).value_or(std::vector<TContact>()); },
      [read = programs.ReadOutlook] { return read && read() ? Offer::Open : Offer::Greyed; });
}
