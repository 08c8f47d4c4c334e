/*
 * Edits the stored connections, one at a time, and tries the shown one against its server. shown_
 * names the connection whose values are in the fields; Keep writes the fields back under that
 * name, so it has to run before another connection is shown. Changes stay in connections_ until
 * SaveAll writes them out. Each change of a field passes through EnableControls, which adapts the
 * other fields to the kind of server and emits Changed for the surrounding form.
 */
#include "exchange/sql/windows/SqlConnectionPage.h"
#include "base/Errors.h"
#include "exchange/sql/SqlTables.h"
#include "exchange/sql/SqlTalk.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "shared/Strings.h"
#include "ui/BoxAsk.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/PostOnce.h"
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QCompleter>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QToolButton>

namespace {

std::string TextOf(const QComboBox &list) { return Trim(list.currentText().toStdString()); }

void AddOnce(QComboBox &list, const std::string &text) {
  const QString item = QString::fromStdString(text);
  // findText compares whole texts with regard to case, so "Shop" and "shop" both get an entry.
  if (!item.isEmpty() && list.findText(item) < 0) list.addItem(item);
}

/// Drivers of other names say which server they are for.
void AddDriver(QComboBox &list, const std::string &driver) {
  // A driver X that counts as MySQL without saying so in its name is shown as "MySQL (X)". The
  // bare name goes into the item's data, which is what Settings reads and ShowConnection searches.
  const bool isMySql = IsMySQLDriver(driver) && PosFromNoCase("MySQL", driver) == std::string::npos;
  const bool isSqlServer = IsSQLDriver(driver) && PosFromNoCase("SQL Server", driver) == std::string::npos;
  const std::string shown = isMySql ? "MySQL (" + driver + ")" : isSqlServer ? "SQL Server (" + driver + ")" : driver;
  list.addItem(QString::fromStdString(shown), QString::fromStdString(driver));
}

} // namespace

// Runs in the constructor's initialiser list, before all fields exist. It must not change the text
// after connecting, because EnableControls reads every field.
QComboBox *TSqlConnectionPage::List(const char *name) {
  const auto list = new QComboBox;
  list->setObjectName(name);
  list->setEditable(true);
  list->completer()->setCompletionMode(QCompleter::PopupCompletion); // offers what was typed before, and types nothing
  connect(list, &QComboBox::currentTextChanged, this, &TSqlConnectionPage::EnableControls);
  return list;
}

TSqlConnectionPage::TSqlConnectionPage(TSqlConnections &connections)
    : connections_(connections), names_(new QComboBox), driver_(new QComboBox), server_(List("cbServers")),
      database_(List("cbDatabase")), login_(new QComboBox), user_(List("cbUser")), password_(new QLineEdit),
      add_(new QToolButton), delete_(new QToolButton) {
  names_->setObjectName("cbConnectionName");
  driver_->setObjectName("cbCxDriver");
  login_->setObjectName("CbAuthenticateKind");
  password_->setObjectName("edPassword");
  password_->setEchoMode(QLineEdit::Password);
  add_->setObjectName("BtnConnectionAdd");
  add_->setIcon(Icon("plus"));
  add_->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  delete_->setObjectName("BtnConnectionDelete");
  delete_->setIcon(Icon("trash"));
  delete_->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  for (const std::string &driver : GetDriverODBCList())
    if (IsSQLDriver(driver) || IsMySQLDriver(driver) || IsOracleDriver(driver)) AddDriver(*driver_, driver);
  // The order matters: Settings takes index 1 for the Windows login, and ShowConnection turns the
  // flag into the index.
  for (const char *key : {"qsSQLServerLogin", "qsSQLWindowsLogin"}) login_->addItem(QString::fromStdString(Loc(key)));
  for (const TSqlSettings &settings : connections.Items()) {
    AddOnce(*server_, settings.Server);
    AddOnce(*database_, settings.Database);
    AddOnce(*user_, settings.User);
  }
  const auto name = new QHBoxLayout;
  name->addWidget(names_, 1);
  name->addWidget(add_);
  name->addWidget(delete_);
  const auto form = new QFormLayout(this);
  form->setContentsMargins(0, 0, 0, 0);
  form->setVerticalSpacing(Space::Row);
  const auto row = [&](const char *label, auto *field, QWidget *buddy) {
    const auto text = new QLabel;
    text->setObjectName(label);
    text->setBuddy(buddy);
    form->addRow(text, field);
  };
  row("lblConnection", name, names_);
  for (const auto &[label, field] :
       std::initializer_list<std::pair<const char *, QWidget *>>{{"lblDriver", driver_},
                                                                 {"lblServers", server_},
                                                                 {"lblDatabase", database_},
                                                                 {"lblAuthenticate", login_},
                                                                 {"lblUser", user_},
                                                                 {"lblPassword", password_}})
    row(label, field, field);
  // When this fires, the box already shows the new name, but the fields and shown_ still belong to
  // the former connection. Keep therefore saves them under the right name before ShowConnection
  // overwrites them.
  connect(names_, &QComboBox::activated, this, [this] {
    Keep();
    ShowConnection();
  });
  connect(driver_, &QComboBox::currentIndexChanged, this, &TSqlConnectionPage::EnableControls);
  connect(login_, &QComboBox::currentIndexChanged, this, &TSqlConnectionPage::EnableControls);
  connect(add_, &QToolButton::clicked, this, [this] { PostOnce(this, "name", [this] { Add(); }); });
  connect(delete_, &QToolButton::clicked, this, [this] { PostOnce(this, "name", [this] { Delete(); }); });
  // Needs the filled driver list, whose current entry it takes, and must precede ShowNames, which
  // then finds a connection to show.
  if (connections.Items().empty()) BeginFirst();
  ShowNames(connections.LastUsed);
  setFocusProxy(server_->currentText().isEmpty() ? static_cast<QWidget *>(server_) : names_);
}

