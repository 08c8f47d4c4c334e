"""The pictures of the message templates, drawn as vectors: flat shapes in few colours, so that their files stay small.

Each function gives the inside of an SVG; PICTURES says where each belongs and how large it is (twice the size in which
it is shown). setup/draw-template-pictures makes the files."""
import math
import random


def rect(x, y, w, h, fill, r=0, more=""):
    return f'<rect x="{x:.1f}" y="{y:.1f}" width="{w:.1f}" height="{h:.1f}" rx="{r}" fill="{fill}" {more}/>'


def circle(x, y, r, fill, more=""):
    return f'<circle cx="{x:.1f}" cy="{y:.1f}" r="{r:.1f}" fill="{fill}" {more}/>'


def oval(x, y, rx, ry, fill, more=""):
    return f'<ellipse cx="{x:.1f}" cy="{y:.1f}" rx="{rx:.1f}" ry="{ry:.1f}" fill="{fill}" {more}/>'


def path(d, fill="none", more=""):
    return f'<path d="{d}" fill="{fill}" {more}/>'


def line(d, colour, width, more=""):
    return f'<path d="{d}" fill="none" stroke="{colour}" stroke-width="{width}" stroke-linecap="round" stroke-linejoin="round" {more}/>'


def at(x, y, inside, scale=1.0, turn=0):
    return f'<g transform="translate({x:.1f} {y:.1f}) rotate({turn:.1f}) scale({scale:.3f})">{inside}</g>'


def leaf(length, width, fill, vein=None):
    """Grows upwards from 0, 0."""
    shape = path(f"M0 0C{-width} {-length * .3:.1f} {-width * .8:.1f} {-length * .8:.1f} 0 {-length}"
                 f"C{width * .8:.1f} {-length * .8:.1f} {width} {-length * .3:.1f} 0 0Z", fill)
    return shape + (line(f"M0 0V{-length * .82:.1f}", vein, max(1.5, length / 60)) if vein else "")


def branch(length, leaves, size, colours, stem, bend=0.0):
    """A bent stem with leaves on both sides."""
    out, points = "", []
    for i in range(leaves + 1):
        t = i / leaves
        points.append((bend * length * t * t, -length * t, math.degrees(math.atan2(2 * bend * t, 1))))
    out += line("M" + "L".join(f"{x:.1f} {y:.1f}" for x, y, _ in points), stem, max(2, size / 14))
    for i, (x, y, turn) in enumerate(points[1:], 1):
        grown = size * (1 - .45 * i / leaves)
        for side in (-1, 1):
            out += at(x, y, leaf(grown, grown * .28, colours[(i + (side > 0)) % len(colours)]), 1, turn + side * 52)
    x, y, turn = points[-1]
    return out + at(x, y, leaf(size * .6, size * .17, colours[0]), 1, turn)


def hills(width, base, height, waves, seed, fill, bottom):
    """A soft ridge from the left to the right edge."""
    rng = random.Random(seed)
    points = [(width * i / waves, base - rng.uniform(.15, 1) * height) for i in range(waves + 1)]
    d = f"M0 {bottom}L0 {points[0][1]:.1f}"
    for (x0, y0), (x1, y1) in zip(points, points[1:]):
        middle = (x0 + x1) / 2
        d += f"C{middle:.1f} {y0:.1f} {middle:.1f} {y1:.1f} {x1:.1f} {y1:.1f}"
    return path(d + f"L{width} {bottom}Z", fill)


def peaks(width, base, height, count, seed, fill, bottom):
    rng = random.Random(seed)
    d = f"M0 {bottom}L0 {base:.1f}"
    for i in range(count):
        step = width / count
        d += f"L{step * (i + rng.uniform(.35, .65)):.1f} {base - height * rng.uniform(.55, 1):.1f}L{step * (i + 1):.1f} {base - height * rng.uniform(0, .25):.1f}"
    return path(d + f"L{width} {bottom}Z", fill)


# Things of a home

def vase(body, shade):
    return (path("M-34 0C-78 -40 -70 -118 -30 -146C-20 -156 -20 -168 -24 -182H24C20 -168 20 -156 30 -146C70 -118 78 -40 34 0Z", body)
            + path("M8 0C44 -44 40 -116 10 -146C2 -156 4 -170 6 -182H24C20 -168 20 -156 30 -146C70 -118 78 -40 34 0Z", shade))


def lamp(shade, light, foot):
    return (rect(-5, -190, 10, 190, foot) + rect(-44, -12, 88, 12, foot, 6)
            + path("M-46 -290H46L82 -180H-82Z", shade) + path("M10 -290H46L82 -180H26Z", light))


def mug(body, shade, ring):
    return (line("M56 -92C108 -96 108 -30 52 -32", body, 16) + path("M-62 -116H62V-34C62 -12 46 0 26 0H-26C-46 0 -62 -12 -62 -34Z", body)
            + path("M24 -116H62V-34C62 -12 46 0 26 0H6C24 -10 24 -20 24 -34Z", shade) + rect(-62, -78, 124, 10, ring))


def chair(wood, seat, shade):
    return (line("M-58 0L-42 -108M58 0L42 -108", wood, 13) + line("M-48 -116L-62 -268M48 -116L62 -268", wood, 13)
            + path("M-70 -290C-40 -304 40 -304 70 -290L62 -206C36 -194 -36 -194 -62 -206Z", seat)
            + path("M-72 -126C-40 -140 40 -140 72 -126L68 -98C40 -88 -40 -88 -68 -98Z", shade))


