// The address that everybody can reach. A few loops serve thousands of connections, and no visitor can hold one up: a
// loop reads what has come, lets the store keep all hits among it at once, then answers.
//
// Requests are bounded: 40 KB of address and headers, 64 KB of body, and a time for the whole of it, however slowly
// its bytes come.
#pragma once
#include "service/Faults.h"
#include "service/RecipientRoutes.h"
#include "service/ServiceSettings.h"
#include "service/VisitorPlaces.h"
#include <memory>
#include <vector>

class TRecipientServer {
public:
  /// `faults`: none outside of tests.
  TRecipientServer(TStore &store, const TRecipientRoutes &routes, const TVisitorPlaces &places, TFaults *faults);
  ~TRecipientServer();
  /// Begins to listen and gives the port. Throws ETovarelle when it can't.
  int Start(TListenAddress address);

private:
  struct TRequest;
  class TLoop;
  TStore &store_;
  const TRecipientRoutes &routes_;
  const TVisitorPlaces &places_;
  TFaults *faults_;
  std::vector<std::unique_ptr<TLoop>> loops_;
};
