#include "ui/TradForm.h"
#include "shared/Ask.h"
#include "ui/NoDialogs.h"
#include <QApplication>
#include <QDialogButtonBox>
#include <QKeyEvent>
#include <QMainWindow>
#include <QPushButton>
#include <QScreen>
#include <algorithm>
#include <vector>

namespace {

std::vector<TTradForm *> tradForms;

/// What the toolkit gets wrong about a button box that was filled before it came into its window.
void MendKeyboard(const QWidget &form) {
  for (QDialogButtonBox *box : form.findChildren<QDialogButtonBox *>())
    box->setFocusProxy(nullptr); // the Tab key would only come to the button at the left
  for (QPushButton *button : form.findChildren<QPushButton *>()) {
    if (!button->isDefault()) continue;
    button->setDefault(false); // else Enter stays with "Cancel" once the Tab key was there
    button->setDefault(true);
  }
}

QWidget *MainWindow() {
  for (QWidget *window : QApplication::topLevelWidgets())
    if (window->isVisible() && qobject_cast<QMainWindow *>(window)) return window;
  return nullptr;
}

bool IsOver(const QWidget *window, const QWidget *lower) {
  while (window && window != lower) window = window->parentWidget();
  return window;
}

} // namespace

QWidget *TTradForm::WindowInUse() {
  QWidget *const modal = QApplication::activeModalWidget();
  QWidget *window = QApplication::activeWindow();
  // A window that lies open over a modal one is in use itself: a dialog of the lower one would push it behind.
  if (modal && !IsOver(window, modal)) window = modal;
  // None while the focus passes from one window to the next, or stays with another program.
  if (!window) window = MainWindow();
  // One that goes by itself would take the dialog with it.
  while (window && window->property(GoesByItself).toBool()) window = window->parentWidget();
  return window;
}

TTradForm::TTradForm(const std::string &form, QWidget *parent)
    : QDialog(parent ? parent : WindowInUse()), texts_(new TFormTexts(this, form)) {
  setObjectName(QString::fromStdString(form));
  texts_->OnLanguageChange = [this] { LanguageChanged(); };
  tradForms.push_back(this);
}

TTradForm::~TTradForm() { std::erase(tradForms, this); }

TTradForm *TTradForm::Latest() { return tradForms.empty() ? nullptr : tradForms.back(); }

void TTradForm::TradControls() { texts_->Fill(); }

int TTradForm::ShowModal() {
  TNoDialogs::Check();
  closed_ = false;
  FitOnScreen();
  MendKeyboard(*this);
  const int result = exec();
  return result == 0 ? Modal::Cancel : result;
}

/// Dense or small screens have less room than a dialog would like.
void TTradForm::FitOnScreen() {
  constexpr int titleBar = 40;
  const auto room = screen()->availableGeometry().size() - QSize(0, titleBar);
  setMinimumSize(minimumSize().boundedTo(room));
  if (testAttribute(Qt::WA_Resized)) resize(size().boundedTo(room));
}

void TTradForm::reject() { done(Modal::Cancel); }

void TTradForm::done(int result) {
  if (result != Modal::Cancel) closed_ = false;
  QDialog::done(result);
}

/// Enter presses the button that has the focus, not the window's default one: "Don't send" must never send.
void TTradForm::keyPressEvent(QKeyEvent *event) {
  if (event->matches(QKeySequence::Cancel)) closed_ = true;
  const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
  const auto focused = qobject_cast<QPushButton *>(focusWidget());
  const QList<QPushButton *> buttons = findChildren<QPushButton *>();
  if (isEnter && focused && std::any_of(buttons.begin(), buttons.end(), [](auto *b) { return b->isDefault(); }))
    return focused->click();
  QDialog::keyPressEvent(event);
}

void TTradForm::closeEvent(QCloseEvent *event) {
  closed_ = true;
  QDialog::closeEvent(event);
}
