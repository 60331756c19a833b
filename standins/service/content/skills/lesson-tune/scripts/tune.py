#!/usr/bin/env python3
"""Play numbered notation into a WAV file."""
import argparse
import array
import math
import re
import wave

RATE = 44100
STEPS = {"1": 0, "2": 2, "3": 4, "4": 5, "5": 7, "6": 9, "7": 11}


def notes(score):
    for word in score.replace("|", " ").split():
        match = re.fullmatch(r"([0-7])(['’,]*)([-_]*)", word)
        if not match:
            raise SystemExit(f"看不懂的音符：{word}")
        degree, octaves, length = match.groups()
        beats = (1 + length.count("-")) / 2 ** length.count("_")
        if degree == "0":
            yield 0, beats
            continue
        octave = sum(-1 if sign == "," else 1 for sign in octaves)
        yield 261.63 * 2 ** (STEPS[degree] / 12 + octave), beats


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("score")
    parser.add_argument("--tempo", type=float, default=108)
    parser.add_argument("--out", default="tune.wav")
    options = parser.parse_args()
    samples = array.array("h")
    for frequency, beats in notes(options.score):
        count = int(RATE * 60 / options.tempo * beats)
        for index in range(count):
            fade = min(1, index / 400) * math.exp(-3 * index / count) * min(1, (count - index) / 400)
            angle = 2 * math.pi * frequency * index / RATE
            samples.append(int(11000 * fade * (math.sin(angle) + 0.35 * math.sin(2 * angle) + 0.12 * math.sin(3 * angle))))
    with wave.open(options.out, "wb") as file:
        file.setnchannels(1)
        file.setsampwidth(2)
        file.setframerate(RATE)
        file.writeframes(samples.tobytes())
    print(f"已写入 {options.out}，{len(samples) / RATE:.1f} 秒")


if __name__ == "__main__":
    main()
