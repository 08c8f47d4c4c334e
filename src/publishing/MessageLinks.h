// The links of the open campaign's message, each address once: whether it is followed, whether people unsubscribe by it,
// and where it was found to lead. The marks are those of the content's list of links; this is what the links tab shows.
//
// While the campaign isn't followed no link has a mark. Marks that are set then wait until it is.
#pragma once
#include "online/LinkCheck.h"
#include "recipients/Recipients.h"
#include "session/Session.h"
#include <QObject>
#include <map>
#include <optional>
#include <string>
#include <vector>

struct TMessageLink {
  std::string Address;
  bool Tracked = false, Unsubscribe = false;
  std::string Check = {}; // see TLinkCheck::OnResult; empty before a check
};

/// The result of a check as people read it.
struct TLinkVerdict {
  enum TStar { None, Untested, Good, Bad } Star = None;
  std::string Text = {}, Hint = {};
};
TLinkVerdict VerdictOf(const TMessageLink &link);

class TMessageLinks : public QObject {
  Q_OBJECT
public:
  TMessageLinks(TSession &session, const TInternetContext &internet, TRecipients &recipients);

  const std::vector<TMessageLink> &Items() const { return links_; }
  /// What stands for the address: of the link by which people unsubscribe, that the service shows a page.
  std::string Caption(const TMessageLink &link) const;
  TLinkVerdict Verdict(const TMessageLink &link) const;

  /// Also by the link that templates bring, which gets its mark with the first send.
  bool Unsubscribes(const TMessageLink &link) const;
  bool CanMark(size_t index) const;
  /// What loses its tracked mark no longer unsubscribes either.
  void SetTracked(size_t index, bool on);
  /// Whoever clicks it gets no more mails: the person sees the address and decides by which of the places that lead there.
  /// None: by no one.
  std::optional<size_t> AskUnsubscribePlace(size_t index) const;
  /// There is one such link, and it is tracked. The chosen place gets an address of its own; see message/LinkPlaces.h.
  void SetUnsubscribe(size_t index, bool on, size_t place = 0);
  /// The campaign is followed from now on, with the links marked here.
  void FollowMarks();

  /// Where a click of the chosen recipient would lead; empty when that can't be shown.
  std::string PreviewAddress(size_t index) const;

  /// Messages come from strangers, too: their links open no server of this machine. Others of the own network, of which many
  /// obey whoever asks for a page, are shown when the person has `asked` for one there.
  bool MayShow(const std::string &address, const std::string &asked) const;

  /// Asks all links. False when that runs already, or there are none.
  bool InitCheck();
  void StopCheck();
  bool IsChecking() const { return check_.Running(); }

signals:
  /// Other links, or other marks.
  void Changed();
  void Checked(int index);
  /// A check begins or ends.
  void CheckingChanged();

private:
  void Update();
  std::string GiveOwnAddress(const std::string &address, size_t place);
  void TakeOwnAddress(const std::string &address);
  void SetMarks(std::vector<TMessageLink> links);
  void StoreMarks();
  bool HasServicePage(const TMessageLink &link) const;
  void TakeResult(const std::string &address, const std::string &result);
  void EndCheck();

  TSession &session_;
  TRecipients &recipients_;
  std::vector<TMessageLink> links_;
  bool waiting_ = false; // marks that the content doesn't have yet
  std::map<std::string, std::string> results_;
  std::vector<std::string> checked_;
  std::optional<TFlagged> blocking_; // pages stay while a check runs
  TLinkCheck check_;
};
