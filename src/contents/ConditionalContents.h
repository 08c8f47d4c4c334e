// What people do to conditional contents, the texts that only some of the recipients read. Each is a reference, which
// stands in the message as "{ref_Shop}", with its contents in their order: everybody gets the first one whose rules hold
// for him.
//
//   contents.AddForSome({.Rule = {.Field = "City", .Kind = SeekKind::Equal, .Value = "Portland"}, .Text = "<p>..."});
//
// References and contents belong to the installation: each change is in "References.dat" at once, and one that can't be
// stored isn't made (EFileError, EOtherVersion). Rules belong to the campaign and wait for its next save.
//
// Other campaigns never change unnoticed: who changes a text that one still to be sent uses is asked, once, whether it changes
// there too, with its readers. Else the open campaign gets words of its own, which wait for its next save. Letters that were sent, and those whose
// text is renamed or deleted, keep their words (campaign/KeptTexts.h).
//
// Commands ask what they need to know; they answer false or an empty name when nothing was done.
#pragma once
#include "base/FileStamp.h"
#include "contents/TextUsers.h"
#include "message/ReferenceFiles.h"
#include "message/References.h"
#include "message/RuleSentence.h"
#include "session/Session.h"
#include <QObject>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

/// "People in Portland read this, all others that": one question about people, with the texts for both.
struct TTextForSome {
  TRegle Rule;
  std::string Text, Otherwise; // HTML; without the latter all others read nothing
};

class TConditionalContents : public QObject {
  Q_OBJECT
public:
  explicit TConditionalContents(TSession &session);

  const TReferences &References() const { return session_.Campaign.References; }
  const TContenu *Content(const std::string &reference, const std::string &content) const;
  /// Reads those of the work folder; the rules of the open campaign stay. To be called when that folder is another one.
  void LoadReferences();
  /// What others have written since: when somebody begins to edit a text, now and then, and before each send. True for news.
  bool TakeOthers();
  void AddExamples(const std::string &folder);
  /// With the campaign: where a column has got another name, texts such as "Our shop in {City}" follow it now for everybody.
  void StoreTexts();
  /// As the installation has them, whatever the open campaign calls its columns.
  const TReferences &Stored() const { return stored_; }
  /// Those that people see in the open campaign. The example's belong to the example, until somebody changes one or a
  /// message names it.
  std::vector<const TReference *> Listed() const;
  /// Pictures of contents lie here, since several campaigns may show them.
  std::string PicturesFolder() const { return session_.Folders.Sub; }

  /// The whole of it in one step. The name of the new reference.
  std::string AddForSome(const TTextForSome &text);
  /// That was a mistake.
  void ForgetForSome(const std::string &name);

  std::string AddReference();
  /// Its placeholders follow, in the message and in other contents.
  std::string RenameReference(const std::string &name);
  bool DeleteReferences(const std::vector<std::string> &names);

  std::string AddContent(const std::string &reference);
  std::string RenameContent(const std::string &reference, const std::string &content);
  bool DeleteContent(const std::string &reference, const std::string &content);
  bool DeleteAllContent(const std::string &reference);
  /// `former` is the text as its editing began: when somebody else has changed it since, the person says whose version
  /// holds. False when he doesn't; then nothing is changed.
  bool SaveContentText(const std::string &reference, const std::string &content, const std::string &text,
                       const std::string &former);
  /// The person has closed its window: who changes its words again is asked anew where else. New readers go where the words went.
  void EndEditing(const std::string &reference);
  void MoveContent(const std::string &reference, const std::string &content, bool up);
  void InvertContent(const std::string &reference, const std::string &content);

  void AddRule(const std::string &reference, const std::string &content, const TRegle &rule);
  void SetRule(const std::string &reference, const std::string &content, size_t index, const TRegle &rule);
  void ChangeRuleJointure(const std::string &reference, const std::string &content, size_t index);
  void MoveRule(const std::string &reference, const std::string &content, size_t index, bool up);
  bool DeleteRules(const std::string &reference, const std::string &content, size_t first, size_t last);
  bool DeleteAllRules(const std::string &reference, const std::string &content);
  bool SaveRules(const std::string &reference, const std::string &content);
  /// Adds those of the file.
  bool OpenRules(const std::string &reference, const std::string &content);

  /// The columns that rules may ask for, by their captions.
  std::vector<std::string> GetListOfRecipientField() const;
  /// The one that people are told apart by most often, their city; empty without it.
  std::string LikelyField() const;
  /// What stands in a column, each value once, the most frequent first: the beginning of a long list tells enough.
  std::vector<std::string> KnownValues(const std::string &field) const;

signals:
  void Changed();

private:
  /// What becomes of the other campaigns that use a text.
  enum class Others { Ask, KeepTheirs };
  struct TDecision {
    bool OnlyHere = false, IsForOpen = false; // what the open campaign keeps changes at once, too
    bool IsForReaders = false;                // and for no more words
    std::vector<TTextUser> Following, Keeping;
    TReference Given = {}; // with the readers that those who follow have got
  };
  void GiveWords(const TDecision &decision, const std::vector<std::string> &names, const TReferences &stored) const;
  void GiveReaders(TDecision &decision, const TReference &text, const TReferences &all) const;
  void FollowNewName(const TNewName &renamed);
  void WriteIntoFolders(const std::function<void()> &write);
  TDecision *DecidedFor(const std::string &name);
  std::string OtherReadersIn(const TTextUser &user, const std::string &name) const;
  std::optional<TDecision> Decide(const std::vector<std::string> &names, Others others);
  bool ReadOthers();
  void Take(TReferences read);
  TReferences ForEverybody(TReferences references) const;
  bool IsDisputed(const std::string &name) const;
  void TellChange();
  void TakePictures();
  std::string WithOwnPictures(const std::string &text) const;
  bool IsTaken(const std::string &name) const;
  std::string FreeName(const std::string &wish) const;
  /// `isTaken` tells whether another one bears it. Empty when the person gave up.
  std::string AskName(const char *caption, const char *label, const std::string &name, const char *takenKey,
                      const std::function<bool(const std::string &)> &isTaken);
  bool MayDelete(const char *text, const char *caption) const;
  /// Changes and stores all, or throws and leaves everything as it was. False when the person gave up.
  bool Change(const std::function<void(TReferences &)> &edit, Others others = Others::KeepTheirs);
  void ChangeRules(const std::string &reference, const std::string &content,
                   const std::function<void(TContenu &)> &edit);
  TSession &session_;
  TReferences stored_; // as the file was last seen
  TFileStamp stamp_;   // of that file
  /// These texts have changed for all campaigns: until this one is saved or another one opened, nobody is asked again, and
  /// the campaigns aren't read again.
  std::map<std::string, TDecision> decided_;
};
