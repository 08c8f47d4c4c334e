/*
 * Lets a person edit the other servers and their polling and sending addresses. The constructor
 * fills the fields from the workspace's shared Cheats object, and Apply writes them back there
 * before it has them stored and put to use. LinesOf and AddressesOf translate between the map and
 * the editable text, and have to stay each other's reverse.
 */
#include "workspace/windows/CheatsOptionsPage.h"
#include "base/Files.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "ui/FormTexts.h"
#include "ui/Look.h"
#include "ui/TextEdit.h"
#include "workspace/Workspace.h"
#include <QCheckBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>

namespace {

// Leaves out the first character of each key, the "~" that AddressesOf puts back: "~a" with "x" is
// shown as "a=x". A key can't be empty here, since substr(1) would throw.
QString LinesOf(const TNameMap<std::string> &addresses) {
  QStringList lines;
  for (const auto &[key, address] : addresses) lines.push_back(QString::fromStdString(key.substr(1) + "=" + address));
  return lines.join('\n');
}

TNameMap<std::string> AddressesOf(const QString &text) {
  TNameMap<std::string> addresses;
  for (const std::string &line : StringToList(text.toStdString(), '\n')) {
    const size_t sign = line.find('=');
    // A line without "=" or without a name before it is dropped without a word, blank lines among
    // them.
    if (sign == std::string::npos || Trim(line.substr(0, sign)).empty()) continue;
    // Only the first "=" divides, so "a = x?b=1" gives "~a" the address "x?b=1". When a name comes
    // twice, the later line wins.
    addresses["~" + Trim(line.substr(0, sign))] = Trim(line.substr(sign + 1));
  }
  return addresses;
}

} // namespace

TCheatsOptionsPage::TCheatsOptionsPage(TWorkspace &workspace)
    : workspace_(workspace), activated_(new QCheckBox),
      polling_(new QLineEdit(QString::fromStdString(workspace.Cheats.RoutPolling))),
      send_(new QLineEdit(QString::fromStdString(workspace.Cheats.RoutSend))),
      addresses_(new TTextEdit(LinesOf(workspace.Cheats.Addresses))) {
  activated_->setObjectName("Activated");
  activated_->setChecked(workspace.Cheats.Activated);
  const auto fields = new QFormLayout(this);
  fields->setContentsMargins(2, 2, 2, 2);
  fields->setVerticalSpacing(Space::Near);
  fields->addRow(activated_);
  // The first pair names its type, from which the braces after it get theirs.
  for (const auto &[name, field] : {std::pair<const char *, QWidget *>("RoutPollingLabel", polling_),
                                    {"RoutSendLabel", send_},
                                    {"AddressesLabel", addresses_}}) {
    const auto label = new QLabel;
    label->setObjectName(name);
    label->setBuddy(field);
    fields->addRow(label, field);
  }
  (new TFormTexts(this, "CheatsOptionsPage"))->Fill();
}

// The file's presence decides, whatever it contains.
bool TCheatsOptionsPage::IsWanted(const TWorkspace &workspace) {
  return FileExists(workspace.Folders.ApplicationData() + "Cheats.ini");
}

void TCheatsOptionsPage::Apply() {
  TCheats &cheats = workspace_.Cheats;
  cheats.Activated = activated_->isChecked();
  cheats.RoutPolling = polling_->text().trimmed().toStdString();
  cheats.RoutSend = send_->text().trimmed().toStdString();
  // Replaces the whole map, so a line deleted from the text removes its address.
  cheats.Addresses = AddressesOf(addresses_->toPlainText());
  cheats.DeInitCheats(workspace_.Folders.ApplicationData());
  cheats.ApplyCheatsHosts();
}
