"""Folds the scenery: models.py models.h

The camera looks down the river and never turns far, so things have a front and no back. A face has three corners, a
material, and a number that says how much light it gets. y points up in this file, and down in the result."""
import sys

MATERIALS = SHORE, MEADOW, WOOD, HILL, BARK, WALL, ROOF, STONE = range(8)
FIRE = 8  # a material that shines by itself
SHADE, DIM, FAIR, LIT = range(4)


class Model:
    def __init__(self, name):
        self.name, self.corners, self.faces = name, [], []

    def corner(self, x, y, z=0):
        point = (round(x), round(-y), round(z))
        if point not in self.corners:
            self.corners.append(point)
        return self.corners.index(point)

    def face(self, a, b, c, material, tone):
        self.faces.append((self.corner(*a), self.corner(*b), self.corner(*c), material * 4 + tone))
        return self

    def quad(self, a, b, c, d, material, tone):
        """Adds a quad of two faces, with the corners a and b above c and d."""
        return self.face(a, b, c, material, tone).face(b, d, c, material, tone)

    def ridge(self, top, left, fold, right, material, light=LIT, shade=DIM):
        """Adds two faces that meet in a fold toward the viewer."""
        return self.face(top, fold, left, material, light).face(top, right, fold, material, shade)


def fir(name, height, width):
    model = Model(name)
    model.quad((-18, 130), (18, 130), (-22, -20), (22, -20), BARK, DIM)
    for i, (foot, top, wide) in enumerate([(0.12, 0.52, 1.0), (0.36, 0.76, 0.78), (0.6, 1.0, 0.56)]):
        w = width * wide / 2
        model.ridge(
            (0, height * top),
            (-w, height * foot),
            (w * 0.1, height * foot - 40, -40),
            (w, height * foot),
            WOOD,
            LIT if i else FAIR,
            SHADE if i == 0 else DIM,
        )
    return model


def birch():
    model = Model('birch')
    model.quad((-12, 330), (14, 330), (-20, -20), (18, -20), BARK, LIT)
    crown, left, right, low = (10, 900), (-190, 560), (210, 520), (0, 240, -30)
    fold = (-30, 560, -60)
    model.face(crown, fold, left, MEADOW, LIT).face(crown, right, fold, MEADOW, FAIR)
    return model.face(left, fold, low, MEADOW, FAIR).face(fold, right, low, MEADOW, SHADE)


def bush():
    model = Model('bush')
    model.ridge((-60, 190), (-190, -10), (-40, -10, -50), (60, -10), MEADOW)
    return model.ridge((70, 140), (-20, -10), (90, -10, -50), (190, -10), WOOD, LIT, FAIR)


def reeds():
    model = Model('reeds')
    for i, (x, lean, height) in enumerate(
        [(-70, -40, 190), (-30, 10, 260), (10, 50, 210), (50, 20, 250), (90, 70, 160)]
    ):
        model.face((x + lean, height), (x + 14, -30), (x - 14, -30), SHORE if i % 2 else MEADOW, LIT - i % 3)
    return model


def rock():
    model = Model('rock')
    top, peak = (-20, 210, 0), (60, 170, 0)
    model.face(top, (-30, -40, -70), (-170, -40), STONE, LIT).face(top, peak, (-30, -40, -70), STONE, FAIR)
    return model.face(peak, (170, -40), (-30, -40, -70), STONE, SHADE)


def log():
    """A trunk across the whole river, low enough to hop over."""
    model = Model('log')
    ends = [-1150, -620, -90, 430, 1150]
    for i, (x0, x1) in enumerate(zip(ends, ends[1:])):
        model.quad((x0, 74), (x1, 74), (x0, 20, -46), (x1, 20, -46), BARK, LIT if i % 2 else FAIR)
        model.quad((x0, 20, -46), (x1, 20, -46), (x0, -20, -30), (x1, -20, -30), BARK, SHADE)
    model.face((-350, 190), (-330, 60), (-384, 60), BARK, LIT).face((640, 160), (690, 60), (640, 60), BARK, FAIR)
    return model.face((-350, 190), (-290, 150), (-345, 130), MEADOW, LIT).face(
        (640, 160), (700, 160), (655, 110), MEADOW, FAIR
    )


