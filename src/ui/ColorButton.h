// A button that shows a colour and offers others: none, a palette, and the colours of the desktop's dialog.
#pragma once
#include <QColor>
#include <QPushButton>
#include <string>

class QAction;

class TColorButton : public QPushButton {
  Q_OBJECT
public:
  explicit TColorButton(QWidget *parent = nullptr);

  /// As HTML writes it: "#c0c0c0", "red", "rgb(1, 2, 3)"; empty for none.
  void SetColor(const std::string &color);
  const std::string &Color() const { return color_; }
  /// Where there must be a colour.
  void HideNone();

signals:
  void ColorChanged();

protected:
  void changeEvent(QEvent *event) override;

private:
  void Choose(const std::string &color);
  void Show();
  std::string color_;
  QAction *none_;
};

/// Invalid for a text that names none.
QColor ColorOfHtml(const std::string &text);
