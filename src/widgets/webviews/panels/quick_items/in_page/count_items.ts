import type { ItemTools } from "./item_tools.ts";

/** Asks the game how many of each the player has. What gets no answer is not told: it may be any number. */
export async function countItems({ search, nameOf, tell }: ItemTools, names: readonly string[]) {
  const quantityOf = ({ dataset }: HTMLElement) => {
    const quantity = Number.parseInt(dataset.qty ?? "", 10);
    return Number.isNaN(quantity) ? 1 : quantity;
  };
  const count = async (name: string) => {
    const same = (await search(name)).filter((row) => nameOf(row).toLowerCase() === name.toLowerCase());
    const keys = same.flatMap(({ dataset }) => dataset.rowkey ?? []);
    await tell("quickItemMassUpdate", {
      originalName: name,
      foundName: name,
      qty: same.reduce((sum, row) => sum + quantityOf(row), 0),
      rowKey: keys.find((key) => key.startsWith("g")) ?? keys[0] ?? null,
    });
  };
  await Promise.allSettled(names.map(count));
}
