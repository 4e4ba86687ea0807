import type { playedServices } from "../src/platform/service_names.ts";
import type { Writable } from "../src/utils/exact_json.ts";
import type { Call } from "./call.ts";
import type { Service } from "./services.ts";
import type { Answer, Page } from "./site/page.ts";
import type { Faction, Player, State } from "./state.ts";
import type { World } from "./world.ts";

export type Reply = { [key: string]: Writable };
export type Selection = (call: Call) => Reply;

/** First values by field. One that a saved world doesn't have yet is made when the world is loaded. */
export type FirstValues<Owner> = {
  [Field in keyof Owner]?: (owner: Owner, world: World) => Owner[Field];
};

export interface Icon {
  id: number;
  title: string;
  description?: string;
  /** None: it has no end. */
  until?: number;
}

export const streets = ["Getting by", "Getting into trouble", "Getting bored"] as const;

/** One subject of the game, from what the world knows of it to its pages. It leaves out what it doesn't have. */
export interface Subject {
  /** What it keeps; declare the fields' types in the subject's file. Factions come first, then players, then the rest. */
  faction?: FirstValues<Faction>;
  player?: FirstValues<Player>;
  state?: FirstValues<State>;

  /** Version 1 of the API: selections by section. */
  v1?: Partial<Record<"user" | "faction" | "company" | "zendra", Record<string, Selection>>>;
  /** Version 2, selections of "/user": the new form, and for some the old form that a request can still ask for. */
  v2User?: Record<string, { now: Selection; before?: Selection; ofOthers?: boolean }>;
  /** Version 2, all other addresses, without "/v2". What the first group matches is the call's `id`. */
  v2?: [RegExp, Selection][];
  /** Small pictures beside a name; `own` adds those that only the player sees. */
  icons?(world: World, player: Player, own: boolean): Icon[];

  /** Of the game's website, and where the city's map shows them: address and name. */
  pages?: Page[];
  /** What their own scripts ask for, with `ajaxWrapper`. */
  answers?: Answer[];
  map?: [(typeof streets)[number], string, string][];
  /** What its pages do by themselves. The website runs it on every page, so it looks first whether it is on its own. */
  script?: string;

  /** What tests and the control page can change about a player. */
  changes?: Record<string, (world: World, player: Player, value: unknown) => void>;
  /** Outside services, by the first part of their path. */
  services?: Partial<Record<(typeof playedServices)[number], Service>>;
}

/** First values that differ for those of a certain name. */
export const named =
  <Owner extends { name: string }, Value>(
    known: (now: number) => Record<string, Value>,
    others: (owner: Owner, world: World) => Value,
  ) =>
  (owner: Owner, world: World): Value => {
    const values = known(world.now());
    return Object.hasOwn(values, owner.name) ? values[owner.name]! : others(owner, world);
  };
