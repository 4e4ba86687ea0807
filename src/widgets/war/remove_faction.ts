import { the } from "../../config/registry.ts";
import type { FactionModel } from "../../models/faction/faction_model.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/**
 * Removes a faction from the war page. The toast has an "Undo" button, which restores the faction with all data about
 * its members.
 */
export function removeFactionWithUndo(faction: FactionModel) {
  const removal = the("WarController").removeFaction(faction.ID!);
  unawaited(removal, "remove faction");
  showToast({
    text: `Removed ${HtmlParser.fix(faction.name ?? "")} from War page!`,
    subject: `war faction ${faction.ID}`,
    color: toastPalette.orange,
    seconds: 5,
    action: { text: "Undo", run: () => unawaited(async () => (await removal)(), "bring faction back") },
  });
}
