/**
 * All providers and controllers of the app, by name. Modules look each other up here instead of importing each other,
 * which avoids circular imports. Each feature adds the types of its own to `SharedInstances` in its `register.ts`.
 */
import { clearPages } from "./pages.ts";

// biome-ignore lint/suspicious/noEmptyInterface: features add to it
export interface SharedInstances {}

type InstanceName = keyof SharedInstances;

const createdInstances = new Map<string, unknown>();
const instanceFactories = new Map<string, () => unknown>();
/**
 * Factories registered by `registerImportedProviderFactory`. `clearRegistry` keeps them, because a provider's file runs
 * only when it is first imported.
 */
const importedProviderFactories = new Map<string, () => unknown>();

/** Registers a provider, which is created when it is first looked up. */
export function provide<N extends InstanceName>(name: N, createInstance: () => SharedInstances[N]) {
  instanceFactories.set(name, createInstance);
}

/**
 * Registers a provider that only some pages use. The provider's own file calls this function when those pages import
 * it, so the file doesn't load at start-up.
 */
export function registerImportedProviderFactory<N extends InstanceName>(
  name: N,
  createInstance: () => SharedInstances[N],
) {
  importedProviderFactories.set(name, createInstance);
}

/** Registers a controller and starts it by calling `onInit`, without waiting for the result. */
export function registerAndInitInstance<N extends InstanceName>(
  name: N,
  controller: SharedInstances[N],
): SharedInstances[N] {
  createdInstances.set(name, controller);
  (controller as { onInit?: () => void }).onInit?.();
  return controller;
}

/**
 * Returns the provider or controller with this name, or undefined if the feature isn't installed: `find("X")?.call()`.
 */
export function find<N extends InstanceName>(name: N): SharedInstances[N] | undefined {
  const instance = createdInstances.get(name);
  if (instance !== undefined) return instance as SharedInstances[N];
  const createInstance = instanceFactories.get(name) ?? importedProviderFactories.get(name);
  if (!createInstance) return undefined;
  instanceFactories.delete(name);
  const newInstance = createInstance();
  createdInstances.set(name, newInstance);
  return newInstance as SharedInstances[N];
}

/** Returns the provider or controller only if it has already been created. */
export function findCreatedInstance<N extends InstanceName>(name: N): SharedInstances[N] | undefined {
  return createdInstances.get(name) as SharedInstances[N] | undefined;
}

/** Returns the provider or controller with this name. Throws if it isn't registered. */
export function the<N extends InstanceName>(name: N): SharedInstances[N] {
  const instance = find(name);
  if (instance === undefined) throw new Error(`${name} is not registered`);
  return instance;
}

/** For tests: returns all providers and controllers that have been created. */
export const getCreatedInstances = (): ReadonlyMap<string, unknown> => createdInstances;

/** For tests: removes everything, so that each test starts with an empty registry. */
export function clearRegistry() {
  createdInstances.clear();
  instanceFactories.clear();
  clearPages();
}
