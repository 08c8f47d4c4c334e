#include "editor/windows/EditorPage.h"
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QTimer>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>

namespace {

QString ScriptText(const QString &resource) {
  QFile file(resource);
  return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) + "\n" : QString();
}

} // namespace

TEditorPage::TEditorPage(QObject *parent) : TBrowserPage(PageKind::Content, parent) {
  settings()->setAttribute(QWebEngineSettings::PluginsEnabled, false);
  // What recipients see where the message names no font.
  for (const auto &[family, name] : {std::pair(QWebEngineSettings::StandardFont, "Times New Roman"),
                                     {QWebEngineSettings::SerifFont, "Times New Roman"},
                                     {QWebEngineSettings::SansSerifFont, "Arial"},
                                     {QWebEngineSettings::FixedFont, "Courier New"}})
    settings()->setFontFamily(family, name);
}

void TEditorPage::UseScripts(const std::vector<QString> &resources, int document, bool showBorders, bool showDetails) {
  document_ = document;
  scripts().clear();
  const auto add = [this](const QString &text, QWebEngineScript::InjectionPoint when) {
    QWebEngineScript script;
    script.setInjectionPoint(when);
    script.setWorldId(QWebEngineScript::ApplicationWorld);
    script.setRunsOnSubFrames(false);
    script.setSourceCode(text);
    scripts().insert(script);
  };
  add(QString("(globalThis.editor = {}).document = %1;\n").arg(document) + ScriptText(":/surface/styles.js") +
          QString("editor.showBorders(%1); editor.showDetails(%2);").arg(int(showBorders)).arg(int(showDetails)),
      QWebEngineScript::DocumentCreation);
  QString text;
  for (const char *own : {"twins", "history", "sourcemap", "blocks", "tables", "forsome", "links", "handles", "inside"})
    text += ScriptText(QString(":/surface/%1.js").arg(own));
  for (const QString &resource : resources) text += ScriptText(resource);
  add(text + ScriptText(":/surface/surface.js"), QWebEngineScript::DocumentReady); // the last one begins to watch
}

void TEditorPage::javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString &message, int line,
                                           const QString &source) {
  if (!message.startsWith('\x01')) {
    if (level == ErrorMessageLevel && !source.startsWith("content:"))
      qWarning("editor:%d: %s", line, qPrintable(message));
    return;
  }
  const QJsonArray told = QJsonDocument::fromJson(message.mid(1).toUtf8()).array();
  QTimer::singleShot(0, this, [this, told] {
    if (told.at(2).toInt() == document_) emit Told(told.at(0).toString().toStdString(), told.at(1));
  });
}
