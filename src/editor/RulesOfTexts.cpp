#include "editor/RulesOfTexts.h"
#include "base/Paths.h"
#include "campaign/KeptTexts.h"
#include "message/MergeFields.h"
#include "message/RuleSentence.h"
#include "session/Session.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include <algorithm>

namespace {

struct TContentRules {
  std::string Reference, Content;
  std::vector<TRegle> Rules;
};

/// The words that one of the campaigns alone has. True when there were any.
bool TakeWords(TReferences &ours, const std::vector<const TReference *> &theirs, const std::vector<std::string> &used,
               const std::string &campaignFolder) {
  bool isChanged = false;
  for (const TReference *text : theirs) {
    TReference *known = ours.GetReferenceWithName(text->Name);
    if (!text->Own && !(known && known->Own)) continue;
    if (known && (HasSameWords(*known, *text) || std::ranges::find(used, known->Name) != used.end())) continue;
    TReference taken = *text;
    taken.Own = true;
    BringPictures(taken, campaignFolder);      // nobody else can open those of the other campaign
    for (TContenu &content : taken.Contents) { // the rules are asked about
      const TContenu *same = known ? known->GetContentWithName(content.Name) : nullptr;
      content.Rules = same ? same->Rules : std::vector<TRegle>();
    }
    if (known) *known = std::move(taken);
    else ours.Items.push_back(std::move(taken));
    isChanged = true;
  }
  return isChanged;
}

} // namespace

bool TakeRulesWith(const std::vector<std::string_view> &texts, const TReferences &theirs, const std::string &campaign,
                   TSession &session, PresentMessage present) {
  TReferences ours = session.Campaign.References;
  std::vector<std::string> used;
  if (present == PresentMessage::Stays)
    for (const TReference *text : session.Campaign.UsedTexts()) used.push_back(text->Name);
  const std::vector<const TReference *> brought = ReferencesIn(texts, theirs);
  const bool hasOtherWords = TakeWords(ours, brought, used, session.Campaign.Folder);
  std::vector<TContentRules> taken;
  std::string differences;
  for (const TReference *reference : brought)
    for (const TContenu &content : reference->Contents) {
      const TContenu *own = ours.GetContentWithName(reference->Name, content.Name);
      if (!own || own->Rules == content.Rules) continue;
      if (!own->Rules.empty())
        differences +=
            LocFormat("qsRulesDiffer", reference->Name + ", " + content.Name, SentenceOf(content), SentenceOf(*own)) +
            "\n";
      taken.push_back({reference->Name, content.Name, content.Rules});
    }
  if (taken.empty() && !hasOtherWords) return true;
  if (!differences.empty()) {
    const TAct act = AskAct(session.Ask, {.text = LocFormat("qsWhoseRules", campaign, differences),
                                          .caption = Loc("qsDialogCaptionAttention"),
                                          .acts = {"qsRulesOfOther", "qsRulesOfThis"}});
    if (!act) return false;
    if (act == "qsRulesOfThis") taken.clear();
    if (taken.empty() && !hasOtherWords) return true;
  }
  for (TContentRules &content : taken)
    ours.GetContentWithName(content.Reference, content.Content)->Rules = std::move(content.Rules);
  session.Campaign.References = std::move(ours);
  session.Campaign.SetDirty(true);
  emit session.Campaign.ContentChanged(0);
  return true;
}

bool MayPasteText(std::string_view text, TSession &session) {
  const TCopiedText &copied = session.Copied;
  if (copied.CampaignFolder.empty() || copied.CampaignFolder == session.Campaign.Folder) return true;
  return TakeRulesWith({text}, copied.References, LastFolder(copied.CampaignFolder), session);
}
