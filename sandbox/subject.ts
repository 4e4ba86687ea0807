import type { simulatedOutsideServices } from "../src/platform/outside_service_names.ts";
import type { JsonWritable } from "../src/utils/exact_json.ts";
import type { ApiCall } from "./api_call.ts";
import type { ServiceHandler } from "./services.ts";
import type { AjaxRoute, PageDefinition } from "./site/page.ts";
import type { Faction, LocalGameState, Player } from "./state.ts";
import type { World } from "./world.ts";

export type ApiResponse = { [key: string]: JsonWritable };
export type SelectionHandler = (call: ApiCall) => ApiResponse;

/**
 * Functions that return a field's initial value. If a saved world lacks a field, it is added when the world is loaded.
 */
export type InitialValueGetters<Owner> = {
  [Field in keyof Owner]?: (owner: Owner, world: World) => Owner[Field];
};

export interface StatusIcon {
  id: number;
  title: string;
  description?: string;
  /** End of the state that the icon shows; absent if it has no end. */
  until?: number;
}

export const cityMapStreetNames = ["Getting by", "Getting into trouble", "Getting bored"] as const;

/**
 * A subject of the game, such as travel or items, with its data, API responses and web pages. All parts are optional.
 */
export interface Subject {
  /**
   * Initial values of the subject's fields. The field types are declared in the subject's file. Factions are filled
   * first, then players, then the rest.
   */
  initialFactionValueGetters?: InitialValueGetters<Faction>;
  initialPlayerValueGetters?: InitialValueGetters<Player>;
  initialLocalGameValueGetters?: InitialValueGetters<LocalGameState>;

  /** Selections of API version 1, by section. */
  v1Selections?: Partial<Record<"user" | "faction" | "company" | "zendra", Record<string, SelectionHandler>>>;
  /**
   * Selections of "/user" in API version 2: the new format, and for some the old format, which requests can ask for.
   */
  v2UserSelections?: Record<string, { newFormat: SelectionHandler; oldFormat?: SelectionHandler; isPublic?: boolean }>;
  /** All other addresses of API version 2, without "/v2". The pattern's first group becomes the call's `id`. */
  v2Routes?: [RegExp, SelectionHandler][];
  /** Returns the status icons beside a player's name. `isOwnPlayer` includes those that only the player sees. */
  getPlayerStatusIcons?(world: World, player: Player, isOwnPlayer: boolean): StatusIcon[];

  /** Pages of the game's website. */
  pages?: PageDefinition[];
  /** Responses to the web pages' scripts, which request them with `ajaxWrapper`. */
  ajaxRoutes?: AjaxRoute[];
  /** Links on the city's map: street, address, text. */
  cityMapEntries?: [(typeof cityMapStreetNames)[number], string, string][];
  /** Script of the subject's web pages. It runs on every page of the website, so it must first check the page. */
  siteWideScript?: string;

  /** Properties of a player that tests and the control page can change. */
  playerPropertySetters?: Record<string, (world: World, player: Player, value: unknown) => void>;
  /** Handlers of outside services, by the first part of their path. */
  outsideServiceHandlersByName?: Partial<Record<(typeof simulatedOutsideServices)[number], ServiceHandler>>;
}

/**
 * Creates a function that returns a field's initial value: a fixed one for players or factions with certain names, and
 * a calculated one for all others.
 */
export const createInitialValueGetterByOwnerName =
  <Owner extends { name: string }, Value>(
    getKnownValues: (now: number) => Record<string, Value>,
    getOtherValue: (owner: Owner, world: World) => Value,
  ) =>
  (owner: Owner, world: World): Value => {
    const valuesByName = getKnownValues(world.nowSeconds());
    return Object.hasOwn(valuesByName, owner.name) ? valuesByName[owner.name]! : getOtherValue(owner, world);
  };
