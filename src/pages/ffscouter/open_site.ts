import { platform } from "../../platform/platform.ts";
import { openLink } from "../../services/open_link.ts";

/** The website of the battle-score service. */
export const serviceSite = (): string => platform().config.services.ffscouter ?? "";

export const openSite = (_title: string, url: string) => openLink(url);
