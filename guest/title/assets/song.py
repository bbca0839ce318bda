"""The song, a barcarolle in 6/8. The river is its staff: one eighth note is one row of the river. If this file is run
with a file name, it writes the music for the program.

A bar is written as notes with their lengths in eighths, such as "B4:2 D5:1 G5:3". A rest is "-:6"."""

import sys

EIGHTHS_A_BAR = 6

PITCHES = {'C': 0, 'D': 2, 'E': 4, 'F': 5, 'G': 7, 'A': 9, 'B': 11}


def pitch(name):
    """Returns the pitch of a note such as 'F#4' in semitones. C4 is 60."""
    return 12 * (int(name[-1]) + 1) + PITCHES[name[0]] + name.count('#') - name[1:].count('b')


def notes(text, start=0, up=0):
    """Returns the notes as tuples (when, pitch, length), in eighths."""
    result, at = [], start
    for bar in text.split('|'):
        begin = at
        for token in bar.split():
            name, length = token.split(':')
            if name != '-':
                result.append((at, pitch(name) + up, float(length)))
            at += float(length)
        assert at - begin == EIGHTHS_A_BAR, bar
    return result


# ---- Tunes, four bars a line, with their chords ----

EVENING = [
    ('B4:2 D5:1 G5:3 | F#5:2 E5:1 D5:3 | E5:2 D5:1 C5:2 B4:1 | A4:3 D5:3', 'G Em C D'),
    ('B4:2 D5:1 G5:3 | A5:2 G5:1 F#5:3 | E5:2 C5:1 B4:2 A4:1 | G4:6', 'G Bm Am G'),
    ('C5:2 E5:1 G5:2 E5:1 | D5:3 B4:3 | C5:2 D5:1 E5:2 C5:1 | A4:3 -:3', 'C G Am D'),
    ('C5:2 E5:1 A5:3 | G5:2 D5:1 B4:3 | C5:2 E5:1 D5:2 F#4:1 | G4:6', 'C G Am G'),
]
NIGHT = [
    ('E5:3 B4:3 | C5:2 B4:1 A4:3 | F#4:2 A4:1 D5:2 C5:1 | B4:6', 'Em Am D G'),
    ('E5:2 F#5:1 G5:3 | E5:2 D5:1 C5:3 | C5:2 A4:1 B4:2 D#5:1 | E5:6', 'Em C B Em'),
    ('G5:2 F#5:1 E5:2 B4:1 | D5:2 C5:1 A4:3 | B4:2 C5:1 D5:2 G4:1 | F#4:3 B4:3', 'Em Am G B'),
    ('C5:2 E5:1 G5:2 E5:1 | D5:2 B4:1 G4:3 | A4:2 C5:1 B4:2 A4:1 | G4:3 E4:3', 'C G B Em'),
]
# The evening's tune again, a whole tone higher and with more notes.
DAWN = [
    ('B4:1 C5:1 D5:1 G5:3 | F#5:1 G5:1 E5:1 D5:3 | E5:1 F#5:1 D5:1 C5:1 D5:1 B4:1 | A4:2 B4:1 D5:3', 'G Em C D'),
    ('B4:1 C5:1 D5:1 G5:2 B5:1 | A5:2 G5:1 F#5:3 | E5:1 D5:1 C5:1 B4:2 A4:1 | G4:3 D5:3', 'G Bm Am G'),
    ('C5:1 D5:1 E5:1 G5:2 E5:1 | D5:2 C5:1 B4:3 | C5:1 B4:1 C5:1 E5:2 C5:1 | A4:2 D5:1 F#5:3', 'C G Am D'),
    ('G5:2 E5:1 A5:3 | G5:1 F#5:1 D5:1 B4:3 | C5:1 D5:1 E5:1 D5:2 F#4:1 | G4:6', 'C G Am G'),
]

CHORDS = {
    'G': 'G2 D3 B3',
    'Em': 'E2 B2 G3',
    'C': 'C3 G3 E4',
    'D': 'D3 A3 F#4',
    'Bm': 'B2 F#3 D4',
    'Am': 'A2 E3 C4',
    'B': 'B2 F#3 D#4',
}


