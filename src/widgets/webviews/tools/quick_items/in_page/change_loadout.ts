import type { ItemTools } from "./item_tools.ts";

export async function changeLoadout({ sendTapRequest, callApp, refreshEquippedItems }: ItemTools, loadout: number) {
  const path = `page.php?sid=itemsLoadouts&step=changeLoadout&setID=${loadout}`;
  const reply = await sendTapRequest(path);
  if (reply === null) return;
  await callApp("loadoutChangeHandler", reply);
  refreshEquippedItems();
}
