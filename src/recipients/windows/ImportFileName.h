// Says in one line where the recipients came from. A double click copies it.
#pragma once
#include <QWidget>
#include <string>

/// What people call it. `tag` is what the campaign keeps: a file, or the name of another source.
std::string SourceName(const std::string &tag);

class TImportFileName : public QWidget {
  Q_OBJECT
public:
  explicit TImportFileName(QWidget *parent = nullptr);
  /// Hidden without a source. People are told where to change values that are fetched again.
  void SetLastImportedDestFileName(const std::string &tag, bool isRefreshed = false);
  QString Text() const;
  QSize sizeHint() const override;

protected:
  void paintEvent(QPaintEvent *event) override;
  void mouseDoubleClickEvent(QMouseEvent *event) override;

private:
  std::string tag_;
  bool isRefreshed_ = false;
};
