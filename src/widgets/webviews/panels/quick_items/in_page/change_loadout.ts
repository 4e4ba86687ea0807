import type { ItemTools } from "./item_tools.ts";

export async function changeLoadout({ ask, tell, showWorn }: ItemTools, loadout: number) {
  const path = `page.php?sid=itemsLoadouts&step=changeLoadout&setID=${loadout}`;
  const reply = await ask(path).catch(() => "");
  await tell("loadoutChangeHandler", reply);
  showWorn();
}
