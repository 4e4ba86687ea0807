import { errorText, log } from "../utils/log.ts";
import { type PageLoader, type Pages, registerPage } from "./pages.ts";
import { provide, registerAndInitInstance, type SharedInstances } from "./registry.ts";

/**
 * A part of the app that registers itself in its `register.ts`; `src/features.ts` lists all of them. The same
 * `register.ts` adds the types of its pages, providers and controllers to `Pages` and `SharedInstances`, by means of
 * `declare module`.
 */
export interface Feature {
  /** Pages and dialogs that other code opens by name. Each one's file loads when it is first opened. */
  pages?: { [N in keyof Pages]?: PageLoader<Pages[N]> };
  /** Providers by name. Each is created when other code first looks it up. */
  lazyProviderFactories?: { [N in keyof SharedInstances]?: () => SharedInstances[N] };
  /** Controllers by name. All are created and started with the app, those of `firstControllersToStart` first. */
  controllerFactories?: { [N in keyof SharedInstances]?: () => SharedInstances[N] };
  /** Runs once per start, after settings and user are loaded. There may be no user yet. */
  onAppStarted?(): HookResult;
  /** Runs when the user returns to the app, after the settings are loaded. */
  onAppResumed?(): HookResult;
  /** Runs when the app is closed, hidden or in the background. */
  onAppPaused?(): HookResult;
  /** Runs after each start and after each change of the server's remote configuration. */
  onRemoteConfigLoaded?(values: Record<string, string>): HookResult;
  /**
   * Runs after somebody signs in or out, but not at start-up; `id` is 0 after signing out. Stop the work for the
   * previous player and clear their data from memory.
   */
  onSignInOrOut?(id: number): HookResult;
  /**
   * Runs when the user removes their API key or another player signs in, but not when the game rejects the key. Stop
   * everything that other servers do for the previous player.
   */
  onPreviousPlayerSignedOut?(): HookResult;
  /**
   * Runs when another player signs in than last time, while the settings in `defaultAccountSettings` are reset. Delete
   * all other data about the previous player except lists and notes, since some people switch between two accounts.
   * Runs again at the next start if it was interrupted.
   */
  onDifferentPlayerSignedIn?(id: number): HookResult;
  /** Runs when the user's faction has changed since the last time; `id` is 0 without a faction. */
  onFactionChanged?(id: number): HookResult;
  /** Runs when the user's company has changed since the last time; `id` is 0 without a company. */
  onCompanyChanged?(id: number): HookResult;
}

/**
 * `Features` if they register every page of `Pages`, else an error that names the missing ones. Sees only the pages of
 * features declared with `satisfies Feature`, because `: Feature` hides their names.
 */
export type RegisteringAllPages<Features> = [UnregisteredPage<Features>] extends [never]
  ? Features
  : `Add ${UnregisteredPage<Features>} to the pages in its register.ts, and declare the feature with "satisfies Feature"`;
type UnregisteredPage<Features> = Exclude<
  keyof Pages,
  { [F in keyof Features]: Features[F] extends { pages: infer P } ? keyof P : never }[keyof Features]
>;

type HookResult = void | Promise<void>;
type FeatureHookName = {
  [M in keyof Feature]-?: NonNullable<Feature[M]> extends (...values: never) => HookResult ? M : never;
}[keyof Feature];

/** Start order for controllers that need others during their start. All other controllers start afterwards. */
const firstControllersToStart = [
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

let registeredFeatures: readonly Feature[] = [];

/** Registers the pages and providers of all features without starting them. */
export function registerFeatures(newFeatures: readonly Feature[]) {
  registeredFeatures = newFeatures;
  for (const { pages = {}, lazyProviderFactories = {} } of newFeatures) {
    for (const [name, load] of Object.entries(pages)) registerPage(name as keyof Pages, load as PageLoader<object>);
    for (const [name, make] of Object.entries(lazyProviderFactories))
      provide(name as keyof SharedInstances, make as () => never);
  }
}

export function startControllers() {
  const controllerFactories = registeredFeatures.flatMap(({ controllerFactories = {} }) =>
    Object.entries(controllerFactories),
  );
  const getControllerOrder = ([name]: [string, unknown]) =>
    firstControllersToStart.includes(name) ? firstControllersToStart.indexOf(name) : firstControllersToStart.length;
  for (const [name, createInstance] of controllerFactories.sort(
    (one, other) => getControllerOrder(one) - getControllerOrder(other),
  )) {
    registerAndInitInstance(name as keyof SharedInstances, (createInstance as () => never)());
  }
}

/** Calls a hook of all features in parallel. An error in one feature is logged and doesn't affect the others. */
export async function runHookInAllFeatures<M extends FeatureHookName>(
  hook: M,
  ...values: Parameters<NonNullable<Feature[M]>>
) {
  const runHook = async (feature: Feature) => {
    try {
      await (feature[hook] as ((...values: unknown[]) => unknown) | undefined)?.(...values);
    } catch (error) {
      log(`${hook}: ${errorText(error)}`);
    }
  };
  await Promise.all(registeredFeatures.map(runHook));
}
