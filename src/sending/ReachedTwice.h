// Where a tool copies campaigns between computers, two of them may send the same one side by side before either sees what the
// other has written. As soon as their records lie together, everybody who got the message twice is named: in a message, once
// on each computer, and in the history.
#pragma once

class TSession;

/// Of the open campaign. True when the history tells something new.
bool TellReachedTwice(TSession &session);
