// A page that was out of sight drops keys for a moment. Until it hears them it gets their text by scripts. Scripts, keys and
// clicks overtake each other: so each waits here until the one before it has arrived, and what is typed into one field
// never lands in the next.
#pragma once
#include <QEvent>
#include <deque>
#include <functional>
#include <memory>

class TIE4WebBrowser;

class TEarlyInput {
public:
  explicit TEarlyInput(TIE4WebBrowser &view) : view_(view) {}

  void Shown();
  void Hidden();
  /// A script that changes fields is on its way: keys of its own would overtake it.
  void Changed() { AskWhetherItHears(); }
  /// True for a key or a click that the page must not get itself, or not yet.
  bool Keeps(QEvent &event);
  /// Somebody reads the page now: all that still waits goes there first.
  void Finish();

private:
  enum class Awaited { Nothing, Script, Arrival };
  void AskWhetherItHears();
  void AskAgain();
  bool Deliver(const QEvent &event);
  void Send(QEvent &event);
  std::function<void()> Await(Awaited what);
  void AskWhetherItArrived(const std::function<void()> &next);
  void Next();

  TIE4WebBrowser &view_;
  std::deque<std::unique_ptr<QEvent>> waiting_;
  Awaited awaited_ = Awaited::Nothing;
  int step_ = 0, asked_ = 0; // answers to former ones come too late
  bool hears_ = false, isSending_ = false;
};
