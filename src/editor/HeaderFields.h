// The header page as data: what its fields show and what becomes of a change. Fields, boxes and lists are named by the ids
// of the page ("EditFromMail", "CheckUseCC", "ComboMailer"). The campaign holds the values, the page only shows them.
//
// Entries of lists whose value begins with "-" are the page's own: "-1" asks for a new one, "-2" is this program's mailer.
#pragma once
#include <string>
#include <utility>
#include <vector>

class TSession;

class THeaderFields {
public:
  explicit THeaderFields(TSession &session) : session_(session) {}

  // Text fields
  static const std::vector<std::string> &Texts();
  std::string Text(const std::string &id) const;
  bool IsEnabled(const std::string &id) const; // also for lists and boxes
  void EditChanged(const std::string &id, const std::string &value);

  // Boxes
  static const std::vector<std::string> &Boxes();
  bool IsChecked(const std::string &id) const;
  void Check(const std::string &id, bool checked);

  // Lists: values with their texts, without the page's own entries
  using TEntries = std::vector<std::pair<std::string, std::string>>;
  TEntries Mailers() const;
  TEntries Charsets() const;
  std::string Mailer() const;   // "-2" when its line is gone
  std::string Priority() const; // "3" when the page has no such entry
  void SelectMailer(const std::string &line);
  void SelectPriority(const std::string &value);
  /// A new line of the person's own, for all campaigns; one that is there already is chosen.
  void AddMailer(const std::string &line);
  /// False for one that can't be deleted.
  bool DeleteMailer(const std::string &line);

  /// Changes the message's charset. When it lacks letters of the campaign the person is asked; true when another charset
  /// than before holds now.
  bool SelectCharset(const std::string &name);
  /// An unknown name is refused: nobody could read the mail.
  bool AddCharset(const std::string &name);
  bool DeleteCharset(const std::string &name);

  /// Empty fields, none of the optional ones, and the person's usual charset.
  void Clear();

private:
  TSession &session_;
};
