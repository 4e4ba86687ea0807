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
  /** The app is back in front of the player; its settings are loaded. */
  resumed?(): void | Promise<void>;
  /** The player no longer sees the app. */
  paused?(): void | Promise<void>;
  /** The server's switches and texts: after each start and whenever one changes. */
  configured?(values: Record<string, string>): void | Promise<void>;
}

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
  "LiveActivityBridgeController",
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

/** Tells every feature of a moment. One that fails doesn't keep it from the others. */
export async function tellFeatures<M extends "resumed" | "paused" | "configured">(
  moment: M,
  ...values: Parameters<NonNullable<Feature[M]>>
) {
  for (const feature of features) {
    try {
      await (feature[moment] as ((...values: unknown[]) => unknown) | undefined)?.(...values);
    } catch (error) {
      log(`${moment}: ${errorText(error)}`);
    }
  }
}
