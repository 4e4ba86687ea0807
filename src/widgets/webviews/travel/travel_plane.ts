import { the } from "../../../config/registry.ts";
import { withKit } from "../page/page_kit.ts";
import { whileOn } from "../page/while_on.ts";

/** While the player flies, the game draws a plane among clouds that keeps phones busy. */
export const travelPlaneModule = whileOn({
  name: "travelPlane",
  on: ["travel"],
  given: () => (the("SettingsProvider").removeAirplane ? [] : null),
  run: withKit((kit) =>
    kit.dress("[class*='airspaceScene___'], [class*='factWrapper___'] { display: none !important }"),
  ),
  snippet: { id: "travel_remove_plane", version: "1.0.0" },
});
