import type { ItemTools } from "./item_tools.ts";

/**
 * Runs in the game's web pages. Counts the user's items of each name and reports the numbers to the app. Failed
 * searches are not reported, as the number is unknown.
 */
export async function countItems({ searchItems, getItemName, callApp }: ItemTools, names: readonly string[]) {
  const quantityOf = ({ dataset }: HTMLElement) => {
    const quantity = Number.parseInt(dataset.qty ?? "", 10);
    return Number.isNaN(quantity) ? 1 : quantity;
  };
  const count = async (name: string) => {
    const same = (await searchItems(name)).filter((row) => getItemName(row).toLowerCase() === name.toLowerCase());
    const keys = same.flatMap(({ dataset }) => dataset.rowkey ?? []);
    await callApp("quickItemMassUpdate", {
      originalName: name,
      foundName: name,
      qty: same.reduce((sum, row) => sum + quantityOf(row), 0),
      rowKey: keys.find((key) => key.startsWith("g")) ?? keys[0] ?? null,
    });
  };
  await Promise.allSettled(names.map(count));
}
