import { afterEach, expect, test } from "vitest";
import { clearRegistry } from "../../config/registry.ts";
import { registerMock } from "../../testing.ts";
import type { Spy } from "../spies/spy.ts";
import { SpyList } from "../spies/spy_list.ts";
import { getExactOrEstimatedFairFight, getPlayerStrength, type OwnStatsAndPreferences } from "./strength.ts";

afterEach(clearRegistry);

const now = 1_900_000_000;
const createSpiedValue = (value: number) => ({ value, seenAt: null });
/** Creates a spy. `statValue` is the value of each battle stat, `days` the age. */
const createSpy = (statValue: number, total: number, days = 1, speed = statValue): Spy => ({
  source: "ovik",
  playerId: "7",
  playerName: "Otter",
  factionName: "",
  strength: createSpiedValue(statValue),
  speed: createSpiedValue(speed),
  defense: createSpiedValue(statValue),
  dexterity: createSpiedValue(statValue),
  total: createSpiedValue(total),
  updatedAt: now - days * 86_400,
});
const createContext = (more: Partial<OwnStatsAndPreferences> = {}): OwnStatsAndPreferences => ({
  ownTotalStats: 1_000_000,
  prefersBattleScoresToEstimates: true,
  scoreReplacesSpyAfterMonths: 0,
  nowSeconds: now,
  ...more,
});

function provideData(spy?: Spy, estimate?: number) {
  registerMock("SpiesController", {
    findSpy: (id: string, name?: string) => new SpyList(spy && [spy]).findSpy(id, name),
  });
  const score = estimate && { estimatedTotalStats: estimate, displayText: `${estimate / 1e6}M`, fairFight: 2.5 };
  registerMock("FFScouterCacheController", { get: (id: number) => (id === 7 && score) || undefined });
}

const player = { playerId: 7, playerName: "Otter", estimate: "2M - 25M" };
const oldSpyContext = createContext({ scoreReplacesSpyAfterMonths: 3 });

test.each([
  ["a spy", createSpy(5e5, 2e6), 9e6, createContext(), "spy 2.0M red"],
  ["a spied player as strong as the user", createSpy(25e4, 1_100_000), 9e6, createContext(), "spy 1.1M orange"],
  ["a spied player weaker than the user", createSpy(2e5, 9e5), 9e6, createContext(), "spy 900.0K green"],
  [
    "a spy, while the user's strength is unknown",
    createSpy(2e5, 9e5),
    9e6,
    createContext({ ownTotalStats: 0 }),
    "spy 900.0K orange",
  ],
  ["a spy without a total", createSpy(5e5, -1, 1, -1), 9e6, createContext(), "spy 1.5M red ?"],
  ["a spy without any values", createSpy(-1, -1), 9e6, createContext(), "battleScore ~9M red"],
  ["a spy of 89 days", createSpy(5e5, 2e6, 89), 9e6, oldSpyContext, "spy 2.0M red"],
  ["a spy of 90 days", createSpy(5e5, 2e6, 90), 9e6, oldSpyContext, "battleScore ~9M red 3 months"],
  ["a spy of 90 days without a battle score", createSpy(5e5, 2e6, 90), undefined, oldSpyContext, "spy 2.0M red"],
  [
    "a spy of 90 days, battle scores not preferred",
    createSpy(5e5, 2e6, 90),
    9e6,
    createContext({ ...oldSpyContext, prefersBattleScoresToEstimates: false }),
    "spy 2.0M red",
  ],
  ["no spy", undefined, 9e6, createContext(), "battleScore ~9M red"],
  [
    "no spy, scores not preferred",
    undefined,
    9e6,
    createContext({ prefersBattleScoresToEstimates: false }),
    "estimate 2M - 25M",
  ],
  ["neither spy nor score", undefined, undefined, createContext(), "estimate 2M - 25M"],
] as const)("chooses the source of a player's strength: %s: %s", (_, spy, score, strengthContext, expected) => {
  provideData(spy, score);
  const {
    source,
    displayText,
    tone,
    isPartial,
    ignoredSpyAgeMonths: oldSpyMonths,
  } = getPlayerStrength(player, strengthContext);
  const parts = [source, displayText, tone, isPartial && "?", oldSpyMonths && `${oldSpyMonths} months`];
  expect(parts.filter(Boolean).join(" ")).toBe(expected);
});

test("takes a fight's fairness from the user's own attacks, else from the battle score", () => {
  provideData(undefined, 9e6);
  const contextWithoutScores = createContext({ prefersBattleScoresToEstimates: false });
  expect([
    getExactOrEstimatedFairFight(7, 1.5, createContext()),
    getExactOrEstimatedFairFight(7, -1, createContext()),
    getExactOrEstimatedFairFight(7, -1, contextWithoutScores),
    getExactOrEstimatedFairFight(8, -1, createContext()),
  ]).toEqual([1.5, 2.5, -1, -1]);
});
