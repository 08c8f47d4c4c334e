// Lists that come into the campaign: from a file, a database, the contacts or the clipboard. They take the place of the
// campaign's own list, are added to it, or bring the same people with other values. Whoever was reached stays reached,
// whichever list he comes with.
//
// TRecipients is one of these, with all that people do to single rows.
#pragma once
#include "campaign/AnotherMessage.h"
#include "campaign/Campaign.h"
#include "data/ListHistory.h"
#include "recipients/ColumnRules.h"
#include "recipients/ListRefresh.h"
#include "recipients/Namesakes.h"
#include "recipients/RecipientDialogs.h"
#include "recipients/RecipientRules.h"
#include "recipients/WordsToRead.h"
#include "shared/Ask.h"
#include <QObject>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

class TColumnPairs;
struct TImportedList;

class TIncomingLists : public QObject {
  Q_OBJECT
public:
  TIncomingLists(TCampaign &campaign, TAsk &ask) : History(campaign.Recipients), campaign_(campaign), ask_(ask) {}
  TDataList &List() const { return campaign_.Recipients; }
  /// What people did to the list. Whatever they do goes in as a step; TRecipients takes it back.
  TListHistory History;

  /// Set by the window that has these dialogs; without them nobody is asked.
  TRecipientDialogs *Dialogs = nullptr;

  /// Set by the room of the deliverability lists.
  TAddressLists AddressLists;

  /// What becomes of this list when another comes in. An empty one asks nothing. `count`: of the people who come, when known.
  enum class ImportMode { Replace, Complete, Cancel };
  ImportMode AddorReplaceDests(int count = 0);
  /// The other list takes the place of this one. The number of recipients, -1 when nothing was imported.
  int ReplaceWith(TImportedList imported);
  /// Its people are added to this one, and the person says which columns fill which. The number of new rows, -1 when
  /// nothing was imported.
  int Complete(TImportedList imported);
  /// The same people again, from all tables that `AutoUpdate` of the campaign names. Who is known by address or number
  /// keeps what the program knows of them; who was deleted here stays away, who came otherwise stays. Throws ETovarelle, and
  /// EAbort when `mayGo` is there and says no to those who leave; then the list stays as it was.
  using TMayGo = std::function<bool(const TUnnamedPeople &gone)>;
  void Refresh(const std::vector<TFetchedTable> &tables, const TMayGo &mayGo = {});
  /// Replaces, too. Asks for the file when none is given.
  int SrcSelectText(const std::string &path = "");
  /// The same for a text that was pasted.
  int ImportText(const std::string &text);

  /// Both addresses of these stand in the list, or have: whether they get the message again. Those who don't; nothing when the
  /// person doesn't say.
  std::optional<std::vector<TMovedPerson>> SettleNamesakes(std::vector<TNamesake> people);
  /// These have the message at their former addresses, and don't get it at the present ones.
  void StayReached(const std::vector<TMovedPerson> &people);

signals:
  /// The rows are to say what has become of the messages: whoever has another address now may have it for that.
  void BeforeRefresh();
  /// They have come anew, in the order of their databases.
  void Refreshed();
  /// The database gives them other addresses than before.
  void PeopleMoved(const std::vector<TMovedPerson> &people);
  /// Nobody may write to them, by words that stand beside their addresses.
  void PeopleMayRefuse(const std::vector<TWordsBeside> &people);
  /// These may have, too, or others are called as they are: a "no" of the former ones is asked about.
  void PeopleAlike(const std::vector<TMovedPerson> &people);
  /// Of these, who gets at the new address what he has got at the former one.
  void PeopleAtBoth(const std::vector<TMovedPerson> &people);
  /// These had never moved: the address of somebody else was typed into their rows.
  void PeopleApart(const std::vector<TMovedPerson> &people);
  /// The list is another one now, or its columns have other names.
  void DestFileChanged();

protected:
  /// Rows that were pasted may be of people who were deleted here, or who have the campaign at another address. Those that go
  /// again: all of them when the person doesn't say.
  std::vector<TRow> SettleAdded(const TDataList &before, const std::vector<TRow> &added, bool areFromHere);
  /// The same for addresses that are about to be pasted over others: those that stay out. None when the person doesn't say.
  std::optional<std::set<std::string>> SettlePasted(const std::vector<std::string> &addresses);
  /// Not those of another customer, in a campaign that was copied from his.
  bool ArePeopleOwn() const;
  /// Of people who have come back.
  void TellStillBlocked(std::vector<std::string> people);
  /// `before`: the list without them.
  bool SettleDeleted(TImportedList &imported, const TDataList &before);
  /// Who gets nothing because of it, for people; empty without any. With nobody there it asks nothing.
  std::string Renew(std::vector<TFetchedTable> tables, const TMayGo &mayGo = {}, bool isPersonHere = false);
  /// Behind a wait window when this list or the campaign's is long.
  void RunLong(const char *caption, const TDataList &list, const std::function<void(TProgress *)> &work,
               bool canStop = true);
  /// And tells who mustn't be forgotten because of his words.
  TReadWords AskWhomToWriteTo(const TWordsToRead &words);
  /// What became of rows that came in, or why there are none.
  void TellImport(const std::string &text, int picture);
  /// How many rows are marked that weren't so in `former`, and what stands there instead of an address: it may be about others.
  std::string AboutMarked(const TDataList &former) const;
  TListHistory::TBeside Source(std::vector<std::string> moved = {});
  /// Who stays out of the list is as it was when somebody takes the step back.
  TListHistory::TBeside LeftOut();

  TCampaign &campaign_;
  TAsk &ask_;

private:
  std::optional<int> AskEmailColumn(const TDataList &list) const;
  /// False when the person gave up, and then this list stays.
  bool Replace(TImportedList &imported, std::vector<std::string> &changed, TEquivNames &names);
  int ReadWordsBeside(TImportedList &imported);
  bool AskAboutResults();
  void ForgetReturned();
  std::vector<TMovedPerson> MovedByNumber(const TDataList &now) const;
  void FindMoved(TImportedList &imported, const TStays &stays = {});
  bool SettleReturned(TDataList &renewed, const std::vector<std::string> &people, bool isPersonHere);
  bool AskAboutNamesakes(TImportedList &imported, const TReachedPeople &reached);
  bool AskWhetherAgain(const std::vector<TNamesake> &people, const char *text, std::vector<std::string> acts,
                       TImportedList &imported);
  std::optional<std::vector<bool>> ChooseAgain(const std::vector<TNamesake> &people, const TDataList &list,
                                               bool isLikely);
  void TellMoved(const TImportedList &imported, std::vector<TMovedPerson> moved);
  void Append(const TImportedList &imported, TColumnPairs &pairs);
  static void AppendTo(TDataList &list, TReachedPeople &reached, const TDataList &source, TColumnPairs &pairs,
                       TProgress *progress);
  void RememberSource(const TImportedList &imported, const std::vector<std::vector<std::string>> &filled,
                      std::optional<int> before = {});
  bool AskAboutForeignFlags(const TDataList &list);
  TListHistory::TBeside KeepReached(TImportedList &imported);
  TListHistory::TBeside SourceAnd(const TReachedPeople &reached, int reachedBefore);
  OldResults results_ = OldResults::Keep; // what becomes of them with the next list
};