def house():
    model = Model('house')
    model.quad((-260, 300), (120, 300), (-260, -40), (120, -40), WALL, LIT)
    model.face((-260, 300), (-70, 520), (120, 300), WALL, LIT)
    model.quad((120, 300), (330, 300, 260), (120, -40), (330, -40, 260), WALL, SHADE)
    model.quad((-70, 540), (150, 540, 260), (150, 270), (370, 270, 260), ROOF, DIM)
    model.face((-70, 540), (-300, 270), (-262, 268, -10), ROOF, LIT)
    model.quad((-190, 220, -4), (-110, 220, -4), (-190, 120, -4), (-110, 120, -4), FIRE, FAIR)
    model.quad((-30, 220, -4), (50, 220, -4), (-30, 120, -4), (50, 120, -4), FIRE, FAIR)
    return model


def lamp():
    """A lantern on a pole. Its light is added by the program while it burns."""
    model = Model('lamp')
    model.quad((-9, 330), (9, 330), (-13, -30), (13, -30), BARK, DIM)
    model.face((0, 460), (44, 420), (-44, 420), ROOF, LIT)
    model.quad((-40, 420), (4, 420, -20), (-28, 320), (2, 320, -20), WALL, FAIR)
    return model.quad((4, 420, -20), (40, 420), (2, 320, -20), (28, 320), WALL, DIM)


def gate():
    """A footbridge from bank to bank, high enough for a boat with a candle."""
    model = Model('gate')
    arch = [(x * 420, 640 + 240 * (1 - (x / 4.5) ** 2)) for x in range(-5, 6)]
    for i, ((x0, y0), (x1, y1)) in enumerate(zip(arch, arch[1:])):
        model.quad((x0, y0 + 46), (x1, y1 + 46), (x0, y0 - 40), (x1, y1 - 40), ROOF, LIT if i % 2 else FAIR)
        model.quad((x0, y0 - 40), (x1, y1 - 40), (x0, y0 - 40, 240), (x1, y1 - 40, 240), ROOF, SHADE)
    for x, y in arch[1:-1:2]:
        model.quad((x - 12, y + 190), (x + 12, y + 190), (x - 12, y), (x + 12, y), BARK, LIT)
    for (x0, y0), (x1, y1) in zip(arch[1:-2:2], arch[3::2]):
        model.quad((x0, y0 + 190), (x1, y1 + 190), (x0, y0 + 168), (x1, y1 + 168), BARK, FAIR)
    for side in (-1, 1):
        x = side * 1900
        model.quad((x - 110, 620), (x + 110, 620), (x - 130, -60), (x + 130, -60), STONE, LIT if side > 0 else FAIR)
    return model


def lighthouse():
    """A lighthouse on its rock in the sea. harbour/harbour.c relies on the height of its lantern."""
    model = Model('lighthouse')
    ground = [(-900, -40), (-640, 150, -60), (-260, 240, -160), (240, 250, -160), (620, 120, -60), (880, -40)]
    for i, (a, b) in enumerate(zip(ground, ground[1:])):
        x = (a[0] + b[0]) / 2
        model.face(a, (x, -60, -300), (a[0], -60), STONE, DIM).face(
            a, b, (x, -60, -300), STONE, (LIT, FAIR, LIT, DIM, SHADE)[i]
        )
        model.face(b, (b[0], -60), (x, -60, -300), STONE, SHADE)
    levels = [(230, 190), (620, 168), (1010, 146), (1400, 124), (1790, 104)]
    for i, ((y0, r0), (y1, r1)) in enumerate(zip(levels, levels[1:])):
        material = ROOF if i % 2 == 0 else WALL
        sides = [(-1, 0), (-0.5, -0.87), (0.5, -0.87), (1, 0)]
        for j, ((ax, az), (bx, bz)) in enumerate(zip(sides, sides[1:])):
            model.quad(
                (ax * r1, y1, az * r1),
                (bx * r1, y1, bz * r1),
                (ax * r0, y0, az * r0),
                (bx * r0, y0, bz * r0),
                material,
                (LIT, FAIR, SHADE)[j],
            )
    model.quad((-150, 1820), (150, 1820), (-150, 1780, -40), (150, 1780, -40), STONE, FAIR)
    model.quad((-84, 1990), (84, 1990), (-84, 1820), (84, 1820), BARK, SHADE)
    return model.ridge((0, 2150), (-120, 1985), (20, 1985, -110), (120, 1985), ROOF)


