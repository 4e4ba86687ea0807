import { platform } from "../../platform/platform.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { decodeUtf8OrThrow } from "../../utils/utf8.ts";
import type { UserScriptModel } from "./user_script_model.ts";

const exportFileName = "userscripts_export.json";

/** Returns the scripts as JSON text for a file. The user's API keys are removed. */
export const toJsonTextWithoutApiKeys = (scripts: readonly UserScriptModel[]) =>
  writeJson(scripts.map((script) => ({ ...script.toJson(), customApiKey: "" })));

/** Shares the scripts as a file, or saves the file if the browser can't share it. */
export async function shareOrSaveScriptsFile(scripts: readonly UserScriptModel[]) {
  const { clientDevice } = platform();
  const text = toJsonTextWithoutApiKeys(scripts);
  const type = "application/json";
  if ((await clientDevice.shareFile(exportFileName, text, type)) === "unavailable")
    await clientDevice.saveFile(exportFileName, text, type);
}

/** Lets the user pick a file and returns its text, which `parseScripts` parses. Null if the user picked none. */
export async function pickScriptFileText(): Promise<string | null> {
  const [file] = await platform().clientDevice.pickFiles(".json");
  return file ? decodeUtf8OrThrow(file.bytes) : null;
}