def arrivals():
    green = ["#7d8f78", "#95a48c", "#6a7c66"]
    plant = at(330, 250, branch(200, 7, 84, green, "#5d6b58", .35)) + at(326, 250, branch(170, 6, 76, green, "#5d6b58", -.5)) + at(328, 250, branch(215, 7, 70, green, "#5d6b58", -.05))
    return (rect(0, 0, 1200, 640, "#ece5da") + circle(820, 300, 220, "#e3d3bf") + rect(0, 470, 1200, 170, "#d9cbb8")
            + rect(0, 470, 1200, 5, "#cbbba6")
            + oval(340, 530, 130, 14, "#c7b69f") + plant + at(328, 528, vase("#b9694a", "#a55b3f"), 1.5)
            + oval(600, 536, 150, 13, "#c7b69f") + rect(492, 504, 216, 30, "#3f5a5e", 4) + rect(506, 476, 190, 28, "#dba449", 4) + rect(498, 452, 200, 24, "#f6f1e8", 4)
            + at(590, 452, mug("#f6f1e8", "#e4dccf", "#b9694a"), .85)
            + oval(880, 534, 150, 14, "#c7b69f") + at(880, 532, lamp("#f6f1e8", "#e9e0d2", "#2f3b3d"), 1.45)
            + oval(1060, 540, 60, 9, "#c7b69f") + at(1060, 538, vase("#3f5a5e", "#344c50"), .62))


def tile(back, ring, thing, x=200, y=320):
    return rect(0, 0, 400, 400, back) + circle(200, 205, 140, ring) + oval(x, y + 2, 96, 10, "#00000022") + at(x, y, thing, .92)


def product_vase():
    return tile("#f0e4da", "#e6d2c3", vase("#b9694a", "#a55b3f") + at(0, -180, branch(80, 4, 42, ["#7d8f78", "#95a48c"], "#5d6b58", .2)), 200, 330)


def product_lamp():
    return tile("#e7ecea", "#d5deda", lamp("#dba449", "#c98f35", "#2f3b3d"), 200, 344)


def product_chair():
    return tile("#ece9e2", "#dedace", chair("#8a6a4c", "#3f5a5e", "#344c50"), 200, 342)


def product_mug():
    return tile("#f3ecdc", "#e9dcc0", at(0, 0, mug("#3f5a5e", "#344c50", "#dba449"), 1.35), 190, 296)


# Shapes of a sale

def sale():
    rng = random.Random(5)
    ink, coral, blue, white, yellow = "#1b1b2f", "#ff5d52", "#3d5afe", "#ffffff", "#ffd23f"
    out = rect(0, 0, 1200, 440, yellow)
    out += circle(150, 90, 190, coral) + circle(1090, 380, 210, blue) + path("M900 0H1200V170Z", ink)
    for row in range(6):
        for column in range(9):
            out += circle(830 + column * 26, 250 + row * 26, 5, ink)
    out += line("M40 370l36 -42 36 42 36 -42 36 42 36 -42 36 42", ink, 13) + line("M560 54l30 -34 30 34 30 -34 30 34 30 -34 30 34", coral, 11)
    out += f'<g stroke="{ink}" stroke-width="12" fill="none"><circle cx="640" cy="350" r="40"/></g>'
    out += at(690, 190, rect(-44, -44, 88, 88, white), 1, 22) + at(702, 202, rect(-44, -44, 88, 88, "none", 0, f'stroke="{ink}" stroke-width="8"'), 1, 22)
    # A shopping bag
    out += at(400, 400, path("M-104 0L-88 -200H88L104 0Z", white) + path("M30 -200H88L104 0H40Z", "#e8e8f2") + line("M-44 -170V-214C-44 -276 44 -276 44 -214V-170", ink, 13) + path("M-30 -60L44 -134L54 -124L-20 -50Z", coral) + circle(-20, -122, 17, coral) + circle(42, -62, 17, coral) + circle(-20, -122, 7, white) + circle(42, -62, 7, white))
    for _ in range(16):
        x, y = rng.uniform(240, 1180), rng.uniform(10, 430)
        if 260 < x < 700 and y > 110:
            continue
        out += at(x, y, rect(-15, -5, 30, 10, rng.choice([ink, coral, blue, white]), 5), 1, rng.uniform(0, 180))
    return out


def leaves():
    greens = ["#3f7a5a", "#2f6349", "#5b9672", "#8db89a"]
    out = rect(0, 0, 1200, 420, "#163a2b")
    for x, y, length, turn, bend, size in ((-10, 430, 400, 28, .2, 130), (90, 450, 340, 6, .25, 112), (250, 460, 230, 16, .3, 86), (-20, 150, 250, 74, -.3, 92),
                                           (1210, 430, 400, -28, -.2, 130), (1110, 450, 340, -6, -.25, 112), (950, 460, 230, -16, -.3, 86), (1220, 150, 250, -74, .3, 92)):
        out += at(x, y, branch(length, 7, size, greens, "#24513c", bend), 1, turn)
    for x, y in ((420, 90), (520, 50), (700, 66), (800, 110), (610, 380), (470, 330), (740, 340)):
        out += circle(x, y, 5, "#e7c873")
    gift = (rect(-84, -110, 168, 110, "#f4ecd8", 6) + rect(-96, -140, 192, 38, "#fffaf0", 6) + rect(-14, -140, 28, 140, "#d9a441")
            + path("M0 -140C-70 -210 -100 -160 -10 -140ZM0 -140C70 -210 100 -160 10 -140Z", "#d9a441"))
    return out + at(600, 318, gift, 1.25)


