#include "editor/RulesOfTexts.h"
#include "base/Paths.h"
#include "message/MergeFields.h"
#include "message/RuleSentence.h"
#include "session/Session.h"
#include "shared/Acts.h"
#include "shared/Loc.h"

namespace {

struct TContentRules {
  std::string Reference, Content;
  std::vector<TRegle> Rules;
};

} // namespace

bool TakeRulesWith(const std::vector<std::string_view> &texts, const TReferences &theirs, const std::string &campaign,
                   TSession &session) {
  TReferences known = theirs; // as they are in this campaign, whose list may lack a column
  if (const auto captions = session.Campaign.RuleCaptions(); !captions.empty())
    known.ModifiyRuleWithCampaignColumn(captions);
  TReferences &ours = session.Campaign.References;
  std::vector<TContentRules> taken;
  std::string differences;
  for (const TReference *reference : ReferencesIn(texts, theirs))
    for (const TContenu &content : reference->Contents) {
      const TContenu *own = ours.GetContentWithName(reference->Name, content.Name);
      const TContenu *brought = known.GetContentWithName(reference->Name, content.Name);
      if (!own || own->Rules == brought->Rules) continue;
      if (!own->Rules.empty())
        differences +=
            LocFormat("qsRulesDiffer", reference->Name + ", " + content.Name, SentenceOf(content), SentenceOf(*own)) +
            "\n";
      taken.push_back({reference->Name, content.Name, brought->Rules});
    }
  if (taken.empty()) return true;
  if (!differences.empty()) {
    const TAct act = AskAct(session.Ask, {.text = LocFormat("qsWhoseRules", campaign, differences),
                                          .caption = Loc("qsDialogCaptionAttention"),
                                          .acts = {"qsRulesOfOther", "qsRulesOfThis"}});
    if (!act) return false;
    if (act == "qsRulesOfThis") return true;
  }
  for (TContentRules &content : taken)
    ours.GetContentWithName(content.Reference, content.Content)->Rules = std::move(content.Rules);
  session.Campaign.SetDirty(true);
  emit session.Campaign.ContentChanged(0);
  return true;
}

bool MayPasteText(std::string_view text, TSession &session) {
  const TCopiedText &copied = session.Copied;
  if (copied.CampaignFolder.empty() || copied.CampaignFolder == session.Campaign.Folder) return true;
  return TakeRulesWith({text}, copied.References, LastFolder(copied.CampaignFolder), session);
}
