// The open campaign gets another message. When its links were followed, the person says what becomes of the results.
#pragma once

class TSession;

/// Clears the message. Without the person's Yes the results stay, and the links keep their numbers. Throws ETovarelle; then
/// nothing has changed.
void BeginAnotherMessage(TSession &session);
