// Chooses the column that tells each recipient's language, the language of those for whom it doesn't, and the words
// by which a language is known.
#pragma once
#include "message/LanguageRules.h"
#include "ui/TradForm.h"
#include <array>

class QComboBox;
class QListWidget;
class QPlainTextEdit;
class TWorkspace;

class TSelectAutoColLng : public TTradForm {
  Q_OBJECT
public:
  /// `rulesFile` is the person's own, `defaultFile` the delivered one.
  TSelectAutoColLng(const std::vector<std::string> &captions, const TAutoLanguage &language,
                    const std::string &rulesFile, const std::string &defaultFile);
  /// What was chosen.
  TAutoLanguage Language() const;

protected:
  /// Refuses a word that stands for two languages; else the words are stored.
  void done(int result) override;

private:
  void KeepWords();
  void ShowWords();
  bool SaveRules();

  TAutoLanguage language_;
  const std::string rulesFile_, defaultFile_;
  TLanguageRules::TWords words_;
  int shown_ = 0;
  QListWidget *columns_, *languages_;
  QPlainTextEdit *text_;
  QComboBox *notFound_;
};

/// Asks for the language column of the open campaign. Modal::Ok when it was chosen, 0 when the list has no such column.
int SelectColLng(TWorkspace &workspace, TAutoLanguage &language);