class Verse:
    """A verse of the song. `lines` names the tune's lines in the order in which they are sung."""

    def __init__(self, name, tune, lines, up, start):
        self.name, self.up, self.start = name, up, start
        self.melody, self.chords = [], []
        at = start
        for line in lines:
            text, chords = tune[line]
            self.melody += notes(text, at, up)
            for i, chord in enumerate(chords.split()):
                self.chords.append((at + i * EIGHTHS_A_BAR, [pitch(n) + up for n in CHORDS[chord].split()]))
            at += 4 * EIGHTHS_A_BAR
        self.end = at


LEAD_IN = 4 * EIGHTHS_A_BAR  # before the first verse
INTERLUDE = 2 * EIGHTHS_A_BAR  # between verses

evening = Verse('evening', EVENING, [0, 1, 2, 3, 0, 1], 0, LEAD_IN)
night = Verse('night', NIGHT, [0, 1, 2, 3, 0, 1], 0, evening.end + INTERLUDE)
dawn = Verse('dawn', DAWN, [0, 1, 2, 3, 0, 1], 2, night.end + INTERLUDE)
VERSES = [evening, night, dawn]
END = dawn.end + 2 * EIGHTHS_A_BAR
MELODY = [note for verse in VERSES for note in verse.melody]


# ---- What plays beneath the tune ----

PARTS = 8  # parts per eighth note; the program times events in these parts
LAYERS = ALWAYS, SECOND, THIRD = 0, 1, 2  # SECOND and THIRD join when the player sings well


class Score:
    """A list of events as the program plays them: (when, length, sound, pitch, volume, pan, layer)."""

    def __init__(self):
        self.events = []

    def play(self, when, length, sound, pitch, volume, pan=64, layer=ALWAYS):
        self.events.append(
            (round(when * PARTS), min(255, max(1, round(length * PARTS))), sound, pitch, volume, pan, layer)
        )

    def harp(self, when, chord, volume=50):
        """Plays the chord up and down, once per bar."""
        tones = [chord[0] + 12, chord[1] + 12, chord[2], chord[0] + 24, chord[2], chord[1] + 12]
        for i, tone in enumerate(tones):
            self.play(when + i, 4, 'harp', tone, volume + (12 if i in (0, 3) else 0) - 4 * (i == 5), 34 + 12 * i)

    def bass(self, when, chord, volume=70, twice=False):
        self.play(when, 3 if twice else 5.5, 'bass', chord[0], volume)
        if twice:
            self.play(when + 3, 2.6, 'bass', chord[1] - 12 if chord[1] - 12 > 38 else chord[1], volume - 14)

    def strings(self, when, chord, volume=34, layer=ALWAYS):
        for i, tone in enumerate((chord[0] + 12, chord[1] + 12, chord[2] + 12)):
            self.play(when, 6, 'strings', tone, volume, 30 + i * 34, layer)

    def beat(self, when, layer):
        for i in range(6):
            self.play(when + i, 1, 'shaker', 0, (30, 12, 16, 24, 12, 18)[i], 90, layer)
        self.play(when, 2, 'drum', 0, 50, 56, layer)
        self.play(when + 3, 2, 'drum', 5, 26, 72, layer)


def chord(name, up=0):
    return [pitch(n) + up for n in CHORDS[name].split()]


