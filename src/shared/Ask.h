// How code without windows talks to the person at the screen: it is handed a TAsk and asks. The program
// answers with its message boxes, a test with a script. Every call waits for its answer, so it may be made
// from a worker too, but never from inside a call of a web page.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

/// Sets of buttons are added up.
struct Buttons {
  enum : int { Yes = 1, No = 2, Ok = 4, Cancel = 8, Abort = 16, YesNo = 3, YesNoCancel = 11, OkCancel = 12 };
};

/// How a dialog was closed.
struct Modal {
  enum : int { None = 0, Ok = 1, Cancel = 2, Abort = 3, Yes = 6, No = 7 };
};

/// The picture beside a message.
struct Picture {
  enum : int { None = 0, Information = 1, Stopped = 2, Error = 4, Question = 7, Program = 9 };
};

/// A box. What has more than one answer is asked by its acts (shared/Acts.h), which make this of it.
struct TQuestion {
  std::string text = {};    // "|" is a line break
  std::string caption = {}; // the product's title when empty
  int buttons = Buttons::Ok;
  int picture = Picture::None;
  std::string buttonCaptions = {}; // "YesBut=qsComplete\r\nNoBut=qsReplace": language keys by button
  int defaultButton = Modal::None; // what Enter answers; none: the first button that confirms
  bool destroys = false;           // confirming loses something: it looks so, and Enter doesn't confirm
  bool html = false;               // `text` is HTML; what comes from outside is escaped in it
  std::string noMoreText = {};     // text of a box "don't ask again"; none without
  bool noMore = false;             // its first state
  /// Asked every second: once it is, the box closes unanswered.
  std::function<bool()> isSettled = {};
};

struct TAnswer {
  int button = Modal::Cancel;
  bool closed = false; // Escape or the window's cross, which also answer Cancel: nothing may change then
  bool noMore = false;
};

struct TTextQuestion {
  std::string text = {};
  std::string value = {}; // what the field begins with
  std::string caption = {};
  int picture = Picture::None;
  bool masked = false;
  bool mustAnswer = false; // no way out but a text
  std::string buttonCaptions = {};
  std::string noMoreText = {};
  bool noMore = false;
};

struct TTextAnswer {
  bool confirmed = false;
  std::string value = {}; // as it was left, also when not confirmed
  bool noMore = false;
};

/// A login for a server or proxy, as it was used last and then as it was typed.
struct TCredentials {
  std::string userName = {}, password = {};
  std::string server = {}; // whom it is for, when that is known
  bool forProxy = false;
};

struct TChoiceQuestion {
  std::string text = {};
  std::vector<std::string> choices = {};
  std::string caption = {};
  int picture = Picture::None;
  int chosen = 0;
};

/// Many things, each of which is meant or not: all of them are shown, with a box each.
struct TTicksQuestion {
  struct TRow {
    std::string name = {}, remark = {}; // the remark stands below the name
    std::string text = {};
    bool ticked = false;
  };
  std::string text = {};
  std::string caption = {};
  std::string names = {}, texts = {}; // what stands above the columns
  std::string act = {}, none = {};    // captions of the one button: with "%d" ticked names, and when none is
  std::vector<TRow> rows = {};
  bool enterLeaves = false; // the ticks are no answer before the person has changed one
};

struct TFileQuestion {
  std::string kinds = "all"; // "csv,txt,all": the offered kinds of files, by the names of their language keys
  std::string start = {};    // the folder, or the file, to begin with
  bool save = false;
  std::string caption = {};
};

/// What long work tells while it runs. Cheap enough to be called for every row.
class TProgress {
public:
  virtual ~TProgress() = default;
  /// False when the person wants it to stop. A total of 0: no end is known.
  virtual bool Step(int64_t done, int64_t total) = 0;
  virtual void Say(std::string_view text) = 0;
  /// For work that waits, and makes no steps meanwhile.
  virtual std::stop_token Stop() const { return {}; }
};

class TAsk {
public:
  virtual ~TAsk() = default;
  virtual TAnswer Ask(const TQuestion &question) = 0;
  virtual TTextAnswer AskText(const TTextQuestion &question) = 0;
  /// The index of the choice; none when it was not confirmed.
  virtual std::optional<int> AskChoice(const TChoiceQuestion &question) = 0;
  /// Whether each row is ticked; none when it was not confirmed, or when there is nobody to ask.
  virtual std::optional<std::vector<bool>> AskTicks(const TTicksQuestion &) { return std::nullopt; }
  /// The full path of a file; none when it was not confirmed.
  virtual std::optional<std::string> AskFile(const TFileQuestion &question) = 0;
  /// False when it was not confirmed.
  virtual bool AskCredentials(TCredentials &credentials) = 0;
  /// Runs `work` on a thread of its own behind a progress window, and returns when it has ended; what it
  /// throws is thrown here. Windows go on painting, so `work` touches nothing that they show.
  virtual void RunWithProgress(const std::string &caption, bool canStop,
                               const std::function<void(TProgress &)> &work) = 0;

  void Tell(const std::string &text, int picture = Picture::Information) { Ask({.text = text, .picture = picture}); }
};
