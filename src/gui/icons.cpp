#include "gui/icons.h"

#include <QIconEngine>
#include <QPainter>
#include <QPainterPath>
#include <QPixmapCache>
#include <sstream>
namespace ovx {
namespace {

constexpr QRgb blue = 0x2563c9, teal = 0x0e8a8a, green = 0x2b8a4b, amber = 0xc97a10, red = 0xc7443a, violet = 0x7352c7,
               slate = 0x566b85;

// On a tile of 24 by 24: "M x y" moves, "L x y" draws a line, "Q cx cy x y" a curve, "O x y rx ry" an oval and
// "R x y width height" a box.
struct Drawing {
    Icon icon;
    QRgb colour;
    const char* line;
};
constexpr const char* envelope = "R 5 7 14 10 M 5.5 8 L 12 13 L 18.5 8";
constexpr const char* globe = "O 12 12 7 7 O 12 12 3 7 M 5 12 L 19 12";
// clang-format off
constexpr Drawing drawings[] = {
    {Icon::program,     blue,   envelope},
    {Icon::general,     slate,  "M 5.5 8 L 12.5 8 O 15 8 2.2 2.2 M 17.5 8 L 18.5 8 M 5.5 16 L 6.5 16 O 9 16 2.2 2.2 "
                                "M 11.5 16 L 18.5 16"},
    {Icon::services,    blue,   "R 5.5 6 13 5 R 5.5 13 13 5 M 8.3 8.5 L 8.6 8.5 M 8.3 15.5 L 8.6 15.5"},
    {Icon::filters,     amber,  "M 5.5 6.5 L 18.5 6.5 L 13.5 12.5 L 13.5 18 L 10.5 16.5 L 10.5 12.5 L 5.5 6.5"},
    {Icon::accounts,    violet, "O 9.5 9 2.6 2.6 M 5 18 Q 9.5 11 14 18 M 14.5 6.5 Q 18.5 9 14.5 11.5 M 16 14.3 Q 18 15 19 18"},
    {Icon::certificate, green,  "R 6.5 11 11 7.5 M 8.8 11 L 8.8 9 Q 8.8 5.5 12 5.5 Q 15.2 5.5 15.2 9 L 15.2 11"},
    {Icon::logging,     slate,  "R 6.5 5 11 14 M 9.5 9 L 14.5 9 M 9.5 12 L 14.5 12 M 9.5 15 L 12.5 15"},
    {Icon::messages,    teal,   "M 5.5 6.5 L 18.5 6.5 L 18.5 15 L 12 15 L 8.5 18.5 L 8.5 15 L 5.5 15 L 5.5 6.5"},
    {Icon::tools,       amber,  "R 5 9 14 9 M 9.5 9 L 9.5 6 L 14.5 6 L 14.5 9 M 5 13 L 19 13 M 12 12 L 12 14.5"},
    {Icon::smtp,        blue,   envelope},
    {Icon::pop3,        teal,   "M 12 5.5 L 12 14 M 8.5 10.8 L 12 14.2 L 15.5 10.8 M 5.5 14.5 L 5.5 18 L 18.5 18 L 18.5 14.5"},
    {Icon::imap4,       teal,   "M 5.5 6.5 L 10 6.5 L 12 9 L 18.5 9 L 18.5 17.5 L 5.5 17.5 L 5.5 6.5"},
    {Icon::webMail,     blue,   globe},
    {Icon::ldap,        violet, "R 6 5 12 14 O 12 10.2 1.9 1.9 M 9 16 Q 12 12.5 15 16"},
    {Icon::remoteAdmin, slate,  "R 5 6 14 9.5 M 12 15.5 L 12 18.5 M 8.5 18.5 L 15.5 18.5"},
    {Icon::outMail,     green,  "M 18.5 5.5 L 5 11 L 10.8 13.2 L 13 19 L 18.5 5.5 L 10.8 13.2"},
    {Icon::pop3Retr,    green,  "M 6 9 L 18 9 M 15 6 L 18 9 M 18 15 L 6 15 L 9 18 M 6 15 L 9 12 M 18 9 L 15 12"},
    {Icon::user,        violet, "O 12 9 3 3 M 6.5 18.5 Q 12 10.5 17.5 18.5"},
    {Icon::domain,      violet, globe},
    {Icon::route,       green,  "O 7.5 16.5 2 2 O 16.5 7.5 2 2 M 9.5 16.5 Q 12 16.5 12 12 Q 12 7.5 14.5 7.5"},
    {Icon::key,         amber,  "O 8.5 15.5 3 3 M 10.8 13.2 L 18 6 M 15.5 8.5 L 18 11"},
    {Icon::database,    violet, "O 12 7.5 6 2.3 M 6 7.5 L 6 16.5 Q 12 21 18 16.5 L 18 7.5 M 6 12 Q 12 16.5 18 12"},
    {Icon::blocked,     red,    "O 12 12 6.5 6.5 M 7.5 7.5 L 16.5 16.5"},
    {Icon::wizard,      blue,   "M 6 18 L 14 10 M 16.5 5 L 16.5 10 M 14 7.5 L 19 7.5 M 8 6.5 L 8 7 M 17 15.5 L 17 16"},
    {Icon::next,        slate,  "M 10 7 L 15 12 L 10 17"},
    {Icon::previous,    slate,  "M 14 7 L 9 12 L 14 17"},
    {Icon::start,       green,  "M 9 6.5 L 17.5 12 L 9 17.5 L 9 6.5"},
    {Icon::stop,        red,    "R 7.5 7.5 9 9"},
    {Icon::hide,        slate,  "M 12 6 L 12 14 M 8.5 10.8 L 12 14.2 L 15.5 10.8 M 7 18 L 17 18"},
    {Icon::save,        green,  "M 6.5 12.5 L 10.5 16.5 L 17.5 8"},
    {Icon::close,       slate,  "M 7.5 7.5 L 16.5 16.5 M 16.5 7.5 L 7.5 16.5"},
    {Icon::help,        blue,   "M 8.8 9.3 Q 9 6 12 6 Q 15.2 6 15.2 9 Q 15.2 10.6 13.5 11.5 Q 12 12.3 12 14 M 12 17.6 L 12 17.8"},
};
// clang-format on

QPainterPath pathOf(const char* line) {
    QPainterPath path;
    std::istringstream words(line);
    for (char verb; words >> verb;) {
        double x = 0, y = 0, a = 0, b = 0;
        words >> x >> y;
        if (verb != 'M' && verb != 'L') words >> a >> b;
        switch (verb) {
            case 'M': path.moveTo(x, y); break;
            case 'L': path.lineTo(x, y); break;
            case 'Q': path.quadTo(x, y, a, b); break;
            case 'O': path.addEllipse(QPointF(x, y), a, b); break;
            default: path.addRoundedRect(x, y, a, b, 1.2, 1.2);
        }
    }
    return path;
}

// Draws at the size that is asked for, when it is first asked for.
class IconEngine : public QIconEngine {
public:
    IconEngine(const Drawing& drawing, bool enabled) : drawing_(drawing), enabled_(enabled) {}
    QIconEngine* clone() const override { return new IconEngine(drawing_, enabled_); }

