#include "ui/LookStyle.h"

TLookStyle::TLookStyle() : QProxyStyle("Fusion") {}
