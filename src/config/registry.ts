/**
 * Every provider and controller of the app, by name. Modules find each other here instead of importing each other, so
 * that imports run one way. Each feature adds its own to `Known`, in its `register.ts`.
 */
import { clearPages } from "./pages.ts";
import { clearTools } from "./tools.ts";

// biome-ignore lint/suspicious/noEmptyInterface: features add to it
export interface Known {}

type Name = keyof Known;

const made = new Map<string, unknown>();
const makers = new Map<string, () => unknown>();
/** They stay as long as their code does: a file runs only once. */
const makersOfPages = new Map<string, () => unknown>();

/** Announces a provider; it is created at its first lookup. */
export function provide<N extends Name>(name: N, make: () => Known[N]) {
  makers.set(name, make);
}

/** The same for one that only some pages know: its own file calls this, and comes with theirs. No start loads it. */
export function provideWithPages<N extends Name>(name: N, make: () => Known[N]) {
  makersOfPages.set(name, make);
}

/** Registers a controller, then starts it: its `onInit` runs at once and nobody waits for it. */
export function register<N extends Name>(name: N, controller: Known[N]): Known[N] {
  made.set(name, controller);
  (controller as { onInit?: () => void }).onInit?.();
  return controller;
}

/** The provider or controller, or nothing when this build or this start has none: `find("X")?.call()`. */
export function find<N extends Name>(name: N): Known[N] | undefined {
  const there = made.get(name);
  if (there !== undefined) return there as Known[N];
  const make = makers.get(name) ?? makersOfPages.get(name);
  if (!make) return undefined;
  makers.delete(name);
  const fresh = make();
  made.set(name, fresh);
  return fresh as Known[N];
}

/** The same, but only if somebody has looked for it before: what was never made has nothing to forget. */
export function findMade<N extends Name>(name: N): Known[N] | undefined {
  return made.get(name) as Known[N] | undefined;
}

/** The same for what every start has. */
export function the<N extends Name>(name: N): Known[N] {
  const there = find(name);
  if (there === undefined) throw new Error(`${name} is not registered`);
  return there;
}

/** Tests: every provider and controller that there is by now. */
export const allMade = (): ReadonlyMap<string, unknown> => made;

/** Tests: forgets all, so that each test starts anew. */
export function clearRegistry() {
  made.clear();
  makers.clear();
  clearPages();
  clearTools();
}
