/*
 * Finds captions that no other column has, and translates the captions of sending and tracking
 * columns for display. A single caption is looked up in the table directly; numbered ones go
 * through TTakenCaptions, which collects the captions in lower case and reserves those it hands
 * out.
 */
#include "data/ColumnNames.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"

bool CanMakeColWithCaption(std::string_view caption, const TCustomDataList &table) {
  return table.Fields().FindByCaption(caption) < 0;
}

TTakenCaptions::TTakenCaptions(const TCustomDataList &table) {
  for (const TFieldDef &column : table.Fields()) Take(column.GetCaption());
}

bool TTakenCaptions::Take(std::string_view caption) { return taken_.insert(LowerText(caption)).second; }

std::string TTakenCaptions::TakeNumbered(const std::string &caption, int first) {
  // The counter is kept for each caption, so a later call goes on where the last one stopped, and
  // first counts only for the first call. If "Name_1" is taken, the result is "Name_2" and the
  // next search starts at 3.
  int &next = next_.try_emplace(LowerText(caption), first).first->second;
  std::string numbered;
  do numbered = caption + "_" + std::to_string(next++);
  while (!Take(numbered));
  return numbered;
}

std::string GetNewColCaption(const TCustomDataList &table) {
  return TTakenCaptions(table).TakeNumbered(Loc("qsDTL_ChampStr"));
}

std::string GetNextFreeColumnNameFrom(const TCustomDataList &table, std::string_view caption) {
  const std::string name(caption);
  return CanMakeColWithCaption(name, table) ? name : TTakenCaptions(table).TakeNumbered(name);
}

std::string_view LinkIdOfDateCaption(std::string_view caption) {
  // In "FirstDate[12]" the bracket is at 9 and the size is 13, so 2 characters from 10 on are
  // returned. The result points into the caption, which must outlive it.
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
    // Without a function for the roles, the default role applies: no unsubscribing, and position
    // 0.
    const TLinkRole role = links ? links(caption) : TLinkRole();
    return role.Unsubscribes ? Loc("qsHitUnsubscribe") : Loc("qsHitNum") + std::to_string(role.Position);
  }
  case ContentKind::FirstHitDate:
  case ContentKind::LastHitDate: {
    // A date column takes the header of the link whose caption stands in its brackets. The call
    // goes only one step deeper, since that column must be a tracked link; otherwise the raw
    // caption is shown.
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
