#include "deliverability/lists/ListFiles.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "deliverability/lists/ListEntries.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <cerrno>
#include <span>

namespace {

struct TColumn {
  ContentKind Kind;
  const char *Name;
};
constexpr TColumn emailColumn[] = {{ContentKind::Email, "Email"}};
constexpr TColumn domainColumn[] = {{ContentKind::Domain, "Domain"}};
constexpr TColumn bounceColumns[] = {{ContentKind::Email, "Email"},
                                     {ContentKind::CampaignId, "CID"},
                                     {ContentKind::BounceCause, "BounceCause"},
                                     {ContentKind::BounceDate, "BounceDate"}};
constexpr TColumn abuseColumns[] = {{ContentKind::Email, "Email"},
                                    {ContentKind::AbuseCampaignId, "AbuseCID"},
                                    {ContentKind::AbuseType, "AbuseType"},
                                    {ContentKind::AbuseDate, "AbuseDate"}};

std::span<const TColumn> ColumnsOf(ListKind kind) {
  switch (kind) {
  case ListKind::Domains: return domainColumn;
  case ListKind::Bounces: return bounceColumns;
  case ListKind::Abuses: return abuseColumns;
  default: return emailColumn;
  }
}

/// Files without a header line get columns named "Field_1", "Field_2".
bool IsUnnamed(const TDataList &list, int column) {
  return column < list.GetfieldCount() && list.GetFieldContent(column) == ContentKind::None &&
         list.getFieldCaption(column).ends_with("_" + std::to_string(column + 1));
}

/// Files of other programs have no header line, or one that calls the addresses anything.
void FindEntryColumn(TDataList &list, ListKind kind, ContentKind content) {
  if (!list.GetCount() || !list.GetfieldCount()) return;
  const int said = list.GetFieldByContent(content);
  for (int row = 0; said >= 0 && row < list.GetCount(); ++row)
    if (!list.Get(row).IsEmptyField(said)) return;
  const int found = ColumnWithEntries(list, kind);
  if (found < 0 && said >= 0) return;
  if (said >= 0) list.Fields()[said].Content = ContentKind::None;
  list.Fields()[std::max(found, 0)].Content = content;
}

/// Earlier versions gave a file without a header line another column for new entries: the older ones count, too.
void RestoreEntries(TDataList &list, ListKind kind, ContentKind content) {
  const int column = list.GetFieldByContent(content);
  for (int other = 0; other < list.GetfieldCount(); ++other) {
    if (other == column || !IsUnnamed(list, other)) continue;
    for (const TRow row : list.Rows())
      if (row.IsEmptyField(column))
        if (const std::string_view entry = row.GetField(other); !ReadEntries(entry, kind).empty())
          row.SetField(column, std::string(entry));
  }
}

} // namespace

void MakeListsFolder(const std::string &folder) {
  const std::string campaigns = FolderAbove(folder);
  if (folder.ends_with(ListsOfCampaigns) && !DirectoryExists(campaigns)) throw EFileError(campaigns, ENOENT);
  ForcePath(folder);
}

TSourceOfRow::TSourceOfRow(std::string_view field) : Name(field) {
  constexpr std::string_view Mark = "¤";
  const size_t end = field.starts_with(Mark) ? field.find(Mark, Mark.size()) : field.npos;
  if (end == field.npos) return;
  Name = field.substr(0, end + Mark.size());
  Message = field.substr(Name.size());
  const size_t cause = Message.find(Mark);
  if (cause == Message.npos) return;
  Cause = Message.substr(cause + Mark.size());
  Message = Message.substr(0, cause);
}

std::string_view ExtensionOfList(ListKind kind) {
  static constexpr std::array<std::string_view, 4> extensions = {".dbe", ".dbd", ".dbb", ".dba"};
  return extensions[static_cast<size_t>(kind)];
}

ListKind KindOfList(std::string_view path) {
  for (const ListKind kind : {ListKind::Domains, ListKind::Bounces, ListKind::Abuses}) {
    const std::string_view extension = ExtensionOfList(kind);
    if (path.size() >= extension.size() && EqualNoCase(path.substr(path.size() - extension.size()), extension))
      return kind;
  }
  return ListKind::Emails;
}

bool IsBlacklistName(std::string_view name) {
  constexpr size_t extensionLength = 4;
  if (name.size() <= extensionLength || name.front() == '.' || name.find_first_of("/\\:") != name.npos) return false;
  const std::string_view extension = name.substr(name.size() - extensionLength);
  return EqualNoCase(extension, ExtensionOfList(ListKind::Emails)) ||
         EqualNoCase(extension, ExtensionOfList(ListKind::Domains));
}

void SetListFormat(TDataList &list) {
  list.SetSplit('\t');
  list.SetCodePage(WindowsCodePage);
  list.SetFormatFlags((list.GetFormatFlags() & ffHeader) | ffEmbedded);
}

void MakeListColumns(TDataList &list, ListKind kind) {
  const std::span<const TColumn> columns = ColumnsOf(kind);
  FindEntryColumn(list, kind, columns[0].Kind);
  for (size_t i = 0; i < columns.size(); ++i) {
    const TColumn &column = columns[i];
    if (list.GetFieldByContent(column.Kind) >= 0) continue;
    const int named = list.Fields().FindByCaption(column.Name), known = named >= 0 ? named : static_cast<int>(i);
    if (named >= 0 || IsUnnamed(list, known)) {
      list.Fields()[known].Content = column.Kind;
      continue;
    }
    const int added = list.InsertColumn(-1, FieldType::Str, column.Kind, column.Name);
    if (column.Kind != ContentKind::BounceDate && column.Kind != ContentKind::AbuseDate) continue;
    const std::string today = ListDate();
    for (const TRow row : list.Rows()) row.SetField(added, today);
  }
  RestoreEntries(list, kind, columns[0].Kind);
}

int LookUpColumn(const TCustomDataList &list, ListKind kind) {
  const int column = list.GetFieldByContent(kind == ListKind::Domains ? ContentKind::Domain : ContentKind::Email);
  return column >= 0 || !list.GetfieldCount() ? column : 0;
}

std::string ListDate() { return FormatDateTime("yyyymmdd", TDateTime::Now()); }

TDateTime ReadListDate(std::string_view text) {
  const auto number = [&](size_t start, size_t length) {
    return static_cast<int>(converttoint(text.substr(start, length)));
  };
  if (text.size() < 8 || !IsInCharSet(text.substr(0, 8), "0123456789")) return {};
  return TDateTime(number(0, 4), number(4, 2), number(6, 2));
}
