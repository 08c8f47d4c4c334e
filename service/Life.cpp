#include "service/Life.h"
#include "shared/ServiceSecret.h"

TLife LifeOf(TDatabase &database) {
  TStatement life = database.Prepare("SELECT mark, began, holds FROM life");
  life.Run();
  return {std::string(life.Text(0)), life.Number(1), life.Number(2) != 0};
}

void BeginNewLife(TDatabase &database, int64_t now) {
  database.Prepare("UPDATE life SET mark = ?, began = ?, holds = 1").Run(NewSecretName(), now);
  database.Execute("UPDATE sessions SET isHeld = 1");
}

void EndHold(TDatabase &database, const std::string &mark, const std::vector<std::string> &sessions) {
  if (LifeOf(database).Mark != mark) return;
  database.Execute("UPDATE life SET holds = 0");
  TStatement free = database.Prepare("UPDATE sessions SET isHeld = 0 WHERE id = ?");
  for (const std::string &session : sessions) free.Run(session);
}
