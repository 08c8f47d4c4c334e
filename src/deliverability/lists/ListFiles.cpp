#include "deliverability/lists/ListFiles.h"
#include "base/Paths.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <array>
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

} // namespace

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
  for (const TColumn &column : ColumnsOf(kind)) {
    if (list.GetFieldByContent(column.Kind) >= 0) continue;
    if (const int named = list.Fields().FindByCaption(column.Name); named >= 0) {
      list.Fields()[named].Content = column.Kind;
      continue;
    }
    const int added = list.InsertColumn(-1, FieldType::Str, column.Kind, column.Name);
    if (column.Kind != ContentKind::BounceDate && column.Kind != ContentKind::AbuseDate) continue;
    const std::string today = ListDate();
    for (const TRow row : list.Rows()) row.SetField(added, today);
  }
}

int LookUpColumn(const TDataList &list, ListKind kind) {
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
