import { platform } from "../../platform/platform.ts";
import { showDialog } from "../../providers/navigation.ts";

/** Returns the URL of the FFScouter website, or "" if none is configured. */
export const getFFScouterHomeUrlOrEmpty = (): string => platform().config.serviceUrls.ffscouter ?? "";

/** Opens a web page in a dialog above the current page, which keeps the text that the user has typed. */
export const openUrlInDialog = (title: string, url: string) => showDialog("WebPageDialog", { title, url });
