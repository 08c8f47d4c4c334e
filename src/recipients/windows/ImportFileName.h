// Says in one line where the recipients came from. A double click copies it.
#pragma once
#include "data/AutoUpdateListInfos.h"
#include <QWidget>
#include <span>
#include <string>

/// What people call it. `tag` is what the campaign keeps: a file, or the name of another source.
std::string SourceName(const std::string &tag);

class TImportFileName : public QWidget {
  Q_OBJECT
public:
  explicit TImportFileName(QWidget *parent = nullptr);
  /// Hidden without a source. People are told where to change values that are fetched again: in the databases of `refreshed`.
  void SetLastImportedDestFileName(const std::string &tag, std::span<const TAutoUpdateListInfos> refreshed);
  QString Text() const;
  QSize sizeHint() const override;

protected:
  void paintEvent(QPaintEvent *event) override;
  void mouseDoubleClickEvent(QMouseEvent *event) override;

private:
  std::string tag_, databases_;
};