def crane_body():
    model = Model('crane')
    model.ridge((0, 60), (-40, 0, 20), (0, -40), (40, 0, 20), WALL, LIT, FAIR)
    return model.face((6, 20, -90), (0, -10), (-8, 6, -20), WALL, FAIR)


# The models are in the order of the things in assets/course.py.
MODELS = [
    fir('fir', 1080, 520),
    birch(),
    bush(),
    lamp(),
    house(),
    reeds(),
    rock(),
    gate(),
    crane_body(),
    fir('sapling', 640, 330),
    log(),
    lighthouse(),
]


class Boat:
    """The classic paper boat. It turns in every direction, so each face has a front, a normal for the light, and a
    piece of the sheet of music that the boat is folded from."""

    SIZE = 1.45

    def __init__(self):
        stern, bow, left, right = (0, 92, -250), (0, 104, 280), (-128, 50, 10), (128, 50, 10)
        keel = {'l': (-74, -16, 0), 'r': (74, -16, 0), 's': (0, -16, -170), 'b': (0, -16, 190)}
        floor, top = (0, 10, 0), (0, 214, 60)
        tent = {'l': (-60, 40, 50), 'r': (60, 40, 50), 's': (0, 26, -40), 'b': (0, 26, 150)}
        self.faces = []  # corners, normal, corners on the sheet
        for side, rim, low in ((-1, left, keel['l']), (1, right, keel['r'])):
            out = (side, -0.3, 0)
            self.face(out, stern, rim, low)
            self.face(out, stern, low, keel['s'])
            self.face(out, bow, rim, low)
            self.face(out, bow, low, keel['b'])
            self.face((-side, 1, 0), stern, rim, floor)
            self.face((-side, 1, 0), bow, rim, floor)
        for a, b, out in (
            ('l', 's', (-1, 0, -1)),
            ('s', 'r', (1, 0, -1)),
            ('r', 'b', (1, 0, 1)),
            ('b', 'l', (-1, 0, 1)),
        ):
            self.face(out, top, tent[a], tent[b])

    def face(self, outward, a, b, c):
        a, b, c = ((x * self.SIZE, -y * self.SIZE, z * self.SIZE) for x, y, z in (a, b, c))
        u, v = [p - q for p, q in zip(b, a)], [p - q for p, q in zip(c, a)]
        n = [-(u[1] * v[2] - u[2] * v[1]), -(u[2] * v[0] - u[0] * v[2]), -(u[0] * v[1] - u[1] * v[0])]
        length = sum(x * x for x in n) ** 0.5
        if n[0] * outward[0] - n[1] * outward[1] + n[2] * outward[2] < 0:
            b, c, length = c, b, -length
        self.faces.append(((a, b, c), [x / length for x in n]))

    def write(self, file):
        file.write('\nstatic const Fold boat_folds[] = {\n')
        for corners, normal in self.faces:
            points = ', '.join('{%d, %d, %d, 0}' % tuple(round(x) for x in corner) for corner in corners)
            sheet = ', '.join(
                '%d | %d << 8' % (min(63, abs(round(x / 5.5))), min(63, max(0, round(32 + z / 12))))
                for x, y, z in corners
            )
            file.write('    {{%s}, {%d, %d, %d, 0}, {%s}},\n' % (points, *(round(x * 4095) for x in normal), sheet))
        file.write('};\n')


def main():
    scenery, boat = sys.argv[1:3]
    with open(scenery, 'w') as file:
        file.write('/* The scenery; written by assets/models.py. */\n\n')
        for model in MODELS:
            corners = model.corners + [(0, 0, 0)] * (-len(model.corners) % 3)
            file.write(f'static const Vertex {model.name}_corners[] = {{\n')
            file.write(''.join('    {%d, %d, %d, 0},\n' % corner for corner in corners))
            file.write(f'}};\nstatic const Face {model.name}_faces[] = {{\n')
            file.write(''.join('    {%d, %d, %d, %d},\n' % face for face in model.faces))
            file.write('};\n')
        file.write('\nstatic const Model MODELS[] = {\n')
        for model in MODELS:
            corners = (len(model.corners) + 2) // 3
            file.write(f'    {{{model.name}_corners, {model.name}_faces, {corners}, {len(model.faces)}}},\n')
        file.write('};\n')
    with open(boat, 'w') as file:
        file.write('/* The paper boat; written by assets/models.py. */\n')
        Boat().write(file)


main()