def accompany(score, verse):
    for bar, (when, tones) in enumerate(verse.chords):
        if verse is night:
            score.strings(when, tones, 30)
            score.bass(when, tones, 62)
            if bar % 2:
                score.play(when + 4, 4, 'bell', tones[2] + 24, 22, 96)
                score.play(when + 5, 4, 'bell', tones[1] + 24, 14, 34)
            for i in (0, 2, 3, 5):
                score.play(
                    when + i,
                    4,
                    'harp',
                    (tones[0] + 12, 0, tones[1] + 12, tones[2], 0, tones[1] + 12)[i],
                    34,
                    40 + 10 * i,
                    SECOND,
                )
            score.play(when, 5, 'flute', tones[2] + 12, 22, 84, THIRD)
        else:
            score.harp(when, tones, 46 if verse is evening else 50)
            score.bass(when, tones, 72, verse is dawn)
            score.beat(when, SECOND if verse is evening else ALWAYS)
            score.strings(when, tones, 26, THIRD if verse is evening else SECOND)
            if verse is dawn:
                score.play(when, 3, 'flute', tones[2] + 12, 30, 90, THIRD)
                score.play(when + 3, 2.6, 'flute', tones[1] + 24 if bar % 2 else tones[2] + 12, 26, 90, THIRD)


def bridge(score, when, names, up=0, soft=0):
    for i, name in enumerate(names.split()):
        tones = chord(name, up)
        score.harp(when + i * EIGHTHS_A_BAR, tones, 48 - soft)
        score.bass(when + i * EIGHTHS_A_BAR, tones, 64 - soft)
        score.strings(when + i * EIGHTHS_A_BAR, tones, 24)


def sing(score, melody, sound, volume, pan=64, at=0):
    for when, tone, length in melody:
        score.play(when + at, length * 0.95, sound, tone, volume, pan)


def river_song():
    score = Score()
    bridge(score, 0, 'G C G D', soft=8)
    bridge(score, evening.end, 'G B')
    bridge(score, night.end, 'Em D', up=2)
    for verse in VERSES:
        accompany(score, verse)
    bridge(score, dawn.end, 'C G', up=2)
    return score, END


def title_song():
    """Returns the evening's tune as a music box plays it."""
    score = Score()
    bridge(score, 0, 'G C', soft=16)
    at = 2 * EIGHTHS_A_BAR
    for line in (0, 1, 2, 3):
        text, chords = EVENING[line]
        sing(score, notes(text), 'bell', 74, 64, at)
        for i, name in enumerate(chords.split()):
            tones = chord(name)
            score.harp(at + i * EIGHTHS_A_BAR, tones, 30)
            score.strings(at + i * EIGHTHS_A_BAR, tones, 18)
            score.play(at + i * EIGHTHS_A_BAR, 5.5, 'bass', tones[0], 46)
        at += 4 * EIGHTHS_A_BAR
    return score, at


def harbour_song():
    """Returns the song of the harbour, in which everybody sings the first lines once more."""
    score = Score()
    at = 0
    for turn, line in enumerate((2, 3, 0, 1)):
        text, chords = EVENING[line]
        melody = notes(text, 0, 2)
        sing(score, melody, 'flute' if turn < 2 else 'bell', 50 if turn < 2 else 70, 80, at)
        if turn >= 2:
            sing(score, [(w, p - 12, l) for w, p, l in melody], 'flute', 34, 40, at)
        for i, name in enumerate(chords.split()):
            tones = chord(name, 2)
            score.harp(at + i * EIGHTHS_A_BAR, tones, 38)
            score.strings(at + i * EIGHTHS_A_BAR, tones, 26)
            score.bass(at + i * EIGHTHS_A_BAR, tones, 56)
        at += 4 * EIGHTHS_A_BAR
    return score, at


SONGS = {'title': title_song, 'river': river_song, 'harbour': harbour_song}


def main():
    with open(sys.argv[1], 'w') as file:
        file.write('/* The music; written by assets/song.py. */\n\n')
        ends = []
        for name, compose in SONGS.items():
            score, end = compose()
            file.write(f'static const Note {name}_notes[] = {{\n')
            for when, length, sound, tone, volume, pan, layer in sorted(score.events):
                file.write(f'    {{{when}, {length}, SOUND_{sound.upper()}, {tone}, {volume}, {pan}, {layer}}},\n')
            file.write('    {0xFFFF}};\n')
            ends.append(f'    {{{name}_notes, {end * PARTS}}},\n')
        file.write('\nstatic const Song s_songs[] = {\n' + ''.join(ends) + '};\n')


if __name__ == '__main__':
    main()
