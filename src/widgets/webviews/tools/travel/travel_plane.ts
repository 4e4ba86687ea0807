import { the } from "../../../../config/registry.ts";
import { wrapScriptWithHelpers } from "../../page/page_script_helpers.ts";
import { defineScriptModule } from "../../page/script_module.ts";

/** Hides the animated plane that the game shows during flights, which slows down phones. */
export const hideTravelPlaneModule = defineScriptModule({
  uniqueScriptName: "travelPlane",
  gamePages: ["travel"],
  getArgumentsIfEnabled: () => (the("SettingsProvider").removeAirplane ? [] : null),
  pageScript: wrapScriptWithHelpers((helpers) =>
    helpers.addStyles("[class*='airspaceScene___'], [class*='factWrapper___'] { display: none !important }"),
  ),
  idAndVersionForRemoteUpdate: { id: "travel_remove_plane", version: "1.0.0" },
});
