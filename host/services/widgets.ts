import { join } from "node:path";
import type { HomeWidgets } from "../../src/platform/background.ts";
import type { HostContext } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";

const placedFile = ({ folder }: HostContext) => join(folder, "host", "placed_widgets.json");
const places = new WeakMap<HostContext, SmallStore<true>>();

function placesOf(context: HostContext) {
  const known = places.get(context) ?? new SmallStore<true>(placedFile(context));
  places.set(context, known);
  return known;
}

/** The player put a widget up or took it away. */
export async function placeWidget(context: HostContext, className: string, placed: boolean) {
  await placesOf(context).change((all) => void (placed ? all.set(className, true) : all.delete(className)));
}

/** What home-screen widgets show and which of them the player placed. Nothing draws them yet. */
export function createWidgets(context: HostContext): HomeWidgets {
  const values = new SmallStore<boolean | number | string>(join(context.folder, "host", "widgets.json"));
  return {
    save: (key, value) => values.change((all) => void all.set(key, value)),
    read: async (key) => (await values.read()).get(key),
    redraw: async () => undefined,
    placed: async () => [...(await placesOf(context).read()).keys()],
  };
}
