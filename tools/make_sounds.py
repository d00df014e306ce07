#!/usr/bin/python3
"""Synthesises every effect of content/sounds: marimba, wood, bubbles and soft noise, all notes from C D E G A.

Wants the Debian packages python3-numpy and vorbis-tools.
Use: tools/make_sounds.py [name ...]     (no name: all of them; prints length, peak, loudness and leading silence)
"""
import shutil, subprocess, sys, wave
from pathlib import Path

try:
    import numpy as np
except ImportError:
    np = None
if not np or not shutil.which("oggenc"):
    sys.exit("tools/make_sounds.py needs two packages: apt-get install python3-numpy vorbis-tools")

OUT = Path(__file__).resolve().parent.parent / "content/sounds"
RATE = 44100
NOTES = dict(C=0, D=2, E=4, G=7, A=9)


def hz(note):                                   # "C5"
    return 440 * 2 ** ((NOTES[note[0]] - 9) / 12 + int(note[1]) - 4)


def clock(seconds):
    return np.arange(int(seconds * RATE)) / RATE


def fade(t, attack, decay):
    """Rises within `attack` seconds, has fallen to a third after `decay`."""
    return np.minimum(t / attack, 1) ** .7 * np.exp(-t / decay)


def tone(frequency, t, partials):
    """partials: (ratio, level, decay); frequency may move."""
    phase = 2 * np.pi * np.cumsum(np.broadcast_to(frequency, t.shape)) / RATE
    return sum(level * np.sin(ratio * phase) * fade(t, .002, decay) for ratio, level, decay in partials)


def marimba(note, decay=.16):
    return tone(hz(note), clock(decay * 6), [(1, 1, decay), (3.93, .16, decay * .3), (9.6, .03, decay * .1)])


def bell(note, decay=.2):
    return tone(hz(note), clock(decay * 6), [(1, 1, decay), (2, .22, decay * .6), (3.01, .07, decay * .3)])


def wood(frequency, decay=.03):
    return tone(frequency, clock(decay * 8), [(1, 1, decay), (2.57, .45, decay * .6), (4.6, .14, decay * .35)])


def bubble(low, high, seconds, decay=.4):
    """A drop of sound that slides from low to high; decay as part of its length."""
    t = clock(seconds)
    return tone(low * (high / low) ** np.sqrt(t / seconds), t, [(1, 1, seconds * decay), (2, .12, seconds * decay * .6)])


def band(sound, low, high):
    """Keeps low..high Hz, with soft shoulders."""
    f = np.fft.rfftfreq(len(sound) * 2, 1 / RATE) + 1e-9
    keep = 1 / (1 + (low / f) ** 4) / (1 + (f / high) ** 4)
    return np.fft.irfft(np.fft.rfft(sound, len(sound) * 2) * keep)[:len(sound)]


def noise(seconds, low, high, attack=.002, decay=.05, seed=1):
    t = clock(seconds)
    sound = band(np.random.default_rng(seed).standard_normal(len(t)), low, high)
    return sound / np.abs(sound).max() * fade(t, attack, decay)


def spring(low, high, seconds):
    t = clock(seconds)
    wobble = 1 + .12 * np.sin(2 * np.pi * 15 * t) * np.exp(-t / (seconds * .4))
    return tone((low + (high - low) * t / seconds) * wobble, t, [(1, 1, seconds * .3), (2, .4, seconds * .2), (3, .15, seconds * .12)])