/// Somebody new to it can fill in the fields at once.
void TSqlConnectionPage::BeginFirst() {
  connections_.Put({.Name = Loc("qsNewConnection"), .Driver = driver_->currentData().toString().toStdString()});
}

// The name comes from shown_, not from names_, which may already be a step ahead. Server, database
// and user are trimmed, the password is not, as spaces may belong to it.
TSqlSettings TSqlConnectionPage::Settings() const {
  return {.Name = shown_,
          .Driver = driver_->currentData().toString().toStdString(),
          .Server = TextOf(*server_),
          .Database = TextOf(*database_),
          .User = TextOf(*user_),
          .Password = password_->text().toStdString(),
          .WindowsLogin = login_->currentIndex() == 1,
          .MayBeUnencrypted = connections_.MayBeUnencrypted(TextOf(*server_))};
}

void TSqlConnectionPage::Keep() {
  // Without a shown connection the fields are empty, and storing them would create an entry with
  // no name.
  if (!shown_.empty()) connections_.Put(Settings());
}

void TSqlConnectionPage::SaveAll() {
  Keep();
  connections_.LastUsed = shown_;
  // Catches the entry that BeginFirst made, if it was left as it was, and likewise any other shown
  // connection without server and user.
  if (const TSqlSettings settings = Settings(); settings.Server.empty() && settings.User.empty())
    connections_.Delete(shown_); // nobody has filled it in
  try {
    // A failed write is only reported; the caller goes on with the connection it has.
    connections_.Save();
  } catch (const EFileError &error) {
    ErrorMessage(error.what());
  }
}

void TSqlConnectionPage::ShowNames(const std::string &chosen) {
  names_->clear();
  for (const TSqlSettings &settings : connections_.Items()) names_->addItem(QString::fromStdString(settings.Name));
  // An unknown or empty name selects the first connection, and -1 selects nothing when there are
  // none. Setting the index doesn't fire `activated`, so the old fields aren't kept here.
  names_->setCurrentIndex(std::max(names_->findText(QString::fromStdString(chosen)), names_->count() ? 0 : -1));
  ShowConnection();
}

void TSqlConnectionPage::ShowConnection() {
  const TSqlSettings *found = connections_.Find(names_->currentText().toStdString());
  // If nothing is found, the default settings empty the text fields and shown_, and EnableControls
  // then disables everything but the button for adding.
  const TSqlSettings settings = found ? *found : TSqlSettings();
  shown_ = settings.Name;
  const QString driver = QString::fromStdString(settings.Driver);
  // Without an entry of its own, a driver that is missing here would leave no selection, and the
  // next Keep would store the connection with an empty driver.
  if (found && driver_->findData(driver) < 0) AddDriver(*driver_, settings.Driver); // it isn't installed any more
  if (found) driver_->setCurrentIndex(driver_->findData(driver));
  server_->setEditText(QString::fromStdString(settings.Server));
  database_->setEditText(QString::fromStdString(settings.Database));
  login_->setCurrentIndex(settings.WindowsLogin);
  user_->setEditText(QString::fromStdString(settings.User));
  password_->setText(QString::fromStdString(settings.Password));
  EnableControls();
}

