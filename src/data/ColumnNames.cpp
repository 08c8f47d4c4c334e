#include "data/ColumnNames.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <unordered_set>

bool CanMakeColWithCaption(std::string_view caption, const TCustomDataList &table) {
  return table.Fields().FindByCaption(caption) < 0;
}

std::string GetNewColCaption(const TCustomDataList &table) {
  const std::string word = Loc("qsDTL_ChampStr") + "_", begin = LowerText(word);
  std::unordered_set<std::string> taken;
  for (const TFieldDef &column : table.Fields())
    if (BeginsNoCase(column.GetCaption(), word)) taken.insert(LowerText(column.GetCaption()));
  int number = 1;
  while (taken.contains(begin + std::to_string(number))) ++number;
  return word + std::to_string(number);
}

std::string GetNextFreeColumnNameFrom(const TCustomDataList &table, std::string_view caption) {
  std::string name(caption);
  for (int number = 1; !CanMakeColWithCaption(name, table); ++number)
    name = std::string(caption) + "_" + std::to_string(number);
  return name;
}

std::string_view LinkIdOfDateCaption(std::string_view caption) {
  const size_t start = caption.find('[');
  return start == std::string_view::npos || !caption.ends_with(']')
             ? std::string_view()
             : caption.substr(start + 1, caption.size() - start - 2);
}

std::string GetColCaption(const TCustomDataList &table, int field, const TLinkRoles &links) {
  const std::string caption = table.getFieldCaption(field);
  switch (table.GetFieldContent(field)) {
  case ContentKind::Sent: return Loc("qsSent");
  case ContentKind::Email: return Loc("qsDTL_fcEmail"); // files and messages call it "Email" in every language
  case ContentKind::TrackedLink: {
    if (caption.starts_with('-')) return Loc("qsHitOpen");
    const TLinkRole role = links ? links(caption) : TLinkRole();
    return role.Unsubscribes ? Loc("qsHitUnsubscribe") : Loc("qsHitNum") + std::to_string(role.Position);
  }
  case ContentKind::FirstHitDate:
  case ContentKind::LastHitDate: {
    const int link = table.Fields().FindByCaption(LinkIdOfDateCaption(caption));
    return link >= 0 && table.GetFieldContent(link) == ContentKind::TrackedLink ? GetColCaption(table, link, links)
                                                                                : caption;
  }
  case ContentKind::CampaignId: return Loc("qsBounceCID");
  case ContentKind::BounceCause: return Loc("qsBounceCause");
  case ContentKind::BounceDate: return Loc("qsBounceDate");
  case ContentKind::AbuseDate: return Loc("qsAbuseDate");
  case ContentKind::AbuseCampaignId: return Loc("qsAbuseCID");
  case ContentKind::AbuseType: return Loc("qsAbuseType");
  default: return caption;
  }
}
