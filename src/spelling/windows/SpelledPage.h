// The editing surface with checked words. Its side of the page is surface/spelling.js.
#pragma once
#include "spelling/windows/SpelledView.h"
#include <QJsonArray>

class Editor;

class TSpelledPage : public TSpelledView {
  Q_OBJECT
public:
  /// To be made before the editor shows its first page.
  TSpelledPage(TSpelling &spelling, Editor &editor);

  void Read(std::function<void(const std::vector<std::string> &texts)> then) override;
  void Select(size_t text, size_t begin, size_t end) override;
  void Replace(size_t text, size_t begin, size_t end, const std::string &by) override;
  void ReplaceChosen(const std::string &by) override;
  void Together(const std::function<void()> &change) override;

protected:
  void Mark() override;
  void MarkAgain() override;

private:
  int Place(size_t text, size_t byte) const;
  void Flush();
  Editor &editor_;
  std::vector<std::string> texts_; // of the page, as they were read last
  QJsonArray replaced_;            // places that the page hasn't changed yet
  bool isTogether_ = false;
};
