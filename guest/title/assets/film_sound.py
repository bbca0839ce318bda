"""Plays the film's music on the game's own instruments: film_sound.py FILM.WAV"""
import math
import sys

import film
import sounds
from adpcm import write_wav
from song import pitch

RATE = 18900
PICTURES_END = film.END / film.RATE
LENGTH = PICTURES_END + 0.3


class Mixer:
    def __init__(self):
        count = int(LENGTH * RATE)
        self.sides = [[0.0] * count, [0.0] * count]
        self.sounds = sounds.make_all()

    def play(self, name, when, tone=None, volume=0.3, pan=0.5, length=1.2, swell=0.005):
        samples, frequency, looped, loudness, _ = self.sounds[name]
        speed = sounds.RATE / RATE
        if tone is not None:
            wanted = pitch(tone) if isinstance(tone, str) else tone
            speed *= 2 ** ((wanted - sounds.pitch_of(frequency)) / 12)
        peak = max(abs(s) for s in samples)
        left, right = (volume / peak * math.cos(pan * math.pi / 2), volume / peak * math.sin(pan * math.pi / 2))
        start, count, size = int(when * RATE), int(length * RATE), len(samples)
        if not looped:
            count = min(count, int((size - 1) / speed))
        for i in range(min(count, len(self.sides[0]) - start)):
            value = samples[int(i * speed) % size] * min(1, i / (swell * RATE), (count - i) / (0.3 * RATE))
            self.sides[0][start + i] += value * left
            self.sides[1][start + i] += value * right

    def echo(self, seconds=0.31, strength=0.32):
        """Adds echoes that alternate between left and right, as if across water."""
        delay = int(seconds * RATE)
        a, b = self.sides
        for i in range(delay, len(a)):
            a[i], b[i] = a[i] + b[i - delay] * strength, b[i] + a[i - delay] * strength

    def fade(self, end, seconds=0.6):
        for side in self.sides:
            for i in range(int((end - seconds) * RATE), len(side)):
                side[i] *= max(0, end - i / RATE) / seconds


def main():
    mixer = Mixer()
    frame = lambda number: number / film.RATE
    play = mixer.play
    play('river', 0, volume=0.05, length=LENGTH, swell=1)

    for tone in ('E3', 'B3', 'G4'):
        play('strings', 0.1, tone, 0.09, 0.5, 2.0, 0.6)
    for i, tone in enumerate(('B5', 'G5', 'F#5')):
        play('bell', 0.35 + i * 0.42, tone, 0.22, 0.6)
    play('whoosh', frame(22), volume=0.2, pan=0.65)
    play('drum', frame(24), volume=0.4)
    for tone in ('E2', 'C4', 'G4'):
        play('strings', frame(25), tone, 0.08, 0.5, 2.4, 0.5)
    play('bell', frame(40), 'E5', 0.14, 0.3)

    fold = frame(film.FOLDING)
    for i, tone in enumerate('G3 D4 B4 G4 D5 B4 C4 G4 E5 C5 G4 E5 D4 A4 F#5 D5'.split()):
        play('harp', fold + 0.1 + i * 0.262, tone, 0.2 + 0.06 * (i % 3 == 0), 0.3 + 0.4 * (i % 2), 1.0)
    for i, tone in enumerate(('G2', 'C3', 'D3')):
        play('bass', fold + 0.1 + i * 1.572, tone, 0.2, 0.5, 1.4)
    for number in (12, 25, 39, 51):
        play('paper', fold + frame(number), volume=0.26, pan=0.6)

    launch = frame(film.LAUNCH)
    play('harp', launch + 0.3, 'G5', 0.16)
    play('splash', launch + frame(18), volume=0.14, pan=0.4)
    beat = 0.245
    start = launch + frame(18) + 0.1
    at = 0
    for tone, length in (('B4', 2), ('D5', 1), ('G5', 3), ('F#5', 2), ('E5', 1), ('D5', 1), ('G5', 4)):
        play('bell', start + at * beat, tone, 0.3, 0.5, 1.6)
        at += length
    for i, tone in enumerate('G3 D4 G4 B4 G4 D4 E3 B3 E4 G4 D4 A4 G3'.split()):
        play('harp', start + i * beat, tone, 0.14, 0.35 + 0.025 * i, 1.0)
    for when, tones in ((0, ('G3', 'B3', 'D4')), (6 * beat, ('G3', 'B3', 'E4'))):
        for tone in tones:
            play('strings', start + when, tone, 0.07, 0.5, 2.2, 0.4)
    mixer.echo()
    mixer.fade(PICTURES_END)  # the film's sound ends with its pictures
    mixed = [value for pair in zip(*mixer.sides) for value in pair]
    write_wav(sys.argv[1], sounds.level(mixed, 0.85), RATE, 2)


main()
