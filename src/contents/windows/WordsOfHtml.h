// The words of a piece of HTML, as people change them in a plain text field: pictures, links and looks stay where they are.
#pragma once
#include <QString>
#include <optional>
#include <string>
#include <vector>

class TWordsOfHtml {
public:
  explicit TWordsOfHtml(const std::string &html);
  QString Text() const;
  bool HasPicture() const { return hasPicture_; }
  /// These words in the same place and looks, and nothing else of it. Each line has the cell or point that showed it.
  std::string Instead(const QString &words) const;
  /// As the document of the field tells it: so many letters from there on have gone, and these stand there now.
  void Change(qsizetype at, qsizetype removed, const QString &added);
  std::string Html() const;

private:
  struct TPart {
    std::string Source;
    QString Words = {}; // of a tag, the line break that it makes
    bool IsText = false, IsChanged = false;
    std::string Opens = {}, Closes = {}; // the element
  };
  struct TPlace {
    size_t Part;
    qsizetype At;
  };
  size_t Insert(qsizetype at);
  size_t MainWords(size_t from, size_t to) const;
  std::vector<size_t> Places(bool ofLines) const;
  bool IsWholeLine(size_t index) const;
  void JoinRows(size_t place);
  std::vector<TPart> parts_;
  std::optional<TPlace> latest_; // where words were changed last, and in which part
  bool hasPicture_ = false;
};