# Landscapes and towns

def sunset():
    out = rect(0, 0, 1200, 640, "#f7c59f")
    for i, colour in enumerate(("#f6b88f", "#f3a683", "#ee9279")):
        out += rect(0, 160 + i * 90, 1200, 480, colour)
    out += circle(820, 300, 130, "#ffe8c2") + circle(820, 300, 96, "#fff4df")
    for i, (colour, base, height) in enumerate((("#c9707a", 430, 190), ("#9a5273", 490, 170), ("#653a63", 560, 150))):
        out += peaks(1200, base, height, 6 - i, 11 + i, colour, 640)
    out += hills(1200, 620, 70, 4, 3, "#37254a", 640)
    for x, y in ((240, 150), (290, 128), (350, 160), (1010, 118)):
        out += line(f"M{x - 22} {y - 8}q11 -12 22 0q11 -12 22 0", "#7d4461", 5)
    return out


def desk():
    wood = rect(0, 0, 560, 380, "#d8b58a") + "".join(rect(0, y, 560, 3, "#c9a375") for y in (95, 190, 285))
    cup = circle(0, 0, 86, "#f7efe3") + circle(0, 0, 60, "#fffaf2") + circle(0, 0, 50, "#7a4a2b") + path("M-20 8C-34 -14 -6 -30 0 -8C6 -30 34 -14 20 8L0 28Z", "#e9cfa8")
    book = rect(-110, -80, 220, 160, "#2f4858", 8) + rect(-100, -72, 98, 144, "#fffdf8", 3) + rect(2, -72, 98, 144, "#fffdf8", 3)
    for i in range(6):
        book += rect(-88, -54 + i * 20, 74 - (i % 3) * 12, 5, "#c9c4b8") + rect(14, -54 + i * 20, 74 - (i + 1) % 3 * 14, 5, "#c9c4b8")
    return wood + at(150, 190, cup, 1.15) + at(390, 200, book, 1.1, -9) + at(300, 70, rect(-70, -6, 140, 12, "#e26d5a", 6) + path("M70 -6L92 0L70 6Z", "#33261d"), 1, 24)


def windows():
    rng = random.Random(8)
    out = rect(0, 0, 560, 380, "#2f4858")
    for column in range(7):
        for row in range(4):
            x, y = 26 + column * 74, 24 + row * 88
            lit = rng.random()
            out += rect(x, y, 54, 66, "#f6c667" if lit > .7 else "#88a7b0" if lit > .35 else "#456373", 2) + rect(x + 25, y, 4, 66, "#2f4858")
            if lit > .82:
                out += at(x + 14, y + 66, leaf(30, 8, "#3f7a5a") + at(0, 0, leaf(24, 7, "#3f7a5a"), 1, 40) + at(0, 0, leaf(24, 7, "#3f7a5a"), 1, -40))
    return out


