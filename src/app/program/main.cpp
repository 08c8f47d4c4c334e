#include "app/Application.h"
#include "app/EndOfSession.h"
#include "app/MainForm.h"
#include "app/SingleInstance.h"
#include "base/Paths.h"
#include "sending/SendSession.h"
#include "shared/FreeMemory.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "ui/BoxAsk.h"
#include "ui/HintZones.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "workspace/Campaigns.h"
#include "workspace/UnsavedWork.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CampaignWindows.h"
#include <QEventLoop>
#include <QFileInfo>
#include <QLocale>
#include <QMessageBox>
#include <QTimer>

namespace {

/// The language of the desktop, when the program speaks it.
std::string DesktopLanguage() {
  const auto desktop = QLocale::system().name().left(2).toUpper().toStdString();
  return desktop == "FR" || desktop == "DE" || desktop == "ES" ? desktop : "US";
}

/// A reader in London takes "4/03/1980" for 4 March.
bool IsDesktopBritish() {
  const auto country = QLocale::system().territory();
  return country != QLocale::AnyTerritory && country != QLocale::UnitedStates;
}

/// Who starts the program for the first time gets it in the language of the desktop.
bool InitLanguage(TSettings &settings, const std::string &language) {
  if (!InitTrad(settings, language)) return false;
  if (settings.Has("", "lng")) return true; // also one that only a newer version speaks
  settings.Write("", "InstallLng", language);
  settings.Write("", "lng", language);
  return true;
}

void TellAndStop(const QString &text) { QMessageBox::critical(nullptr, QCoreApplication::applicationName(), text); }

/// A list or campaign may be named from the folder in which the program was started.
std::vector<std::string> Parameters() {
  std::vector<std::string> parameters;
  for (const auto &parameter : QCoreApplication::arguments().mid(1))
    parameters.push_back(
        (QFileInfo::exists(parameter) ? QFileInfo(parameter).absoluteFilePath() : parameter).toStdString());
  return parameters;
}

/// The send was stopped, and now stores who was reached; until then no window may close.
void WaitForEnd(TSendSession &sending) {
  if (sending.Stage() == SendStage::Idle) return;
  constexpr int MostWaited = 10'000; // milliseconds
  QEventLoop loop;
  QObject::connect(&sending, &TSendSession::Ended, &loop, &QEventLoop::quit, Qt::QueuedConnection);
  QTimer::singleShot(MostWaited, &loop, &QEventLoop::quit);
  loop.exec(QEventLoop::ExcludeUserInputEvents);
}

int Run(TApplication &application) {
  StartLook();
  QApplication::setWindowIcon(Icon("paper-plane-tilt", Tone::Accent));
  const std::string language = DesktopLanguage();
  SetLanguage(language);
  LoadLanguage(); // settings that can't be read are told of in it
  TSettings settings(SettingsFile());
  SetBritish(IsDesktopBritish());
  if (!InitLanguage(settings, language)) {
    TellAndStop(
        "Fatal Error, program stopped: The product localization database has errors. Please contact technical "
        "support.\n\n"
        "Erreur fatale, programme arrêté : la base de localisation du produit contient des erreurs. Veuillez contacter "
        "le support technique.");
    return 1;
  }
  TSingleInstance instance(TSingleInstance::RuntimeFolder(),
                           FileNameOf(QCoreApplication::applicationFilePath().toStdString()));
  if (const auto start = instance.BeginOrHandOver(Parameters()); start != TSingleInstance::Start::First)
    return start == TSingleInstance::Start::HandedOver ? 0 : 1;

  THintZones::Instance().Remember(settings);
  TBoxAsk ask;
  TCampaignWindows dialogs;
  TWorkspace workspace(settings, ask, dialogs);
  dialogs.Serve(workspace);
  application.Serve(workspace);

  TMainForm window(workspace);
  dialogs.ShowPage = [&](const std::string &page, const std::string &tab) { window.ShowPage(page, tab); };
  QObject::connect(&instance, &TSingleInstance::HandedOver, &window, &TMainForm::HandOver);
  TEndOfSession end;
  end.AskPerson = [&] {
    workspace.Campaigns.Unsaved().KeepAtEnd();
    if (const QWidget *form = QApplication::activeModalWidget(); form && form->property("KeepsWords").toBool()) {
      workspace.Ask.Tell(LocFormat("qsEndWhileWriting", form->windowTitle().toStdString()), Picture::Stopped);
      return false;
    }
    return window.MayEnd();
  };
  end.Close = [&] {
    WaitForEnd(workspace.Sending);
    return window.close();
  };
  QObject::connect(&end, &TEndOfSession::Ending, &workspace.Sending, &TSendSession::EndAtOnce);
  QObject::connect(&end, &TEndOfSession::Ending, &window, &TMainForm::KeepUnsaved);
  SetOnUnopened([](const std::string &address) {
    const auto tell = [address] { ErrorMessage(LocFormat("qsNoBrowser", address)); };
    if (const auto program = QCoreApplication::instance()) QMetaObject::invokeMethod(program, tell);
  });
  window.Start(Parameters());
  const int result = application.exec();
  WriteMissingKeys(workspace.Folders.ApplicationData());
  return result;
}

/// Where there is an X server, also one that a Wayland desktop brings: there the end of the session asks about unsaved
/// work, and windows stand where they belong. Whoever wants the other names it.
void ChooseDisplay() {
  if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM") && qEnvironmentVariableIsSet("DISPLAY"))
    qputenv("QT_QPA_PLATFORM", "xcb;wayland");
}

} // namespace

int main(int argc, char **argv) {
  LimitFreeMemory();
  ChooseDisplay();
  TApplication application(argc, argv);
  try {
    return Run(application);
  } catch (const std::exception &error) { // such as a home that nothing can be written to
    // Windows that were being made are half there, and mustn't go on behind the box.
    QCoreApplication::removePostedEvents(nullptr);
    TellAndStop(QString::fromStdString(LocFormat("qsStartError", error.what())));
    return 1;
  }
}
