import type { ShowAnswer } from "./answer_box.ts";
import type { IdFinder } from "./id_finder.ts";
import type { ItemTools } from "./item_tools.ts";

/** One request to the game. */
export interface ItemUse {
  path: string;
  sent: Record<string, string>;
  /** What it sends has an id that changes as the item is used. */
  changing?: { number: string; name: string };
}

/** Uses, equips or refills once, and shows the game's answer in the page. */
export async function useItem(tools: ItemTools, ids: IdFinder, show: ShowAnswer, use: ItemUse) {
  const { ask, say, showWorn, tell } = tools;
  const unknown = "Wrong itemID";

  const run = async ({ path, sent, changing }: ItemUse) => {
    const send = (id: string) => ask(path, id ? { ...sent, id } : sent);
    const { id: known = "" } = sent;
    let id = known;
    let reply: string;
    if (changing) {
      const { number, name } = changing;
      // What the page shows is newer than what the app remembers.
      id = ids.inPage(number) || known || (await ids.byName(number, name));
      reply = id ? await send(id) : unknown;
      if (id && reply.includes(unknown)) {
        id = await ids.byName(number, name, id);
        if (id) reply = await send(id);
      }
      if (!id) return say(`You have no ${name}`, true);
      if (id !== known) void tell("updateQuickItemInstanceId", number, id);
    } else {
      reply = await send(id);
    }
    if (reply.includes(unknown))
      return say("The game doesn't know this item any more: remove it and add it anew", true);
    if (sent.action === "equip") showWorn();
    show(reply, (item = sent.itemID ?? "", isOfFaction) => {
      const another = { step: "useItem", itemID: item, item, ...(isOfFaction && { fac: "1" }) };
      void attempt({ path: "item.php", sent: another });
    });
  };
  const attempt = (one: ItemUse) => run(one).catch(() => say("The game gave no answer", true));
  await attempt(use);
}