def tower(x, width, height, colour, pane, seed, base=560):
    rng = random.Random(seed)
    out = rect(x, base - height, width, height, colour)
    columns = int(width // 34)
    gap = width / columns
    for row in range(int((height - 30) // 40)):
        for column in range(columns):
            fill = "#ffd98a" if rng.random() > .84 else pane
            out += rect(x + gap * column + gap / 2 - 8, base - height + 22 + row * 40, 16, 22, fill, 2)
    return out


def skyline():
    out = rect(0, 0, 1200, 560, "#dbe8f6") + circle(930, 150, 76, "#ffffff")
    for i, (x, w, h) in enumerate(((0, 130, 230), (150, 110, 330), (300, 150, 260), (500, 100, 380), (640, 150, 290), (840, 120, 350), (1010, 190, 250))):
        out += rect(x, 560 - h, w, h, "#bcd3ec")
    for i, (x, w, h, colour, pane) in enumerate(((50, 170, 250, "#2b5c9e", "#7fa8d8"), (240, 140, 350, "#1d4680", "#6b95c8"), (400, 190, 200, "#3c73bb", "#a9c8ea"),
                                               (610, 150, 300, "#1d4680", "#6b95c8"), (780, 200, 230, "#2b5c9e", "#7fa8d8"), (1000, 150, 330, "#3c73bb", "#a9c8ea"))):
        out += tower(x, w, h, colour, pane, i)
    for x, y, s in ((150, 120, 1), (520, 90, 1.3), (1080, 90, .9)):
        out += at(x, y, rect(-70, -14, 140, 28, "#ffffff", 14) + circle(-18, -18, 30, "#ffffff") + circle(24, -12, 22, "#ffffff"), s)
    for x in (30, 232, 392, 602, 768, 990, 1170):
        out += rect(x - 4, 500, 8, 60, "#4a3b32") + circle(x, 490, 32, "#3f8f6b") + circle(x + 10, 484, 20, "#57a882")
    return out + rect(0, 548, 1200, 12, "#16325c")


# Small round signs

def sign(colour, glyph):
    return circle(60, 60, 60, colour) + glyph


def sign_idea():
    return sign("#143d4d", circle(60, 50, 23, "#5eead4") + rect(50, 76, 20, 7, "#5eead4", 3) + rect(53, 87, 14, 6, "#5eead4", 3))


def sign_figures():
    return sign("#3b2f63", rect(34, 62, 12, 24, "#c4b5fd", 3) + rect(54, 46, 12, 40, "#c4b5fd", 3) + rect(74, 32, 12, 54, "#c4b5fd", 3))


def sign_talk():
    return sign("#5a3326", path("M30 38C30 32 34 28 40 28H80C86 28 90 32 90 38V66C90 72 86 76 80 76H58L42 92V76H40C34 76 30 72 30 66Z", "#fdba74") + "".join(circle(x, 52, 4.5, "#5a3326") for x in (45, 60, 75)))


# Evenings

def gala():
    gold, night = "#d9b56a", "#0f1b33"
    rng = random.Random(2)
    out = rect(0, 0, 1200, 560, night)
    for _ in range(90):
        out += circle(rng.uniform(0, 1200), rng.uniform(0, 330), rng.choice([1.6, 2.2, 3.2]), rng.choice([gold, "#f3e3bf", "#6f7ea3"]))
    # Fans, one row over the other
    for row, y in enumerate((400, 480, 560)):
        for column in range(-1, 9):
            x = column * 160 + (80 if row % 2 else 0)
            out += circle(x, y + 40, 80, night)
            for ring in (78, 60, 42, 24):
                out += f'<circle cx="{x}" cy="{y + 40}" r="{ring}" fill="none" stroke="{gold}" stroke-width="{4 if ring == 78 else 2.4}"/>'
    moon = circle(0, 0, 86, "#f3e3bf") + circle(34, -22, 76, night)
    out += at(600, 170, moon)
    for turn in range(-70, 71, 10):
        out += at(600, 170, line("M0 -128V-152", gold, 4), 1, turn)
    return out


def face(skin, hair, shirt, long=False, beard=False, glasses=False):
    out = ""
    if long:
        out += path("M-58 -20C-64 -96 64 -96 58 -20L62 60H-62Z", hair)
    out += path("M-92 140C-92 76 -46 64 0 64C46 64 92 76 92 140Z", shirt) + rect(-17, 34, 34, 48, skin, 16) + path("M-17 60C-6 70 6 70 17 60V72C8 84 -8 84 -17 72Z", "#00000022")
    out += oval(0, 0, 47, 56, skin)
    if beard:
        out += path("M-47 4C-46 70 46 70 47 4C30 26 -30 26 -47 4Z", hair)
    out += path("M-50 -8C-60 -82 60 -84 50 -8C40 -34 10 -40 -14 -40C-30 -38 -44 -28 -50 -8Z", hair)
    out += circle(-17, 2, 4.5, "#2a2a35") + circle(17, 2, 4.5, "#2a2a35") + line("M-11 28Q0 37 11 28", "#fff" if beard else "#a8484a", 4.5)
    if glasses:
        out += '<g fill="none" stroke="#2a2a35" stroke-width="4"><circle cx="-18" cy="2" r="14"/><circle cx="18" cy="2" r="14"/><path d="M-4 2H4"/></g>'
    return out


def speaker(back, person):
    return f'<clipPath id="c"><circle cx="120" cy="120" r="120"/></clipPath><g clip-path="url(#c)">{rect(0, 0, 240, 240, back)}{at(120, 112, person, .95)}</g>'


def speaker_1():
    return speaker("#c7b8ff", face("#f2c6a5", "#5a3423", "#5b3df5", long=True))


def speaker_2():
    return speaker("#a7ecdd", face("#8d5a3b", "#1f1a1c", "#123c5a", beard=True, glasses=True))


def webinar():
    out = rect(0, 0, 1200, 520, "#2a1065")
    for i, colour in enumerate(("#3a1a86", "#4d27ad", "#6337d6")):
        out += circle(960, 500, 620 - i * 150, colour)
    screen = (rect(-330, -400, 660, 400, "#14092f", 22) + rect(-308, -378, 616, 356, "#f5f2ff", 8) + path("M-390 0H390L350 26H-350Z", "#c9bdf2"))
    screen += rect(-290, -360, 300, 320, "#c7b8ff", 8) + rect(26, -360, 264, 152, "#a7ecdd", 8) + rect(26, -192, 264, 152, "#ffd7a8", 8)
    screen += f'<clipPath id="a"><rect x="-290" y="-360" width="300" height="320" rx="8"/></clipPath><g clip-path="url(#a)">{at(-140, -190, face("#f2c6a5", "#5a3423", "#5b3df5", long=True), 1.35)}</g>'
    screen += f'<clipPath id="b"><rect x="26" y="-360" width="264" height="152" rx="8"/></clipPath><g clip-path="url(#b)">{at(158, -282, face("#8d5a3b", "#1f1a1c", "#123c5a", beard=True, glasses=True), .78)}</g>'
    screen += f'<clipPath id="d"><rect x="26" y="-192" width="264" height="152" rx="8"/></clipPath><g clip-path="url(#d)">{at(158, -112, face("#ffdcc2", "#c8743a", "#d1495b"), .78)}</g>'
    out += at(600, 474, screen, 1.05)
    for x, y, s, colour in ((130, 130, 1, "#5eead4"), (1080, 110, 1.15, "#ffb86b"), (160, 380, .8, "#ff7eb6"), (1050, 330, .75, "#ffffff")):
        out += at(x, y, path("M-60 -30C-60 -42 -52 -50 -40 -50H40C52 -50 60 -42 60 -30V10C60 22 52 30 40 30H-10L-34 54V30H-40C-52 30 -60 22 -60 10Z", colour) + rect(-36, -26, 72, 9, "#2a1065", 4) + rect(-36, -6, 46, 9, "#2a1065", 4), s)
    return out


def tree(size, colour, light):
    return rect(-6, -60, 12, 60, "#7a5236") + circle(0, -100, 52, colour) + circle(-32, -74, 34, colour) + circle(34, -76, 36, colour) + circle(14, -116, 26, light)


def shop(awning, wall, door):
    out = rect(-190, -230, 380, 230, wall) + rect(-206, -254, 412, 28, "#5a4636", 4)
    out += rect(-166, -150, 190, 110, "#bfe6ee", 4) + rect(-74, -150, 6, 110, "#ffffff") + rect(62, -160, 96, 160, door, 4) + rect(76, -146, 68, 74, "#bfe6ee", 3) + circle(148, -60, 5, "#ffe08a")
    for i in range(10):
        out += path(f"M{-200 + i * 40} -226H{-160 + i * 40}V-176A20 20 0 0 1 {-200 + i * 40} -176Z", awning if i % 2 == 0 else "#ffffff")
    for x in (-140, -100, -20):
        out += rect(x - 14, -62, 28, 22, "#c96f4a", 3) + at(x, -60, leaf(42, 11, "#4f9a5d") + at(0, 0, leaf(34, 9, "#6db36f"), 1, 38) + at(0, 0, leaf(34, 9, "#6db36f"), 1, -38))
    return out


def fair():
    out = rect(0, 0, 1200, 600, "#bfe7f5") + circle(1010, 130, 78, "#ffe07a")
    for turn in range(0, 360, 30):
        out += at(1010, 130, rect(-5, -124, 10, 30, "#ffe07a", 5), 1, turn)
    out += hills(1200, 420, 150, 4, 21, "#a5d98f", 600) + hills(1200, 500, 130, 3, 9, "#7fc272", 600) + rect(0, 520, 1200, 80, "#5fa95b")
    out += at(120, 530, tree(1, "#3f8f57", "#57a86c"), 1.5) + at(300, 520, tree(1, "#4d9c5e", "#6cb97b"), 1.05) + at(1080, 530, tree(1, "#3f8f57", "#57a86c"), 1.45)
    out += at(660, 536, shop("#ef5b5b", "#fff3dc", "#2f6f8f"), 1.25)
    colours = ("#ef5b5b", "#ffd23f", "#3d8bd4", "#ffffff", "#57a86c")
    points = [(x, 40 + 76 * math.sin(math.pi * (x % 600) / 600)) for x in range(0, 1201, 50)]
    out += line("M" + "L".join(f"{x} {y:.1f}" for x, y in points), "#5a4636", 4)
    for i, (x, y) in enumerate(points[:-1]):
        out += path(f"M{x + 4} {y + 2:.1f}H{x + 46}L{x + 25} {y + 50:.1f}Z", colours[i % 5])
    for x, y, colour in ((890, 360, "#ef5b5b"), (930, 330, "#ffd23f"), (968, 368, "#3d8bd4")):
        out += line(f"M{x} {y + 44}Q{x + (930 - x) / 2} {y + 120} 930 520", "#ffffff", 2.5) + oval(x, y, 32, 40, colour) + path(f"M{x - 6} {y + 46}H{x + 6}L{x} {y + 36}Z", colour)
    return out


# Seasons

def pine(colour, snow):
    out = rect(-7, -26, 14, 26, "#3a2c2a")
    for i, (w, y) in enumerate(((74, -22), (60, -72), (44, -120))):
        out += path(f"M{-w} {y}L0 {y - 86}L{w} {y}Z", colour) + path(f"M0 {y - 86}L{w * .45:.0f} {y - 47}L{w * .18:.0f} {y - 56}L0 {y - 42}L{-w * .2:.0f} {y - 56}L{-w * .45:.0f} {y - 47}Z", snow)
    return out


def winter():
    rng = random.Random(4)
    out = rect(0, 0, 1200, 680, "#16274a")
    out += circle(930, 150, 200, "#1d3159") + circle(930, 150, 130, "#27406f") + circle(930, 150, 70, "#fdf3d0")
    out += peaks(1200, 420, 190, 5, 6, "#2c4777", 680) + hills(1200, 500, 120, 4, 2, "#c8d9ee", 680)
    for x, y, s in ((90, 500, 1.3), (210, 520, .95), (330, 490, .8), (960, 505, 1), (1080, 520, 1.5), (860, 480, .7)):
        out += at(x, y, pine("#24506b", "#f2f7fd"), s)
    out += hills(1200, 590, 80, 3, 12, "#eef4fb", 680)
    cabin = rect(-110, -110, 220, 110, "#7a4a33") + "".join(rect(-110, y, 220, 3, "#69402c") for y in (-88, -66, -44, -22))
    cabin += path("M-136 -104L0 -206L136 -104L124 -92H-124Z", "#f7fbff") + rect(58, -214, 28, 60, "#69402c") + rect(54, -220, 36, 12, "#f7fbff", 4)
    cabin += rect(-78, -78, 50, 46, "#ffd77a", 3) + rect(-55, -78, 4, 46, "#7a4a33") + rect(20, -80, 48, 80, "#3a2c2a", 3) + circle(58, -40, 4, "#ffd77a")
    for i in range(3):
        cabin += circle(78 + i * 16, -244 - i * 34, 12 + i * 6, "#8ea6c9")
    out += at(600, 590, cabin, 1.2)
    for _ in range(110):
        out += circle(rng.uniform(0, 1200), rng.uniform(0, 660), rng.choice([2, 3, 4.2]), "#ffffff")
    return out


def shore(y, depth, seed, fill, height=620):
    rng = random.Random(seed)
    d = f"M0 0H1200V{y + rng.uniform(-1, 1) * depth:.1f}"
    for x in range(1100, -1, -100):
        d += f"Q{x + 50} {y + rng.uniform(-1, 1) * depth:.1f} {x} {y + rng.uniform(-.5, .5) * depth:.1f}"
    return path(d + "Z", fill)


def parasol(a, b):
    out = circle(8, 14, 92, "#d9b77c")
    for i in range(8):
        x0, y0 = 92 * math.cos(math.pi * i / 4), 92 * math.sin(math.pi * i / 4)
        x1, y1 = 92 * math.cos(math.pi * (i + 1) / 4), 92 * math.sin(math.pi * (i + 1) / 4)
        out += path(f"M0 0L{x0:.1f} {y0:.1f}A92 92 0 0 1 {x1:.1f} {y1:.1f}Z", a if i % 2 else b)
    return out + circle(0, 0, 8, "#fffaf0")


def towel(a, b):
    out = rect(-46, -92, 92, 184, a, 6)
    return out + "".join(rect(-46, y, 92, 12, b) for y in (-70, -34, 2, 38, 74))


def beach():
    rng = random.Random(14)
    out = rect(0, 0, 1200, 620, "#f3d9a4")
    for _ in range(120):
        out += circle(rng.uniform(0, 1200), rng.uniform(330, 620), 2.4, "#e4c48a")
    out += shore(320, 26, 5, "#e9cb92") + shore(296, 24, 5, "#ffffff") + shore(276, 24, 5, "#8fe0dd") + shore(212, 30, 7, "#ffffff") + shore(202, 30, 7, "#4fc7cc") + shore(118, 28, 9, "#2aa9b8") + shore(50, 20, 3, "#1c8ca3")
    out += at(250, 470, towel("#ffffff", "#ef6f6c"), 1, -14) + at(370, 470, parasol("#ef6f6c", "#fffaf0"))
    out += at(820, 500, towel("#2f6f8f", "#ffd166"), 1, 12) + at(700, 460, parasol("#ffd166", "#fffaf0"), .95) + at(1050, 460, parasol("#2a9d8f", "#fffaf0"), 1.05)
    swim = circle(0, 0, 40, "#ef6f6c") + "".join(at(0, 0, rect(-8, -40, 16, 20, "#ffffff"), 1, turn) for turn in (0, 90, 180, 270)) + circle(0, 0, 19, "#4fc7cc")
    out += at(560, 120, swim) + at(940, 170, swim, .8)
    star = path("M0 -30L8 -9L30 -9L13 5L19 27L0 14L-19 27L-13 5L-30 -9L-8 -9Z", "#e8875a")
    return out + at(560, 540, star, 1, 18) + at(120, 560, star, .7, -12)


def maple(fill, vein):
    return (path("M0 46L-6 20L-34 28L-28 12L-56 -4L-46 -12L-54 -34L-32 -30L-26 -42L-12 -26L-16 -58L-6 -52L0 -74L6 -52L16 -58L12 -26L26 -42L32 -30L54 -34L46 -12L56 -4L28 12L34 28L6 20Z", fill)
            + line("M0 70V-46M0 10L-30 -14M0 10L30 -14", vein, 3.5))


def pumpkin(a, b, c):
    return (oval(-58, -62, 50, 60, a) + oval(58, -62, 50, 60, a) + oval(-30, -62, 48, 66, b) + oval(30, -62, 48, 66, b) + oval(0, -62, 36, 70, c)
            + path("M-9 -124C-12 -150 -2 -160 18 -166L26 -152C10 -148 8 -138 10 -124Z", "#6d7a3c"))


def mushroom():
    return path("M-26 0C-18 -40 -20 -60 -22 -84H22C20 -60 18 -40 26 0Z", "#f3e6d0") + path("M-84 -78C-84 -150 84 -150 84 -78C60 -66 -60 -66 -84 -78Z", "#b4532f") + circle(-34, -104, 11, "#f3e6d0") + circle(14, -118, 13, "#f3e6d0") + circle(48, -92, 9, "#f3e6d0")


def autumn():
    rng = random.Random(33)
    out = rect(0, 0, 1200, 600, "#7a2e1d") + circle(600, 330, 330, "#8f3a22") + circle(600, 330, 250, "#a84a27")
    colours = [("#e08a2e", "#b5651a"), ("#d9572b", "#a83c19"), ("#f0b548", "#c68a26"), ("#b93d2a", "#8a2a1c")]
    for _ in range(34):
        x, y = rng.uniform(0, 1200), rng.uniform(0, 560)
        if 330 < x < 870 and y > 150:
            continue
        fill, vein = rng.choice(colours)
        out += at(x, y, maple(fill, vein), rng.uniform(.6, 1.15), rng.uniform(0, 360))
    out += oval(600, 520, 360, 26, "#6a2717") + at(470, 522, pumpkin("#d9702a", "#e5822f", "#f09a42"), 1.55) + at(720, 522, pumpkin("#c95a24", "#d96c2b", "#e8833a"), 1.05) + at(840, 524, mushroom(), .95) + at(610, 526, mushroom(), .7)
    return out


def card(back, thing, x=180, y=230, scale=1.0):
    return rect(0, 0, 360, 300, back) + oval(x, y + 4, 110 * scale, 12, "#00000018") + at(x, y, thing, scale)


def dish_pumpkin():
    return card("#fbe3c4", pumpkin("#d9702a", "#e5822f", "#f09a42"), 180, 240, 1.15)


def dish_mushroom():
    return card("#efe3d2", at(-40, 0, mushroom(), 1) + at(62, 2, mushroom(), .66), 180, 236, 1.2)


def dish_apple():
    apple = path("M0 -120C-20 -140 -96 -134 -92 -60C-88 -6 -44 10 0 0C44 10 88 -6 92 -60C96 -134 20 -140 0 -120Z", "#c8372d") + path("M0 -120C20 -140 96 -134 92 -60C88 -6 44 10 14 2C60 -20 60 -90 0 -120Z", "#ab2a23") + line("M0 -116C-2 -136 6 -150 16 -158", "#5a3a22", 8) + at(10, -136, leaf(60, 17, "#6d9a3c"), 1, 62)
    return card("#e6ecd2", apple, 180, 238, 1.1)


# Free ones

def cup():
    out = rect(0, 0, 1200, 560, "#ffe3a6") + rect(120, 40, 360, 360, "#fff3d6", 12) + rect(136, 56, 328, 328, "#aee0ee", 6) + circle(380, 140, 46, "#fff3b8") + hills(328, 330, 90, 3, 5, "#8ccf8a", 384).replace("<path ", '<path transform="translate(136 0)" ') + rect(294, 56, 12, 328, "#fff3d6") + rect(136, 214, 328, 12, "#fff3d6")
    out += rect(0, 440, 1200, 120, "#c98a55") + rect(0, 440, 1200, 10, "#b77845")
    out += oval(650, 492, 190, 18, "#a96c3b") + oval(650, 482, 170, 16, "#fffaf0") + at(640, 480, mug("#e4574c", "#c9453b", "#fffaf0"), 1.75)
    for x, bend in ((590, 24), (640, -26), (690, 24)):
        out += line(f"M{x} 250C{x + bend} 220 {x - bend} 190 {x} 156S{x + bend} 110 {x} 84", "#ffffff", 11)
    out += oval(980, 494, 120, 14, "#a96c3b") + path("M900 380H1060L1040 490H920Z", "#2f6f8f") + rect(890, 364, 180, 26, "#3c83a8", 6)
    greens = ["#3f8f57", "#57a86c", "#2f7a49"]
    for turn, length in ((-46, 200), (-24, 250), (0, 280), (22, 250), (46, 200)):
        out += at(980, 366, leaf(length, 34, greens[abs(turn) % 3], "#2a6b40"), 1, turn)
    return out


def street():
    out = rect(0, 0, 1200, 560, "#fbe9e1") + rect(0, 470, 1200, 90, "#d8c6ba") + rect(0, 470, 1200, 6, "#c4b0a2")
    for x, w, h, colour in ((0, 250, 330, "#f0cfc0"), (250, 210, 280, "#e8bfae"), (740, 200, 300, "#e8bfae"), (940, 260, 350, "#f0cfc0")):
        out += rect(x, 470 - h, w, h, colour)
        for column in range(int(w // 80)):
            for row in range(2):
                out += rect(x + 28 + column * 80, 500 - h + row * 100, 40, 60, "#fffaf6", 3) + rect(x + 46 + column * 80, 500 - h + row * 100, 4, 60, colour)
    out += at(600, 474, shop("#0f766e", "#ffe6cf", "#0f766e"), 1.45)
    out += at(260, 474, tree(1, "#57a86c", "#7cc38d"), 1.3) + at(960, 474, tree(1, "#57a86c", "#7cc38d"), 1.2)
    bicycle = '<g fill="none" stroke="#334155" stroke-width="7"><circle cx="-62" cy="0" r="42"/><circle cx="62" cy="0" r="42"/><path d="M-62 0L-24 -62H38L0 0H-62M0 0L-30 -76M62 0L32 -84H52M-44 -76H-16"/></g>'
    return out + at(1080, 490, bicycle, .9)


def flower(petals, colour, light, middle, size=40):
    out = "".join(at(0, 0, leaf(size, size * .36, colour if i % 2 else light), 1, 360 * i / petals) for i in range(petals))
    return out + circle(0, 0, size * .26, middle)


def bouquet():
    out = rect(0, 0, 1200, 560, "#fde7ea") + circle(600, 250, 250, "#fbd5dc")
    greens = ["#5f9c72", "#7db48b", "#4a8560"]
    for turn in (-52, -32, -12, 10, 30, 50):
        out += at(600, 470, branch(330, 7, 84, greens, "#4a8560", turn / 300), 1, turn)
    blossoms = ((600, 130, 8, "#e75a7c", "#f07f9a", 74), (490, 190, 9, "#f6a04d", "#f9b974", 62), (712, 190, 9, "#f6a04d", "#f9b974", 60), (430, 100, 7, "#a879d6", "#bf98e3", 50),
                (775, 105, 7, "#a879d6", "#bf98e3", 52), (600, 250, 8, "#ffffff", "#fff3f5", 60), (540, 60, 7, "#ffffff", "#fff3f5", 42), (670, 60, 8, "#f6c445", "#f9d676", 44),
                (395, 220, 8, "#e75a7c", "#f07f9a", 46), (810, 220, 8, "#e75a7c", "#f07f9a", 46))
    for x, y, petals, colour, light, size in blossoms:
        out += at(x, y, flower(petals, colour, light, "#f6c445" if colour != "#f6c445" else "#b4632c", size))
    wrap = path("M430 330L600 560L770 330L700 366L600 300L500 366Z", "#f7f1e6") + path("M600 300L700 366L770 330L600 560Z", "#ebe2d2") + rect(560, 448, 80, 20, "#e75a7c", 8)
    return out + wrap


def signature():
    paper = rect(0, 0, 400, 120, "#ffffff")  # at night the ink would be as dark as the page
    return paper + line("M10 92C40 20 66 8 62 44C58 84 30 118 24 96C20 70 92 58 104 66C118 74 96 98 110 98C126 98 130 66 142 68C152 72 138 98 152 98C170 98 166 60 182 62C194 66 176 96 192 98C214 100 226 34 238 22C250 12 240 76 236 98C244 74 262 62 270 72C276 84 262 98 280 96C300 94 330 80 390 84", "#1f3a5f", 5)


def monogram():
    return circle(60, 60, 60, "#1f3a5f") + at(60, 92, branch(56, 4, 30, ["#f3e9d7"], "#f3e9d7", 0))


# Where people put their own

def place(width, height):
    scale = height / 400
    middle = width / 2
    return (rect(0, 0, width, height, "#e7eaee") + at(middle, height / 2, circle(52, -58, 24, "#c2c9d2")
            + path("M-130 80L-46 -40L14 44L46 4L112 80Z", "#c2c9d2"), scale))


def place_wide():
    return place(1200, 520)


def place_small():
    return place(560, 380)


def icon(colour, glyph):
    return rect(0, 0, 48, 48, colour, 11) + f'<g fill="none" stroke="#fff" stroke-width="3" stroke-linecap="round" stroke-linejoin="round">{glyph}</g>'


def icons():
    return {
        "OnlineTemplates/Shop": icon("#e4574c", '<path d="M13 18H35L37 37H11ZM18 22V15a6 6 0 0 1 12 0V22"/>'),
        "OnlineTemplates/Newsletters": icon("#3457b1", '<path d="M12 13H36V35H12ZM17 19H31M17 24H31M17 29H25"/>'),
        "OnlineTemplates/Events": icon("#7c3aed", '<path d="M12 15H36V36H12ZM12 22H36M18 11V17M30 11V17"/>'),
        "OnlineTemplates/Seasons": icon("#0d8f8b", '<path d="M24 11V37M12.7 17.5L35.3 30.5M12.7 30.5L35.3 17.5"/>'),
        "Templates/Free": icon("#d98a1f", '<path d="M24 37S11 29 11 20a6.5 6.5 0 0 1 13 -2a6.5 6.5 0 0 1 13 2C37 29 24 37 24 37Z"/>'),
        "Templates/Layouts": icon("#5b6470", '<path d="M12 12H36V20H12ZM12 25H22V36H12ZM27 25H36V36H27Z"/>'),
    }


# Template: {file: (width, height, drawing)}
PICTURES = {
    "OnlineTemplates/Shop/New arrivals": {"hero": (1200, 640, arrivals), "vase": (400, 400, product_vase), "lamp": (400, 400, product_lamp), "chair": (400, 400, product_chair), "mug": (400, 400, product_mug)},
    "OnlineTemplates/Shop/Sale": {"hero": (1200, 440, sale)},
    "OnlineTemplates/Shop/Gift voucher": {"hero": (1200, 420, leaves)},
    "OnlineTemplates/Newsletters/Magazine": {"hero": (1200, 640, sunset), "desk": (560, 380, desk), "town": (560, 380, windows)},
    "OnlineTemplates/Newsletters/Company news": {"hero": (1200, 560, skyline)},
    "OnlineTemplates/Newsletters/Digest": {"idea": (120, 120, sign_idea), "figures": (120, 120, sign_figures), "talk": (120, 120, sign_talk)},
    "OnlineTemplates/Events/Invitation": {"hero": (1200, 560, gala)},
    "OnlineTemplates/Events/Webinar": {"hero": (1200, 520, webinar), "speaker1": (240, 240, speaker_1), "speaker2": (240, 240, speaker_2)},
    "OnlineTemplates/Events/Open day": {"hero": (1200, 600, fair)},
    "OnlineTemplates/Seasons/Winter greetings": {"hero": (1200, 680, winter)},
    "OnlineTemplates/Seasons/Summer break": {"hero": (1200, 620, beach)},
    "OnlineTemplates/Seasons/Autumn": {"hero": (1200, 600, autumn), "pumpkin": (360, 300, dish_pumpkin), "mushroom": (360, 300, dish_mushroom), "apple": (360, 300, dish_apple)},
    "Templates/Free/Welcome": {"hero": (1200, 560, cup)},
    "Templates/Free/News from the shop": {"hero": (1200, 560, street)},
    "Templates/Free/Thank you": {"hero": (1200, 560, bouquet)},
    "Templates/Free/Letter": {"signature": (400, 120, signature), "monogram": (120, 120, monogram)},
    "Templates/Layouts/One column": {"wide": (1200, 520, place_wide)},
    "Templates/Layouts/Two columns": {"wide": (1200, 520, place_wide), "small": (560, 380, place_small)},
    "Templates/Layouts/Three columns": {"small": (560, 380, place_small)},
    "Templates/Layouts/Picture and text": {"small": (560, 380, place_small)},
}


def svg(width, height, inside):
    return f'<svg xmlns="http://www.w3.org/2000/svg" width="{width}" height="{height}" viewBox="0 0 {width} {height}">{inside}</svg>'


def all_pictures():
    """Path without extension, width, height, SVG."""
    for template, pictures in PICTURES.items():
        for name, (width, height, draw) in pictures.items():
            yield f"{template}/Files/{name}", width, height, svg(width, height, draw())
    for category, drawing in icons().items():
        yield f"{category}/Icon", 48, 48, svg(48, 48, drawing)
