// How the style draws single things; each takes its colours from the look and its state from the option.
#pragma once
#include <QColor>
#include <QRectF>

class QPainter;
class QStyleOption;
class QStyleOptionButton;
class QStyleOptionMenuItem;
class QStyleOptionTab;
class QWidget;

/// A box with soft corners; a line or inside without colour is left out.
void DrawBox(QPainter &painter, const QRectF &area, const QColor &inside, const QColor &line, double radius = 6,
             double width = 1);
/// The arrow head of lists, menus and sorted columns.
void DrawChevron(QPainter &painter, const QRectF &area, Qt::ArrowType direction, const QColor &color);

void DrawPushButton(QPainter &painter, const QStyleOptionButton &option, const QWidget *widget);
void DrawPushButtonLabel(QPainter &painter, const QStyleOptionButton &option, const QWidget *widget);
void DrawToolButton(QPainter &painter, const QStyleOption &option);
/// The ring of the keyboard around such a button.
void DrawToolFocus(QPainter &painter, const QStyleOption &option);
void DrawField(QPainter &painter, const QStyleOption &option);
void DrawCheck(QPainter &painter, const QStyleOption &option);
void DrawRadio(QPainter &painter, const QStyleOption &option);
void DrawTab(QPainter &painter, const QStyleOptionTab &option);
void DrawMenuItem(QPainter &painter, const QStyleOptionMenuItem &option, const QWidget *widget);
/// `part` is how much of the bar is done, from 0 to 1; below 0 it is unknown and a piece moves along.
void DrawProgress(QPainter &painter, const QRectF &area, double part);
