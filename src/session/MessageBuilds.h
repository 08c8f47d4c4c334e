// Builds of the open campaign's message beside the sending of it: its size, kept up to date while people edit, and the
// whole message of one recipient for previews.
#pragma once
#include "data/Row.h"
#include "jobs/Jobs.h"
#include "message/MessageSnapshot.h"
#include <QObject>
#include <QTimer>
#include <string>

class TSession;

/// How mail programs and servers like a message of that size.
enum class MessageWeight { Light, Heavy, TooHeavy };
MessageWeight WeightOf(int64_t size);
/// "12,5 Ko"
std::string MessageSizeText(int64_t size);

class TMessageBuilds : public QObject {
  Q_OBJECT
public:
  explicit TMessageBuilds(TSession &session);

  /// Asks for a new size: at once, or a second after the last change. Changes of the campaign ask by themselves.
  void BuildMessage(bool now);
  /// 0 before the first build, and while the message can't be built.
  int64_t MessageSize() const { return size_; }
  /// Why the message can't be built; empty when it can.
  const std::string &Problem() const { return problem_; }
  /// The same with the whole path of the file that it is about.
  const std::string &WholeProblem() const { return wholeProblem_; }

  /// Builds the message once on this thread, for its size. Throws EMissingFile. It can be kept for the service that
  /// wants to see it, in the application-data folder.
  enum class KeptAs { Nothing, ForSending, ForRoutingCost };
  int64_t CalcMsgSize(KeptAs kept);

  /// The message as the recipient of that row gets it; without a row, with empty fields. Throws EMissingFile.
  std::string GetMessageStream(const TRow &row, bool html, BuildPurpose purpose = BuildPurpose::Preview) const;

signals:
  void SizeChanged();

private:
  struct TMeasured {
    int64_t size = 0;
    std::string problem, wholeProblem;
  };
  void Rebuild(bool isNew);
  void EndRebuildJob(const TMeasured &measured);

  TSession &session_;
  QTimer timer_;
  TJobHandle job_;
  int64_t size_ = 0;
  std::string problem_, wholeProblem_;
};
