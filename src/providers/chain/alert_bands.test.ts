import { expect, test } from "vitest";
import { AlertBands, type BandName, bandNames } from "./alert_bands.ts";

type Step = ["activate" | "deactivate", BandName] | ["setRange", BandName, number, number];

/** "120-150 90-120 60-90 30-60 0-30", from the top; "-" is one that is off. */
function after(...steps: Step[]): string {
  const bands = new AlertBands();
  for (const [what, ...given] of steps) (bands[what] as (...given: unknown[]) => void)(...given);
  return bandNames
    .map((name) => bands.of(name))
    .map(({ enabled, min, max }) => (enabled ? `${min}-${max}` : "-"))
    .join(" ");
}

test.each<[string, Step[], string]>([
  ["the band below gives way", [["setRange", "orange1", 80, 120]], "120-150 80-120 60-80 30-60 0-30"],
  ["but not below 20 s", [["setRange", "orange1", 70, 120]], "120-150 80-120 60-80 30-60 0-30"],
  ["nor does the band above", [["setRange", "orange1", 90, 140]], "130-150 90-130 60-90 30-60 0-30"],
  ["the top band has nothing above", [["setRange", "green2", 100, 150]], "110-150 90-110 60-90 30-60 0-30"],
  ["the lowest begins at 0", [["setRange", "red2", 10, 50]], "120-150 90-120 60-90 40-60 0-40"],
  ["an edge stops 20 s before the other", [["setRange", "red1", 30, 45]], "120-150 90-120 50-90 30-50 0-30"],
  ["the one below takes over", [["deactivate", "orange2"]], "120-150 90-120 - 30-90 0-30"],
  [
    "and gives 20 s back",
    [
      ["deactivate", "orange2"],
      ["activate", "orange2"],
    ],
    "120-150 90-120 70-90 30-70 0-30",
  ],
  [
    "nobody below is wide enough",
    [
      ["deactivate", "green2"],
      ["activate", "green2"],
    ],
    "120-180 90-120 60-90 30-60 0-30",
  ],
  [
    "without one below, the one above does both",
    [
      ["deactivate", "red2"],
      ["activate", "red2"],
    ],
    "120-150 90-120 60-90 20-60 0-20",
  ],
  ["switched on twice", [["activate", "orange1"]], "140-170 90-140 60-90 30-60 0-30"],
  [
    "alone, then joined",
    [...bandNames.map((name): Step => ["deactivate", name]), ["activate", "red1"], ["activate", "orange1"]],
    "- 40-60 - 0-40 -",
  ],
])("%s", (_, steps, expected) => expect(after(...steps)).toBe(expected));

test("whatever the player does, the bands that are on stay stacked and wide enough", () => {
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const bands = new AlertBands();
  for (let step = 0; step < 3000; step++) {
    const name = bandNames[random(5)]!;
    const { enabled, min, max } = bands.of(name);
    if (random(4) === 0) enabled ? bands.deactivate(name) : bands.activate(name);
    else if (enabled && random(2)) bands.setRange(name, Math.min(random(28) * 10, max), max);
    else if (enabled) bands.setRange(name, min, Math.max(random(28) * 10, min));
    const stack = bandNames.map((one) => bands.of(one)).filter((band) => band.enabled);
    const faults = stack.filter((band, at) => band.min !== (stack[at + 1]?.max ?? 0) || band.max - band.min < 20);
    expect({ step, name, faults, top: (stack[0]?.max ?? 0) <= 270 }).toEqual({ step, name, faults: [], top: true });
  }
});
