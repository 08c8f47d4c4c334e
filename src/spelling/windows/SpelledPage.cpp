/*
 * Joins the checker to a message edited as a web page, where a script finds the texts and draws
 * the marks. Messages from the page restart the pause, ask for a correction or name the word under
 * the menu. After the pause Mark takes pieces of text from the page, has them checked and sends
 * the places back. For the dialog, Read must come first: Select and Replace count their places in
 * the texts it has kept.
 */
#include "spelling/windows/SpelledPage.h"
#include "editor/windows/Editor.h"
#include <QEvent>
#include <QJsonArray>
#include <QJsonDocument>

namespace {

QString JsonText(const QJsonArray &values) {
  return QString::fromUtf8(QJsonDocument(values).toJson(QJsonDocument::Compact));
}

/// The page counts in characters of two bytes.
int PlaceInPage(const std::string &text, size_t byte) {
  // In "né teh" the last word begins at byte 4, but at 3 for the page, since "é" takes two bytes
  // in UTF-8 and one unit in UTF-16. A place past the end becomes the end.
  return int(QString::fromUtf8(text.data(), qsizetype(std::min(byte, text.size()))).size());
}

} // namespace

TSpelledPage::TSpelledPage(TSpelling &spelling, Editor &editor)
    : TSpelledView(spelling, editor, "qsHtmlVersion"), editor_(editor) {
  editor.AddScript(":/spelling/surface/spelling.js");
  editor.OnTold("unspelled", [this](const QJsonValue &) { Touch(); });
  editor.OnTold("typed", [this](const QJsonValue &value) {
    const std::string word = value.toString().toStdString();
    spelling_.Correct(word, [self = QPointer(this), word](const std::string &right) {
      if (self && self->IsShown()) // else another view may edit the message by now
        self->editor_.Run("Correct", {QString::fromStdString(word), QString::fromStdString(right)});
    });
  });
  editor.OnTold("misspelt", [this](const QJsonValue &value) {
    // Cleared first, so a value that isn't an object means that the menu opens on no mistake.
    chosen_.reset();
    if (value.isObject())
      chosen_ = TSpellMistake{.Word = value["word"].toString().toStdString(), .IsRepeated = value["repeated"].toBool()};
  });
  connect(&editor, &Editor::Ready, this, [this] { Touch(); });
}

void TSpelledPage::MarkAgain() {
  // The page keeps its own marks, so it is told first whether checking is on. The pause starts
  // only after its answer, and the next Mark then takes what is to be checked again.
  if (!editor_.Busy())
    editor_.Ask(QString("editor.spelling?.again(%1)").arg(IsOn()), [this](const QVariant &) { Touch(); });
}

void TSpelledPage::Mark() {
  // Nothing is tried again from here: the editor's Ready and the view's being shown start the
  // pause anew.
  if (!IsOn() || !IsShown() || editor_.Busy()) return;
  editor_.Ask("editor.spelling ? editor.spelling.take() : '[]'", [this](const QVariant &answer) {
    if (!answer.isValid() || answer.isNull()) return Touch(); // the person goes on writing
    std::vector<std::string> texts;
    std::vector<int> numbers;
    for (const QJsonValue piece : QJsonDocument::fromJson(answer.toString().toUtf8()).array()) {
      numbers.push_back(piece[0].toInt());
      texts.push_back(piece[1].toString().toStdString());
    }
    if (texts.empty()) return;
    spelling_.Check(texts, [self = QPointer(this), texts, numbers](const TSpelling::TMistakes &found) {
      // Results are matched to pieces by index, so an answer of another length can't be used.
      if (!self || found.size() != texts.size()) return;
      QJsonArray answers;
      for (size_t i = 0; i < found.size(); ++i) {
        QJsonArray places;
        for (const TSpellMistake &mistake : found[i])
          places.push_back(QJsonArray{PlaceInPage(texts[i], mistake.Begin), PlaceInPage(texts[i], mistake.End),
                                      QString::fromStdString(mistake.Word), mistake.IsRepeated});
        // Each answer is the piece's number with its mistakes, such as [7,[[3,6,"teh",false]]].
        answers.push_back(QJsonArray{numbers[i], places});
      }
      self->editor_.Ask("editor.spelling.mark(" + JsonText(answers) + ")", [](const QVariant &) {});
    });
  });
}

// For the dialog

void TSpelledPage::Read(std::function<void(const std::vector<std::string> &)> then) {
  editor_.Ask("editor.spelling ? editor.spelling.read() : '[]'",
              [this, then = std::move(then)](const QVariant &answer) {
                // Kept after the call, because the dialog's later places are bytes in these texts.
                texts_.clear();
                for (const QJsonValue text : QJsonDocument::fromJson(answer.toString().toUtf8()).array())
                  texts_.push_back(text.toString().toStdString());
                then(texts_);
              });
}

int TSpelledPage::Place(size_t text, size_t byte) const { return PlaceInPage(texts_.at(text), byte); }

void TSpelledPage::Select(size_t text, size_t begin, size_t end) {
  editor_.Ask(QString("editor.spelling.select(%1,%2,%3)").arg(text).arg(Place(text, begin)).arg(Place(text, end)),
              [this](const QVariant &answer) {
                const QVariantList box = answer.toList();
                if (box.size() < 4) return;
                // The page answers in its own units. At a zoom of 1.5 a left edge of 100 lies 150
                // pixels into the widget.
                const double zoom = editor_.zoomFactor();
                const QRectF place(box[0].toDouble() * zoom, box[1].toDouble() * zoom, box[2].toDouble() * zoom,
                                   box[3].toDouble() * zoom);
                emit Selected({editor_.mapToGlobal(place.toRect().topLeft()), place.toRect().size()});
              });
}

void TSpelledPage::Replace(size_t text, size_t begin, size_t end, const std::string &by) {
  // The places are worked out before texts_ changes, and each replacement counts in the text left
  // by those before it. In "teh teh", once the first word has become "then", the second begins at
  // 5 and no longer at 4.
  replaced_.push_back(QJsonArray{int(text), Place(text, begin), Place(text, end), QString::fromStdString(by)});
  texts_.at(text).replace(begin, end - begin, by);
  if (!isTogether_) Flush();
}

void TSpelledPage::Together(const std::function<void()> &change) {
  // While this is set, Replace only collects, and the page gets all changes in one command.
  isTogether_ = true;
  change();
  isTogether_ = false;
  Flush();
}

void TSpelledPage::Flush() {
  if (replaced_.isEmpty()) return;
  QJsonArray arguments;
  // Emptied as it is sent, so no place goes out twice. The explicit QJsonValue nests the list,
  // which makes it one argument instead of many.
  arguments.push_back(QJsonValue(std::exchange(replaced_, {})));
  editor_.Run("ReplaceInText", arguments);
}

void TSpelledPage::ReplaceChosen(const std::string &by) {
  editor_.Run("ReplaceMisspelt", {QString::fromStdString(by)});
}
