// Fetches the pictures and other objects of the web that the message shows and the campaign has no copy of yet. Several at
// once, in the background; what can't be had is asked for again only when it comes into the message again.
#pragma once
#include "online/PageObjects.h"
#include <QObject>
#include <deque>
#include <memory>
#include <set>

class TSession;

class TMissingObjects : public QObject {
  Q_OBJECT
public:
  TMissingObjects(TSession &session, const TInternetContext &internet);
  ~TMissingObjects() override;
  /// All outside objects, since those that the campaign has may be others by now. What can't be had stays as it is.
  void FetchAnew();

signals:
  /// Some have arrived.
  void Fetched();
  /// Others have taken the place of those that were there.
  void Renewed();

private:
  void Begin();
  void Look();
  void Next();
  void Keep(const std::string &folder, const TGetUrl &object);
  TSession &session_;
  std::vector<std::unique_ptr<TPageObjects>> fetchers_;
  std::deque<std::string> waiting_;
  std::set<std::string> asked_;
  int64_t room_ = 0; // bytes that this campaign may still fetch
};
