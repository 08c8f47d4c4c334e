/*
 * Carries the texts that a message or a pasted piece names from another campaign into the open
 * one. TakeTextsForSome works on a copy of the campaign's texts: what would clash with the present
 * message goes in under new names first, then differing words replace those here, and last the
 * rules are compared and perhaps asked about. The copy goes back at the end, so giving up leaves
 * the campaign's texts as they were. DataToPaste runs this for copied data and writes the new
 * names into them, and NotePasted notes whose words came in.
 */
#include "editor/RulesOfTexts.h"
#include "base/Paths.h"
#include "campaign/KeptTexts.h"
#include "editor/PastedHtml.h"
#include "message/MergeFields.h"
#include "message/RuleSentence.h"
#include "session/Senders.h"
#include "session/Session.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <QMimeData>
#include <algorithm>

namespace {

struct TContentRules {
  std::string Reference, Content;
  std::vector<TRegle> Rules;
};

using TTexts = std::vector<const TReference *>;

/// A text without rules has no readers yet: it may get those that the same one has there. Those of all campaigns have their
/// words in common under one name only.
bool IsSame(const TReference &here, const TReference &there) {
  // Rules here against none there count as different, so the order of the two matters. The
  // contents must also match in number and order.
  const auto hasSameReaders = [](const TContenu &one, const TContenu &other) {
    return one.Rules.empty() || one.Rules == other.Rules;
  };
  const bool isShared = !here.Own && !there.Own && EqualNoCase(here.Name, there.Name);
  return (isShared || HasSameWords(here, there)) && std::ranges::equal(here.Contents, there.Contents, hasSameReaders);
}

/// Those that are others than what the campaign shows under their names, and those that name one of them. The saved message
/// counts as well: several may have been tried since.
TTexts TextsApart(const TTexts &brought, const TReferences &theirs, const TCampaign &campaign) {
  const TTexts used = campaign.UsedTexts();
  const TReferences kept = KeptTexts(campaign.Folder);
  // A text of this name that neither message shows is no other one: it keeps its name, and its
  // words or rules may be replaced later.
  const auto isOther = [&](const TReference *text) {
    const TReference *known = campaign.References.GetReferenceWithName(text->Name);
    const bool isShown = std::ranges::find(used, known) != used.end() || kept.GetReferenceWithName(text->Name);
    return known && isShown && !IsSame(*known, *text);
  };
  TTexts apart;
  // When "far" names "near" and near is another text here, both are set apart, since the words of
  // far have to name near_2.
  std::ranges::copy_if(brought, std::back_inserter(apart), [&](const TReference *text) {
    return std::ranges::any_of(ReferencesIn({"{" + text->ID() + "}"}, theirs), isOther);
  });
  return apart;
}

/// The first name that is free, or that the same text got when it came before. One that shows others may mean others here.
std::string NameHere(const TReference &text, const TTexts &brought, const TReferences &ours) {
  for (int number = 2;; ++number) {
    const std::string name = text.Name + "_" + std::to_string(number);
    const TReference *known = ours.GetReferenceWithName(name);
    // Names of the texts that come along are passed over as well: with near and near_2 both
    // brought, near becomes near_3 if that is free.
    const bool isBrought = std::ranges::any_of(brought, [&](auto *one) { return EqualNoCase(one->Name, name); });
    const auto isAlone = [&] { return ReferencesIn({"{" + known->ID() + "}"}, ours).size() == 1; };
    if (!isBrought && (!known || (IsSame(*known, text) && isAlone()))) return name;
  }
}

std::string WithNewFields(std::string text, const TNewFields &fields) {
  // The fields are renamed one after the other. None is renamed twice, since NameHere gives no
  // name that one of the brought texts has.
  for (const auto &[there, here] : fields) text = RenameField(text, there, here, true);
  return text;
}

TNewFields TakeApart(TReferences &ours, const TTexts &apart, const TTexts &brought, const std::string &campaignFolder) {
  TNewFields fields;
  // All names are settled before a text is put in, since the words of each may hold fields of the
  // others.
  for (const TReference *text : apart) fields.emplace_back(text->ID(), "ref_" + NameHere(*text, brought, ours));
  for (size_t i = 0; i < apart.size(); ++i) {
    TReference taken = *apart[i];
    taken.Name = fields[i].second.substr(std::string_view("ref_").size());
    taken.Own = true;
    BringPictures(taken, campaignFolder);
    for (TContenu &content : taken.Contents) content.Text = WithNewFields(content.Text, fields);
    TReference *known = ours.GetReferenceWithName(taken.Name);
    // NameHere may have found the same text from an earlier time, which then gets the rules
    // brought now.
    if (known) *known = std::move(taken);
    else ours.Items.push_back(std::move(taken));
  }
  return fields;
}

/// The words that one of the campaigns alone has. True when there were any.
bool TakeWords(TReferences &ours, const TTexts &theirs, const std::string &campaignFolder) {
  bool isChanged = false;
  for (const TReference *text : theirs) {
    TReference *known = ours.GetReferenceWithName(text->Name);
    // Where both are common to all campaigns the words are the same already. A common text that is
    // missing here is not added.
    if (!text->Own && !(known && known->Own)) continue;
    if (known && HasSameWords(*known, *text)) continue;
    TReference taken = *text;
    taken.Own = true;
    BringPictures(taken, campaignFolder);      // nobody else can open those of the other campaign
    for (TContenu &content : taken.Contents) { // the rules are asked about
      // Contents known here keep their rules and new ones start without, so that TakeTextsForSome
      // can compare them: the rules for a new content are then taken without a question.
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

std::optional<TNewFields> TakeTextsForSome(const std::vector<std::string_view> &texts, const TReferences &theirs,
                                           const std::string &campaign, TSession &session) {
  TReferences ours = session.Campaign.References;
  TTexts brought = ReferencesIn(texts, theirs);
  const TTexts apart = TextsApart(brought, theirs, session.Campaign);
  const TNewFields fields = TakeApart(ours, apart, brought, session.Campaign.Folder);
  // Those set apart have brought their rules with them and must not meet the texts here under
  // their old names.
  std::erase_if(brought, [&](const TReference *text) { return std::ranges::find(apart, text) != apart.end(); });
  const bool hasOtherWords = TakeWords(ours, brought, session.Campaign.Folder) || !apart.empty();
  std::vector<TContentRules> taken;
  std::string differences;
  for (const TReference *reference : brought)
    for (const TContenu &content : reference->Contents) {
      const TContenu *own = ours.GetContentWithName(reference->Name, content.Name);
      if (!own || own->Rules == content.Rules) continue;
      // Without rules here there is nothing to choose. A difference is asked about when this
      // campaign has some, even if the other has none.
      if (!own->Rules.empty())
        differences +=
            LocFormat("qsRulesDiffer", reference->Name + ", " + content.Name, SentenceOf(content), SentenceOf(*own)) +
            "\n";
      taken.push_back({reference->Name, content.Name, content.Rules});
    }
  if (taken.empty() && !hasOtherWords) return fields;
  if (!differences.empty()) {
    const TAct act = AskAct(session.Ask, {.text = LocFormat("qsWhoseRules", campaign, differences),
                                          .caption = Loc("qsDialogCaptionAttention"),
                                          .acts = {"qsRulesOfOther", "qsRulesOfThis"}});
    if (!act) return {};
    // One answer counts for the whole list, also for contents that have no rules here. Words that
    // were taken stay.
    if (act == "qsRulesOfThis") taken.clear();
    if (taken.empty() && !hasOtherWords) return fields;
  }
  for (TContentRules &content : taken) {
    ours.GetContentWithName(content.Reference, content.Content)->Rules = std::move(content.Rules);
    session.Campaign.TakenTexts.push_back(*ours.GetReferenceWithName(content.Reference));
  }
  // The texts are in place before the signal, so that whoever hears it reads the new ones.
  session.Campaign.References = std::move(ours);
  session.Campaign.SetDirty(true);
  emit session.Campaign.ContentChanged(0);
  return fields;
}

std::shared_ptr<const QMimeData> DataToPaste(const QMimeData &data, TSession &session) {
  // Shares the pointer without owning it: nothing is deleted with it, and the caller's data must
  // outlive what is returned.
  const std::shared_ptr<const QMimeData> same(std::shared_ptr<void>(), &data);
  const TCopiedText &copied = session.Copied;
  if (copied.CampaignFolder.empty() || copied.CampaignFolder == session.Campaign.Folder) return same;
  const std::string text = data.text().toStdString();
  const auto fields = TakeTextsForSome({text}, copied.References, LastFolder(copied.CampaignFolder), session);
  if (!fields) return nullptr;
  if (!ReferencesIn({text}, copied.References).empty()) NotePasted(text, true, session);
  if (fields->empty()) return same;
  // All formats are copied first, since the renamed text and HTML have to replace theirs
  // afterwards. Formats besides these two keep the old names.
  const auto renamed = std::make_shared<QMimeData>();
  for (const QString &format : data.formats()) renamed->setData(format, data.data(format));
  renamed->setText(QString::fromStdString(WithNewFields(text, *fields)));
  if (data.hasHtml()) renamed->setHtml(QString::fromStdString(WithNewFields(data.html().toStdString(), *fields)));
  return renamed;
}

void NotePasted(const std::string &html, bool isOwn, TSession &session) {
  const std::string owners = isOwn ? session.Copied.Owners : "?";
  if (!AreOthers(owners, session.Campaign)) return;
  const bool tells = TellsStrangers(html), bringsTexts = isOwn && PosFromNoCase("{ref_", html) != html.npos;
  if (!tells && !bringsTexts) return;
  session.Campaign.ChangePreferences([&](TCampaignPreferences &settings) {
    settings.IsMessageGiven |= tells || owners == "?"; // nobody has looked at the words of his texts
    // An unknown owner doesn't replace one that was noted before.
    if (bringsTexts && owners != "?") settings.MessageOf = owners;
  });
}
