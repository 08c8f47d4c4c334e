// Ports of this machine are anybody's: while a person's service is down, somebody else who works here may take its port, hear
// the key that opens the service and tell the program what he likes.
#pragma once

/// Another person, or nobody in particular, listens there. Services that the system runs belong to none of its people.
bool IsPortOfAnother(int port);