void TSqlConnectionPage::Add() {
  std::string name = Loc("qsNewConnection");
  // Asks until the name is free or the person gives up; a taken name stays in the box to be
  // changed.
  while (ModalEdit(Loc("qsSQLSetConnectionName"), name, Loc("qsDialogCaptionAttention"), Picture::Question) ==
         Modal::Ok) {
    name = Trim(name);
    if (!connections_.IsFreeName(name)) {
      QApplication::beep();
      ErrorMessage(Loc("qsNameAlreadyUsed"));
      continue;
    }
    // ShowNames reloads the fields from connections_, so edits to the former connection would be
    // lost without this. The new one starts as a copy of the same fields, password included, under
    // its own name.
    Keep();
    TSqlSettings settings = Settings();
    settings.Name = name;
    connections_.Put(settings);
    ShowNames(name);
    server_->setFocus();
    return;
  }
}

void TSqlConnectionPage::Delete() {
  if (!ConfirmAct(TBoxAsk(), LocFormat("qsDeleteConnection", shown_), "qsdestroy", true)) return;
  // Keep isn't called here, as it would put the deleted connection back. ShowNames then moves
  // shown_ to the first one left, or empties it.
  connections_.Delete(shown_);
  ShowNames("");
}

void TSqlConnectionPage::EnableControls() {
  const TSqlSettings settings = Settings();
  const bool isThere = !shown_.empty();
  const SqlKind kind = settings.Kind();
  // With the Windows login of SQL Server, user and password are disabled. The flag is ignored for
  // other kinds, whose login_ box is disabled but may still stand at index 1.
  const bool usesPassword = isThere && !(kind == SqlKind::SqlServer && settings.WindowsLogin);
  names_->setEnabled(isThere);
  delete_->setEnabled(isThere);
  driver_->setEnabled(isThere);
  server_->setEnabled(isThere);
  database_->setEnabled(isThere && kind != SqlKind::Oracle);
  login_->setEnabled(isThere && kind == SqlKind::SqlServer);
  user_->setEnabled(usesPassword);
  password_->setEnabled(usesPassword);
  // Filling the lists in the constructor already triggers this method, before the label has been
  // made.
  if (const auto label = findChild<QLabel *>("lblServers"))
    label->setText(QString::fromStdString(
        Loc(kind == SqlKind::Oracle ? "qsServiceNameNetwork" : "SQLConfigForm.lblServers.Caption")));
  server_->lineEdit()->setPlaceholderText(kind == SqlKind::Oracle  ? ""
                                          : kind == SqlKind::MySql ? "shop.example.com:3306"
                                                                   : "shop.example.com:1433");
  emit Changed();
}

std::optional<std::vector<std::string>> TSqlConnectionPage::ConnectAndListTables(TAsk &ask) {
  Keep();
  TSqlSettings settings = Settings();
  const auto tables = std::make_shared<std::vector<std::string>>();
  if (!settings.IsComplete()) {
    ModalMessage(Loc("qsSQLIncomplete"), Loc("qsDialogCaptionAttention"), Picture::Information);
    (settings.Server.empty() ? server_ : database_)->setFocus();
    return std::nullopt;
  }
  try {
    connections_.LogIn(settings, ask, [&] {
      ask.RunWithProgress(Loc("qsSQLConnecting"), true, [&](TProgress &progress) {
        // Captured by value, because the thread may go on after TalkToServer has given up. It then
        // still owns its settings and shares `tables`, and refers to nothing on this stack.
        TalkToServer([=](TSqlTalk &talk) { *tables = ListTables(talk.Connect(settings)); }, &progress);
      });
    });
    // Reached only when the work has ended, since TalkToServer throws otherwise; so no thread is
    // still writing to the list.
    return std::move(*tables);
  } catch (const EAbort &) {
  } catch (const EUnencrypted &) { // they don't want to
  } catch (const ETovarelle &failure) {
    const std::string error = failure.what(); // nothing of the password stands in it
    QApplication::clipboard()->setText(QString::fromStdString(error));
    QApplication::beep();
    ModalMessage(Loc("qsSQLConnectError") + "\r\n\r\n" + error, Loc("qsDialogCaptionAttention"), Picture::Error);
  }
  return std::nullopt;
}
