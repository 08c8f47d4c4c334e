#include "ui/BoxAsk.h"
#include "ui/ChoiceForm.h"
#include "ui/CredentialsForm.h"
#include "ui/FileDialogs.h"
#include "ui/MsgForm.h"
#include "ui/NetProgress.h"
#include "ui/PromptForm.h"
#include "ui/TicksForm.h"
#include <QCoreApplication>
#include <QThread>

namespace {
template <class TFunction> void OnInterfaceThread(const TFunction &ask) {
  const auto function = [&ask] {
    const TBehindQuestion progress;
    ask();
  };
  const auto application = QCoreApplication::instance();
  if (QThread::currentThread() == application->thread()) function();
  else QMetaObject::invokeMethod(application, function, Qt::BlockingQueuedConnection);
}
} // namespace

TAnswer TBoxAsk::Ask(const TQuestion &question) {
  TAnswer answer;
  OnInterfaceThread([&] { answer = TMsgForm(question).Run(); });
  return answer;
}

TTextAnswer TBoxAsk::AskText(const TTextQuestion &question) {
  TTextAnswer answer;
  OnInterfaceThread([&] { answer = TPromptForm(question).Run(); });
  return answer;
}

std::optional<int> TBoxAsk::AskChoice(const TChoiceQuestion &question) {
  std::optional<int> answer;
  OnInterfaceThread([&] { answer = TChoiceForm(question).Run(); });
  return answer;
}

std::optional<std::vector<bool>> TBoxAsk::AskTicks(const TTicksQuestion &question) {
  std::optional<std::vector<bool>> answer;
  OnInterfaceThread([&] { answer = TTicksForm(question).Run(); });
  return answer;
}

std::optional<std::string> TBoxAsk::AskFile(const TFileQuestion &question) {
  std::optional<std::string> answer;
  OnInterfaceThread([&] {
    answer = question.save ? SaveFileSelect(nullptr, question.kinds, question.start, question.caption)
                           : OpenFileSelect(nullptr, question.kinds, question.start, question.caption);
  });
  return answer;
}

bool TBoxAsk::AskCredentials(TCredentials &credentials) {
  bool confirmed = false;
  const std::string &server = credentials.server;
  std::string text =
      server.empty() ? "" : LocFormat(credentials.forProxy ? "qsCredentialsProxy" : "qsCredentialsSite", server);
  if (!text.empty() && !credentials.userName.empty() && !credentials.password.empty()) // they were tried
    text = Loc("qsCredentialsRefused") + "\n" + text;
  OnInterfaceThread([&] {
    TCredentialsForm form(credentials.userName, credentials.password, text);
    confirmed = form.Run(credentials.userName, credentials.password);
  });
  return confirmed;
}

void TBoxAsk::RunWithProgress(const std::string &caption, bool canStop, const std::function<void(TProgress &)> &work) {
  std::exception_ptr failure; // must not pass through the event loop of another thread
  OnInterfaceThread([&] {
    try {
      TJobs jobs(*this);
      TWaitForm(caption, canStop).Run(jobs, work);
    } catch (...) {
      failure = std::current_exception();
    }
  });
  if (failure) std::rethrow_exception(failure);
}