def mix(*parts):
    """parts: (start in seconds, level, sound)."""
    out = np.zeros(max(int(start * RATE) + len(sound) for start, _, sound in parts))
    for start, level, sound in parts:
        end = min(int(.03 * RATE), len(sound) // 4)         # no part may stop with a click
        sound[-end:] *= np.cos(np.linspace(0, np.pi / 2, end)) ** 2
        out[int(start * RATE):int(start * RATE) + len(sound)] += level * sound
    return out


def run(notes, gap, play=marimba, levels=None, **how):
    return [(i * gap, levels[i] if levels else 1, play(note, **how)) for i, note in enumerate(notes.split())]


def room(sound, level=.12, decay=.07):
    """A small warm room."""
    t = clock(decay * 5)
    echo = band(np.random.default_rng(5).standard_normal(len(t)) * np.exp(-t / decay), 200, 3500)
    echo /= np.sqrt((echo ** 2).sum())
    size = len(sound) + len(echo)
    wet = np.fft.irfft(np.fft.rfft(sound, size * 2) * np.fft.rfft(echo, size * 2))[:size]
    return np.pad(sound, (0, len(echo))) + level * wet


# name -> (loudness in dB against the others, sound). What is heard most often is softest.
EFFECTS = {
    "Click": (-5, lambda: mix((0, 1, wood(640, .012)), (0, .5, bubble(500, 760, .05)))),
    "Popup": (-3, lambda: room(mix((0, 1, bubble(290, 640, .10)), (.05, .45, marimba("G5", .07))), .08)),
    "Collect": (-5, lambda: mix((0, 1, tone(hz("E5") * (1 + .12 * np.exp(-clock(.11) / .006)), clock(.11),
                                            [(1, 1, .022), (2, .14, .012), (3.93, .04, .006)])))),
    "BucketMove": (-2, lambda: mix((0, 1, wood(392, .022)), (0, .8, bubble(300, 590, .16)))),
    "BucketLand": (-6, lambda: mix((0, 1, wood(262, .02)), (0, .4, bubble(330, 250, .07)))),
    "BucketClose": (-3, lambda: mix((0, 1, wood(330, .028)), (.012, .5, wood(494, .02)), (.01, .5, marimba("G4", .07)))),
    "FullArea": (-2, lambda: mix((0, 1, wood(262, .035)), (0, .5, bubble(300, 250, .09)), (.1, .8, wood(220, .045)),
                                 (.1, .5, bubble(260, 196, .12)))),
    "BucketDestroy": (-4, lambda: room(mix((0, .8, bubble(260, 780, .09)), *[(s + .03, v, n) for s, v, n in
                                                                          run("C5 G5 E6", .045, levels=[.9, .8, .45])]))),
    "Collect Coin": (-3, lambda: room(mix(*run("A5 D6", .06, bell, [.7, 1], decay=.09)), .08)),
    "Booster Use": (0, lambda: room(mix(*run("C5 E5 G5 C6", .055, levels=[.8, .8, .9, 1]), (.165, .25, bell("G6", .15))))),
    "ToggleOn": (-3, lambda: mix((0, .8, wood(520, .012)), *run("D5 A5", .05, levels=[.6, .9], decay=.06))),
    "ToggleOff": (-3, lambda: mix((0, .8, wood(420, .012)), *run("A5 D5", .05, levels=[.6, .9], decay=.06))),
    "Unlock": (-1, lambda: room(mix((0, .9, wood(700, .012)), (.05, 1, wood(480, .018)),
                                    *[(s + .09, v, n) for s, v, n in run("G5 C6", .07, levels=[.7, .8], decay=.12)]))),
    "LockDisapear": (-2, lambda: room(mix((0, .9, bubble(420, 1050, .18)), (.12, .4, bell("A5", .1)), (.17, .3, bell("E6", .1))))),
    "Chain": (-2, lambda: room(mix(*[(i * .038 + .006 * (i % 2), .9 - .1 * i, wood(f, .02))
                                     for i, f in enumerate([880, 1175, 784, 1047, 880, 659])]), .1)),
    "BoxingBox": (-3, lambda: mix((0, .7, spring(240, 420, .3)), (.05, 1, bubble(240, 110, .14)), (.05, .35, noise(.1, 150, 1200, decay=.03)))),
    "Success": (1, lambda: room(mix(*run("C5 E5 G5", .1, levels=[.8, .8, .85], decay=.2),
                                    *[(.32 + .012 * i, v, marimba(n, .35)) for i, (n, v) in
                                      enumerate([("C5", .6), ("G5", .7), ("C6", .9), ("E6", .6)])],
                                    (.44, .18, bell("G6", .3)), (.52, .14, bell("C7", .3))), .18, .12)),
    "error": (-2, lambda: mix(*run("E4 D4", .12, levels=[.9, 1], decay=.07), (0, .4, wood(330, .02)), (.12, .4, wood(294, .02)))),
    "ShuffleSound": (-1, lambda: room(mix(*[(i * .05 + .008 * (i % 3), .55 + .05 * i, wood(hz(n), .018)) for i, n in
                                           enumerate("C5 G5 D5 A5 E5 C6 G5 D6".split())],
                                         (0, .3, noise(.5, 500, 2600, .15, .14))), .1)),
    "SendboxSpring": (-1, lambda: spring(200, 400, .42)),
    "SendboxButton": (-2, lambda: mix((0, 1, wood(300, .02)), (0, .5, bubble(360, 240, .06)), (.085, .6, wood(440, .014)))),
    "PinOut": (-2, lambda: mix((0, .4, noise(.05, 800, 3000, .01, .03)), (.025, 1, bubble(340, 980, .09)), (.07, .3, marimba("D6", .05)))),
    "PickerSound": (-2, lambda: room(mix((0, .6, bubble(260, 620, .16, .6)), *run("C5 D5 G5", .05, levels=[.5, .6, .9], decay=.08)), .08)),
    "IceBreak": (-1, lambda: room(mix((0, .7, noise(.12, 900, 4200, decay=.022)), (0, .7, wood(620, .02)),
                                     *[(.01 + s, v, bell(n, .07)) for s, v, n in
                                       [(0, .6, "C6"), (.03, .5, "G6"), (.055, .45, "D6"), (.1, .35, "A6"), (.15, .25, "E6")]]), .1)),
    "Fail": (-2, lambda: room(mix(*run("G4 E4 D4", .15, levels=[.9, .9, .9], decay=.16), (.47, 1, marimba("C4", .3)),
                                 (.47, .5, marimba("G4", .25))), .15, .1)),
    "Elevator": (-3, lambda: mix((0, .8, tone(np.interp(clock(.5), [0, .4], [hz("C4"), hz("G4")]), clock(.5),
                                             [(1, 1, .4), (2, .35, .4), (3, .12, .3)]) * np.interp(clock(.5), [0, .05, .35, .5], [0, 1, .7, 0])),
                                 (.38, .7, marimba("E5", .1)))),
    "Curtain": (-3, lambda: mix((0, 1, noise(.5, 400, 2400, .12, .12)), (.02, .3, bubble(230, 520, .36, .6)), (.33, .35, wood(523, .02)))),
    "CrateHit": (-1, lambda: mix((0, 1, wood(230, .035)), (0, .6, wood(392, .02)), (0, .3, noise(.06, 300, 1800, decay=.012)))),
    "CrateBreak": (0, lambda: room(mix((0, .5, noise(.2, 250, 2200, decay=.04)), *[(s, v, wood(f, .03)) for s, v, f in
                                       [(0, 1, 210), (.02, .7, 392), (.055, .6, 330), (.1, .5, 523), (.15, .35, 440), (.21, .25, 587)]]), .08)),
    "CandyBite": (-2, lambda: mix((0, 1, wood(560, .012)), (0, .5, noise(.05, 1200, 5200, decay=.012)), (.03, .7, wood(430, .016)), (.045, .35, noise(.07, 700, 3600, decay=.02)))),
    "CandyPop": (-1, lambda: room(mix((0, .45, noise(.14, 1500, 6000, .01, .04)), (.05, 1, bubble(300, 900, .1)), *[(s + .09, v, n) for s, v, n in
                                      run("E5 A5", .055, levels=[.5, .6], decay=.09)]), .08)),
    "ColorBoxOrbSpawn": (-3, lambda: room(mix(*run("G5 A5 C6", .05, bell, [.5, .6, .8], decay=.1), (0, .4, bubble(400, 800, .16, .6))))),
    "ColorBoxOrbTouch": (-3, lambda: room(mix((0, 1, bubble(430, 880, .08)), (.035, .5, bell("E5", .1))), .1)),
    "CarrierActivate": (-2, lambda: mix((0, .9, wood(350, .02)), (.02, .6, spring(262, 392, .3)), (.22, .5, marimba("G5", .07)))),
    "BombExplode": (2, lambda: room(mix((0, 1, tone(45 + 190 * np.exp(-clock(.6) / .07), clock(.6), [(1, 1, .16), (2, .5, .1), (3, .3, .06)])),
                                        (0, .8, noise(.6, 90, 1100, decay=.1)), (0, .5, wood(260, .04))), .15, .12)),
}


def loudness(sound):
    """The loudest 60 ms roughly as the ear weighs them, in dB."""
    f = np.fft.rfftfreq(len(sound) * 2, 1 / RATE) + 1e-9
    ear = (12194 ** 2 * f ** 4 / ((f ** 2 + 20.6 ** 2) * np.sqrt((f ** 2 + 107.7 ** 2) * (f ** 2 + 737.9 ** 2)) * (f ** 2 + 12194 ** 2))) ** .6
    heard = np.fft.irfft(np.fft.rfft(sound, len(sound) * 2) * ear)[:len(sound)]
    power = np.convolve(heard ** 2, np.ones(int(.06 * RATE)) / (.06 * RATE))
    return 10 * np.log10(power.max())


def master(sound, level):
    sound = band(sound, 70, 7500)
    sound /= np.abs(sound).max()
    heard = np.flatnonzero(np.abs(sound) > .002)
    sound = sound[max(heard[0] - 20, 0):heard[-1]]
    out = min(int(.03 * RATE), len(sound) // 3)
    sound[-out:] *= np.cos(np.linspace(0, np.pi / 2, out)) ** 2
    sound[:20] *= np.linspace(0, 1, 20)
    sound -= sound.mean() * np.hanning(len(sound)) * 2
    sound *= 10 ** ((-18 + level - loudness(sound)) / 20)
    return np.tanh(sound * 1.05) / 1.05 if np.abs(sound).max() > .7 else sound


if __name__ == "__main__":
    OUT.mkdir(parents=True, exist_ok=True)
    for name in sys.argv[1:] or EFFECTS:
        level, make = EFFECTS[name]
        sound = master(make(), level)
        file = OUT / (name.lower().replace(" ", "_") + ".ogg")
        with wave.open(str(file.with_suffix(".wav")), "wb") as out:
            out.setparams((1, 2, RATE, 0, "NONE", ""))
            out.writeframes((sound * 32767).round().astype("<i2").tobytes())
        subprocess.run(["oggenc", "-Q", "-q", "4", "-s", "1", "-o", file, file.with_suffix(".wav")], check=True)
        file.with_suffix(".wav").unlink()
        start = np.flatnonzero(np.abs(sound) > np.abs(sound).max() * .1)[0] / RATE * 1000
        print(f"{name:18}{len(sound) / RATE:6.2f} s  peak {np.abs(sound).max():.2f}  {loudness(sound):6.1f} dB  "
              f"DC {sound.mean():+.5f}  starts after {start:4.1f} ms  {file.stat().st_size / 1024:5.1f} KB")