    void paint(QPainter* painter, const QRect& place, QIcon::Mode mode, QIcon::State state) override {
        painter->drawPixmap(place, pixmap(place.size() * painter->device()->devicePixelRatioF(), mode, state));
    }
    QPixmap pixmap(const QSize& room, QIcon::Mode mode, QIcon::State) override {
        const int size = std::min(room.width(), room.height());
        const bool isGrey = !enabled_ || mode == QIcon::Disabled;
        const QString key = QString("ovx %1 %2 %3").arg(int(drawing_.icon)).arg(size).arg(isGrey);
        QPixmap picture;
        if (QPixmapCache::find(key, &picture)) return picture;
        picture = isGrey ? QIcon(draw(size)).pixmap({size, size}, 1.0, QIcon::Disabled) : draw(size);
        QPixmapCache::insert(key, picture);
        return picture;
    }
    QList<QSize> availableSizes(QIcon::Mode, QIcon::State) override { return {{16, 16}, {32, 32}, {64, 64}}; }

private:
    QPixmap draw(int size) const {
        QPixmap picture(size, size);
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.scale(size / 24.0, size / 24.0);
        painter.setPen(Qt::NoPen);
        painter.setBrush(QColor(drawing_.colour));
        painter.drawRoundedRect(QRectF(0.5, 0.5, 23, 23), 5.5, 5.5);
        painter.strokePath(pathOf(drawing_.line), QPen(Qt::white, 1.6, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        return picture;
    }

    const Drawing& drawing_;
    const bool enabled_;
};

}  // namespace

QIcon iconOf(Icon icon, bool enabled) {
    for (const Drawing& drawing : drawings)
        if (drawing.icon == icon) return QIcon(new IconEngine(drawing, enabled));
    return {};
}

}  // namespace ovx
