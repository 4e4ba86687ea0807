import { errorText, log } from "../utils/log.ts";
import { type LoadPage, type Pages, registerPage } from "./pages.ts";
import { type Known, provide, register } from "./registry.ts";
import { type PageTool, registerTool } from "./tools.ts";

/**
 * What a feature brings into the app, told in its `register.ts` and listed in `src/features.ts`. The types of its pages,
 * providers and controllers stand there too: `declare module` adds them to `Pages` and `Known`.
 */
export interface Feature {
  /** What others open by name. Each loads its own file when it is first shown. */
  pages?: { [N in keyof Pages]?: LoadPage<Pages[N]> };
  /** Made when somebody first looks for them. */
  providers?: { [N in keyof Known]?: () => Known[N] };
  /** Made and started with the app, in the order of `controllerOrder`. */
  controllers?: { [N in keyof Known]?: () => Known[N] };
  /** What it does on the game's pages that has settings: they show from now on. */
  tools?: readonly PageTool[];
  /** The app runs, once a start: its settings are loaded and its player is known, if there is one. */
  started?(): Told;
  /** The app is back in front of the player; its settings are loaded. */
  resumed?(): Told;
  /** The player no longer sees the app. */
  paused?(): Told;
  /** The server's switches and texts: after each start and whenever one changes. */
  configured?(values: Record<string, string>): Told;
  /**
   * Somebody signed in or out after the start; 0: nobody plays now. What ran for the former player ends, and what is held
   * of them is forgotten.
   */
  playerChanged?(id: number): Told;
  /** They took their key out, or another one took their place: nothing outside the app goes on for them. */
  keyRemoved?(): Told;
  /**
   * Another player than last time has signed in. What was stored of the former one as `ofThePlayer` is gone already; what
   * they wrote or arranged stays, since some switch between two keys. Told again at the next start if it was cut short.
   */
  anotherPlayer?(id: number): Told;
  /** The player is in another faction than last time; 0: in none. */
  anotherFaction?(id: number): Told;
  /** The same of their company. */
  anotherCompany?(id: number): Told;
}

type Told = void | Promise<void>;
type Moment = {
  [M in keyof Feature]-?: NonNullable<Feature[M]> extends (...values: never) => Told ? M : never;
}[keyof Feature];

/** Some ask others from their first moment on. What isn't named follows. */
const controllerOrder = [
  "UserController",
  "AudioController",
  "SpiesController",
  "ApiCallerController",
  "WarController",
  "FFScouterCacheController",
  "FFScouterFlightsController",
  "FFScouterActivityController",
  "StakeoutsController",
  "PlayerNotesController",
  "ShortcutsProvider",
  "PeriodicExecutionController",
  "OwnStatusController",
  "ChainStatusController",
  "LiveActivityTravelController",
  "LiveActivityRacingController",
];

let features: readonly Feature[] = [];

/** Announces pages and providers; nothing of them runs yet. */
export function addFeatures(all: readonly Feature[]) {
  features = all;
  for (const { pages = {}, providers = {}, tools = [] } of all) {
    for (const [name, load] of Object.entries(pages)) registerPage(name as keyof Pages, load as LoadPage<object>);
    for (const [name, make] of Object.entries(providers)) provide(name as keyof Known, make as () => never);
    for (const tool of tools) registerTool(tool);
  }
}

export function startControllers() {
  const makers = features.flatMap(({ controllers = {} }) => Object.entries(controllers));
  const placeOf = ([name]: [string, unknown]) =>
    controllerOrder.includes(name) ? controllerOrder.indexOf(name) : controllerOrder.length;
  for (const [name, make] of makers.sort((one, other) => placeOf(one) - placeOf(other))) {
    register(name as keyof Known, (make as () => never)());
  }
}

/** Tells every feature of a moment, all at once: none waits for another one, and one that fails keeps it from nobody. */
export async function tellFeatures<M extends Moment>(moment: M, ...values: Parameters<NonNullable<Feature[M]>>) {
  const tell = async (feature: Feature) => {
    try {
      await (feature[moment] as ((...values: unknown[]) => unknown) | undefined)?.(...values);
    } catch (error) {
      log(`${moment}: ${errorText(error)}`);
    }
  };
  await Promise.all(features.map(tell));
}
