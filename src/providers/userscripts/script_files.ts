import { platform } from "../../platform/platform.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { fromUtf8 } from "../../utils/utf8.ts";
import type { UserScriptModel } from "./user_script_model.ts";

const exportName = "userscripts_export.json";

/** The scripts as a file's text. Nobody's game key leaves the app with them. */
export const exportText = (scripts: readonly UserScriptModel[]) =>
  writeJson(scripts.map((script) => ({ ...script.toJson(), customApiKey: "" })));

/** Hands the scripts over as a file; where the browser can't share one, it is saved. */
export async function shareScripts(scripts: readonly UserScriptModel[]) {
  const { hand } = platform();
  const text = exportText(scripts);
  const type = "application/json";
  if ((await hand.shareFile(exportName, text, type)) === "unavailable") await hand.saveFile(exportName, text, type);
}

/** The text of a file that the player picks, for `readScripts`; null when none was. */
export async function pickScriptFile(): Promise<string | null> {
  const [file] = await platform().hand.pickFiles(".json");
  return file ? fromUtf8(file.bytes) : null;
}
