/*
 * Requests a loadout change and passes the reply to `tell` before `showWorn` runs; a null reply
 * skips both.
 */
import type { ItemTools } from "./item_tools.ts";

export async function changeLoadout({ askForTap, tell, showWorn }: ItemTools, loadout: number) {
  const path = `page.php?sid=itemsLoadouts&step=changeLoadout&setID=${loadout}`;
  const reply = await askForTap(path);
  if (reply === null) return;
  await tell("loadoutChangeHandler", reply);
  showWorn();
}
