import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** The website of the battle-score service. */
export const getFFScouterSite = (): string => platform().config.services.ffscouter ?? "";

/** Over the app: what the player has typed into the page below stays. */
export const openWebPageDialog = (title: string, url: string) =>
  unawaited(the("Navigation").openDialog("WebPageDialog", { title, url }), title);
