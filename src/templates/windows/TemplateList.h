// Templates to choose from: a picture of each with its name below.
#pragma once
#include <QListWidget>
#include <functional>
#include <map>
#include <string>

class TTemplateList : public QListWidget {
  Q_OBJECT
public:
  explicit TTemplateList(QWidget *parent = nullptr);

  /// Asked when an entry is painted first; empty: it has none yet.
  std::function<QImage(int row)> OnPicture;
  /// An entry has another picture now.
  void Forget(int row);
  void ForgetAll();
  /// What stands where there is no entry.
  void SetEmptyText(const std::string &text);

protected:
  void paintEvent(QPaintEvent *event) override;
  void changeEvent(QEvent *event) override;

private:
  friend class TTemplateDelegate;
  const QPixmap &PictureOf(int row);
  std::map<int, QPixmap> pictures_;
  QString emptyText_;
};
