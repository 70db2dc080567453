#include "gui/banner.h"

#include <QPainter>

#include "core/catalogue/message_store.h"
#include "gui/windows.h"
namespace ovx {

QFont headingFont(const QWidget& widget) {
    QFont large = widget.font();
    large.setPointSizeF(widget.fontInfo().pointSizeF() * 1.5);
    return large;
}

Banner::Banner(Qt::Orientation orientation, QWidget* parent)
    : QWidget(parent), isAcross_(orientation == Qt::Horizontal) {
    const int line = fontMetrics().height();
    isAcross_ ? setFixedHeight(line * 5) : setFixedWidth(line * 8);
}
void Banner::setIcon(Icon icon) {
    icon_ = icon;
    update();
}

void Banner::paintEvent(QPaintEvent*) {
    const int line = fontMetrics().height();
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    QLinearGradient ground(0, 0, isAcross_ ? width() : 0, isAcross_ ? 0 : height());
    ground.setStops({{0, QColor(0x10264d)}, {1, QColor(0x1c4fa3)}});
    painter.fillRect(rect(), ground);

    painter.setPen(QPen(QColor(255, 255, 255, 26), line / 8.0));  // rings that spread from the far corner
    for (int ring = 2; ring <= 10; ring += 2) painter.drawEllipse(QPoint(width(), height()), ring * line, ring * line);

    const QRect tile =
        isAcross_ ? QRect(line, line, line * 3, line * 3) : QRect(line * 2, line * 2, line * 4, line * 4);
    iconOf(icon_).paint(&painter, tile);
    if (!isAcross_) return;
    painter.setPen(Qt::white);
    painter.setFont(headingFont(*this));
    painter.drawText(rect().adjusted(tile.right() + line, 0, 0, 0), Qt::AlignVCenter, toQt(productName));
}

}  // namespace ovx
