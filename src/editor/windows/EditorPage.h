// The page inside the editor. Its scripts tell the program what happened through the console, which a message's own HTML
// can't reach, since it runs no scripts.
#pragma once
#include "ui/web/BrowserPage.h"
#include <QJsonValue>

class TEditorPage : public TBrowserPage {
  Q_OBJECT
public:
  explicit TEditorPage(QObject *parent);
  /// Loads the scripts of surface/ and those resources into each page. Only what this document tells is heard.
  void UseScripts(const std::vector<QString> &resources, int document, bool showBorders, bool showDetails);

signals:
  /// From the event loop, so that slots may open dialogs.
  void Told(const std::string &kind, const QJsonValue &value);

protected:
  void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString &message, int line,
                                const QString &source) override;

private:
  int document_ = 0;
};
