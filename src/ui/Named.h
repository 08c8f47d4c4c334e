// Widgets, actions and menus get their texts by their names.
#pragma once
#include <utility>

/// A new one with this name, made of the other arguments.
template <class TObject, class... TArguments> TObject *Named(const char *name, TArguments &&...arguments) {
  const auto object = new TObject(std::forward<TArguments>(arguments)...);
  object->setObjectName(name);
  return object;
}
