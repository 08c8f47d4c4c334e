// A field for a background picture: a file of this machine, which can be looked for, or an address.
#pragma once
#include <QWidget>
#include <string>

class QLineEdit;

class TBackgroundEdit : public QWidget {
  Q_OBJECT
public:
  explicit TBackgroundEdit(QWidget *parent = nullptr);

  /// The address as it stands in the message; that of a file is shown as its path.
  void SetAddress(const std::string &address);
  std::string Address() const;
  /// Where the search for a file begins.
  std::string Folder;

signals:
  void Changed();
  /// A file was chosen there.
  void FolderChosen(const std::string &folder);

private:
  QLineEdit *text_;
};
