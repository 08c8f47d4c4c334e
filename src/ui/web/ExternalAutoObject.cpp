/*
 * Answers one call that a page makes into the program. Run wraps Answer, so that an EAbort or a
 * standard exception becomes an "err" object for the page. Answer looks the name up among the
 * registered methods or properties, forbids dialogs where the page can't wait for one, and packs
 * the result with the changes that the method gathered.
 */
#include "ui/web/ExternalAutoObject.h"
#include "base/Errors.h"
#include "ui/Messages.h"
#include "ui/NoDialogs.h"
#include <QCoreApplication>
#include <QTimer>
#include <algorithm>

namespace {
QJsonObject PageError(const QString &text) { return {{"err", text}}; }

/// A list of names, or the entry of one, whatever its letter case.
template <class TList> QJsonArray NamesOf(const TList &list) {
  QJsonArray names;
  for (const auto &entry : list) names.append(QString::fromStdString(entry.name));
  return names;
}
template <class TList> auto FindNamed(const TList &list, const QString &name) {
  return std::ranges::find_if(list, [&](const auto &entry) {
    return name.compare(QString::fromStdString(entry.name), Qt::CaseInsensitive) == 0;
  });
}
} // namespace

QJsonObject TIEExternalAutoObject::Names() const {
  std::vector<TNamedMethod> asking;
  std::ranges::copy_if(methods_, std::back_inserter(asking), &TNamedMethod::asks);
  return {{"methods", NamesOf(methods_)}, {"asking", NamesOf(asking)}, {"properties", NamesOf(properties_)}};
}

QJsonObject TIEExternalAutoObject::Run(const QJsonObject &call, bool asking) const {
  try {
    return Answer(call, asking);
  } catch (const EAbort &) {
    return PageError("stopped");
  } catch (const std::exception &error) {
    const std::string text = error.what();
    // Posted, because no dialog may open while the page waits. The text is copied, since `error`
    // is gone by then.
    QTimer::singleShot(0, QCoreApplication::instance(), [text] { ErrorMessage(text); });
    return PageError(QString::fromStdString(text));
  }
}

QJsonObject TIEExternalAutoObject::Answer(const QJsonObject &call, bool asking) const {
  const auto kind = call["kind"].toString(), name = call["name"].toString();
  if (kind == "call") {
    const auto method = FindNamed(methods_, name);
    // Without `asking` an asking method counts as missing, so it can't start under a page that is
    // held.
    if (method == methods_.end() || (method->asks && !asking)) return PageError("no method " + name);
    // Null for an asking call, whose method may open dialogs; else held until the return.
    const std::unique_ptr<TNoDialogs> guard(asking ? nullptr : new TNoDialogs);
    TPageCall pageCall(call);
    const auto result = method->run(pageCall);
    return {{"r", result.Json()}, {"ops", pageCall.Changes.Json()}};
  }
  const TNoDialogs guard;
  const auto property = FindNamed(properties_, name);
  if (property == properties_.end()) return PageError("no property " + name);
  if (kind == "get") return {{"r", property->read().Json()}};
  if (!property->write) return PageError(name + " can't be changed");
  // With no arguments at(0) gives an undefined value, which `write` must bear.
  property->write(call["args"].toArray().at(0));
  return {{"r", true}};
}
