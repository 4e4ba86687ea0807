import { afterEach, expect, test } from "vitest";
import { clearRegistry } from "../../config/registry.ts";
import { standIn } from "../../testing.ts";
import type { Spy } from "../spies/spy.ts";
import { SpyList } from "../spies/spy_list.ts";
import { fairFightOf, type StrengthContext, strengthOf } from "./strength.ts";

afterEach(clearRegistry);

const now = 1_900_000_000;
const seen = (value: number) => ({ value, seenAt: null });
/** Creates a spy. `each` is the value of each battle stat, `days` the age. */
const spy = (each: number, total: number, days = 1, speed = each): Spy => ({
  source: "ovik",
  playerId: "7",
  playerName: "Otter",
  factionName: "",
  strength: seen(each),
  speed: seen(speed),
  defense: seen(each),
  dexterity: seen(each),
  total: seen(total),
  updatedAt: now - days * 86_400,
});
const by = (more: Partial<StrengthContext> = {}): StrengthContext => ({
  ownTotalStats: 1_000_000,
  prefersBattleScores: true,
  maxSpyMonths: 0,
  now,
  ...more,
});

function know(one?: Spy, estimate?: number) {
  standIn("SpiesController", {
    find: (id: string, name?: string) => new SpyList(one && [one]).find(id, name),
  });
  const score = estimate && { estimate, displayText: `${estimate / 1e6}M`, fairFight: 2.5 };
  standIn("FFScouterCacheController", { get: (id: number) => (id === 7 && score) || undefined });
}

const of = { playerId: 7, playerName: "Otter", estimate: "2M - 25M" };
const old = by({ maxSpyMonths: 3 });

test.each([
  ["a spy", spy(5e5, 2e6), 9e6, by(), "spy 2.0M red"],
  ["the same, as strong", spy(25e4, 1_100_000), 9e6, by(), "spy 1.1M orange"],
  ["the same, weaker", spy(2e5, 9e5), 9e6, by(), "spy 900.0K green"],
  ["nobody knows how strong the player is", spy(2e5, 9e5), 9e6, by({ ownTotalStats: 0 }), "spy 900.0K orange"],
  ["one without its total", spy(5e5, -1, 1, -1), 9e6, by(), "spy 1.5M red ?"],
  ["one that saw nothing", spy(-1, -1), 9e6, by(), "battleScore ~9M red"],
  ["a spy of 89 days", spy(5e5, 2e6, 89), 9e6, old, "spy 2.0M red"],
  ["a spy of 90 days", spy(5e5, 2e6, 90), 9e6, old, "battleScore ~9M red 3 months"],
  ["the same without a score", spy(5e5, 2e6, 90), undefined, old, "spy 2.0M red"],
  [
    "the same, scores not preferred",
    spy(5e5, 2e6, 90),
    9e6,
    by({ ...old, prefersBattleScores: false }),
    "spy 2.0M red",
  ],
  ["no spy", undefined, 9e6, by(), "battleScore ~9M red"],
  ["no spy, scores not preferred", undefined, 9e6, by({ prefersBattleScores: false }), "estimate 2M - 25M"],
  ["neither spy nor score", undefined, undefined, by(), "estimate 2M - 25M"],
] as const)("chooses the source of a player's strength: %s: %s", (_, known, score, beholder, expected) => {
  know(known, score);
  const { source, text, tone, isPartial, oldSpyMonths } = strengthOf(of, beholder);
  const parts = [source, text, tone, isPartial && "?", oldSpyMonths && `${oldSpyMonths} months`];
  expect(parts.filter(Boolean).join(" ")).toBe(expected);
});

test("takes a fight's fairness from the user's own attacks, else from the battle score", () => {
  know(undefined, 9e6);
  const without = by({ prefersBattleScores: false });
  expect([
    fairFightOf(7, 1.5, by()),
    fairFightOf(7, -1, by()),
    fairFightOf(7, -1, without),
    fairFightOf(8, -1, by()),
  ]).toEqual([1.5, 2.5, -1, -1]);
});
