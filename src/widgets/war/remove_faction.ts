import { the } from "../../config/registry.ts";
import type { FactionModel } from "../../models/faction/faction_model.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** Takes a faction out of the war roster. By mistake: one tap brings it back, with all that was known of its members. */
export function removeFaction(faction: FactionModel) {
  const removal = the("WarController").removeFaction(faction.ID!);
  unawaited(removal, "remove faction");
  showToast({
    text: `Removed ${HtmlParser.fix(faction.name ?? "")} from War page!`,
    about: `war faction ${faction.ID}`,
    color: toastColors.orange,
    seconds: 5,
    action: { text: "Undo", run: () => unawaited(async () => (await removal)(), "bring faction back") },
  });
}
