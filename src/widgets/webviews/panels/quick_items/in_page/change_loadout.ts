import type { ItemTools } from "./item_tools.ts";

export async function changeLoadout({ askForTap, tell, say, showWorn }: ItemTools, loadout: number) {
  const path = `page.php?sid=itemsLoadouts&step=changeLoadout&setID=${loadout}`;
  const reply = await askForTap(path).catch(() => null);
  if (reply === null) return say("The game gave no answer");
  await tell("loadoutChangeHandler", reply);
  showWorn();
}
