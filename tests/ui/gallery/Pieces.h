// The pieces that the gallery shows: each is made anew in the language and colours of the moment.
#pragma once
#include <QWidget>
#include <functional>
#include <memory>
#include <string>
#include <vector>

struct TPiece {
  std::string name;
  std::function<std::unique_ptr<QWidget>()> make;
};

std::vector<TPiece> GalleryPieces();
std::unique_ptr<QWidget> GridPiece();
