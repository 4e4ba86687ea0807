import type { ItemTools } from "./item_tools.ts";

/**
 * Runs in the game's web pages. Counts the user's items of each name and reports the numbers to the app. Failed
 * searches are not reported, as the number is unknown.
 */
export async function reportItemCounts({ searchItems, getItemName, callApp }: ItemTools, names: readonly string[]) {
  const getQuantity = ({ dataset }: HTMLElement) => {
    const quantity = Number.parseInt(dataset.qty ?? "", 10);
    return Number.isNaN(quantity) ? 1 : quantity;
  };
  const countItem = async (name: string) => {
    const matchingRows = (await searchItems(name)).filter(
      (row) => getItemName(row).toLowerCase() === name.toLowerCase(),
    );
    const rowKeys = matchingRows.flatMap(({ dataset }) => dataset.rowkey ?? []);
    await callApp("quickItemMassUpdate", {
      originalName: name,
      foundName: name,
      qty: matchingRows.reduce((sum, row) => sum + getQuantity(row), 0),
      rowKey: rowKeys.find((key) => key.startsWith("g")) ?? rowKeys[0] ?? null,
    });
  };
  await Promise.allSettled(names.map(countItem));
}
