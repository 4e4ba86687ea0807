/*
 * Runs band edits against `AlertBands` in two ways. The table test replays short step lists
 * through `applySteps`, starting from fresh default bands in each case, and compares all five
 * ranges as one text. The last test makes thousands of pseudo-random edits to a single instance
 * and checks the rules after each edit, so states that build up over many edits are covered too.
 */
import { expect, test } from "vitest";
import { type AlertBandName, AlertBands, alertBandNames } from "./alert_bands.ts";

/**
 * A method name of `AlertBands`, then its arguments. No step passes `movesNeighbours`, so its
 * default of true applies and the neighbours follow.
 */
type BandStep = ["enableBand" | "disableBand", AlertBandName] | ["setBandRange", AlertBandName, number, number];

/**
 * Applies these steps to the default bands. Returns the ranges from the top, such as "120-150 90-120 60-90 30-60 0-30",
 * with "-" for a disabled band.
 */
function applySteps(...steps: BandStep[]): string {
  const bands = new AlertBands();
  // The cast is needed because the loop loses the link between a method name and its arguments.
  // Call the method directly on `bands`: it isn't bound, so a detached copy would lose `this`.
  for (const [methodName, ...given] of steps) (bands[methodName] as (...given: unknown[]) => void)(...given);
  return alertBandNames
    .map((name) => bands.getBand(name))
    .map(({ enabled, min, max }) => (enabled ? `${min}-${max}` : "-"))
    .join(" ");
}

// For example, dragging `orange1` to 70-120 would leave `orange2` only 60-70. That band stops at
// 60-80, which pushes the start of `orange1` back to 80.
test.each<[string, BandStep[], string]>([
  ["shrinks the band below", [["setBandRange", "orange1", 80, 120]], "120-150 80-120 60-80 30-60 0-30"],
  [
    "keeps the band below at least 20 s wide",
    [["setBandRange", "orange1", 70, 120]],
    "120-150 80-120 60-80 30-60 0-30",
  ],
  [
    "keeps the band above at least 20 s wide",
    [["setBandRange", "orange1", 90, 140]],
    "130-150 90-130 60-90 30-60 0-30",
  ],
  [
    "doesn't shrink the band below the top one too far",
    [["setBandRange", "green2", 100, 150]],
    "110-150 90-110 60-90 30-60 0-30",
  ],
  ["keeps the start of the lowest band at 0", [["setBandRange", "red2", 10, 50]], "120-150 90-120 60-90 40-60 0-40"],
  ["keeps a dragged band at least 20 s wide", [["setBandRange", "red1", 30, 45]], "120-150 90-120 50-90 30-50 0-30"],
  ["extends the band below over a disabled one", [["disableBand", "orange2"]], "120-150 90-120 - 30-90 0-30"],
  [
    "gives an enabled band 20 s of the band below",
    [
      ["disableBand", "orange2"],
      ["enableBand", "orange2"],
    ],
    "120-150 90-120 70-90 30-70 0-30",
  ],
  [
    "extends the top band upwards if no band below can shrink",
    [
      ["disableBand", "green2"],
      ["enableBand", "green2"],
    ],
    "120-180 90-120 60-90 30-60 0-30",
  ],
  [
    "replaces the lowest band by the one above, and makes room for it again",
    [
      ["disableBand", "red2"],
      ["enableBand", "red2"],
    ],
    "120-150 90-120 60-90 20-60 0-20",
  ],
  [
    "moves the bands above up when an enabled band is enabled again",
    [["enableBand", "orange1"]],
    "140-170 90-140 60-90 30-60 0-30",
  ],
  [
    "places a band above the only enabled one",
    [
      ...alertBandNames.map((name): BandStep => ["disableBand", name]),
      ["enableBand", "red1"],
      ["enableBand", "orange1"],
    ],
    "- 40-60 - 0-40 -",
  ],
])("%s", (_, steps, expected) => expect(applySteps(...steps)).toBe(expected));

test("keeps enabled bands wide enough and without gaps, whatever the player does", () => {
  // The fixed seed repeats the same edits in each run, so a failing step can be reproduced.
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const bands = new AlertBands();
  for (let step = 0; step < 3000; step++) {
    const name = alertBandNames[random(5)]!;
    const { enabled, min, max } = bands.getBand(name);
    // About one step in four switches the band. Otherwise an enabled band gets one edge dragged to
    // a multiple of 10 from 0 to 270, limited by its other edge. Widths below 20 are requested on
    // purpose.
    if (random(4) === 0) enabled ? bands.disableBand(name) : bands.enableBand(name);
    else if (enabled && random(2)) bands.setBandRange(name, Math.min(random(28) * 10, max), max);
    else if (enabled) bands.setBandRange(name, min, Math.max(random(28) * 10, min));
    const enabledBands = alertBandNames.map((one) => bands.getBand(one)).filter((band) => band.enabled);
    // Each band must start where the next enabled one below ends, and the lowest at 0.
    const invalidBands = enabledBands.filter(
      (band, at) => band.min !== (enabledBands[at + 1]?.max ?? 0) || band.max - band.min < 20,
    );
    // `step` and `name` are on both sides only so that a failure shows which edit caused it.
    expect({ step, name, faults: invalidBands, top: (enabledBands[0]?.max ?? 0) <= 270 }).toEqual({
      step,
      name,
      faults: [],
      top: true,
    });
  }
});
