import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { errorText, log } from "../../utils/log.ts";

/** Deletes files that the browser saved only to share them, if the user shares downloads instead of keeping them. */
export async function clearTemporaryDownloadedFiles() {
  if (!the("SettingsProvider").downloadActionShare) return;
  try {
    const files = await platform().files.listFilesRecursively("temporary", "downloads");
    if (!files) log("No temporary files folder");
    for (const { name } of files ?? []) {
      log(`Deleting downloaded file: ${name}`);
      await platform().files.delete("temporary", name);
    }
  } catch (error) {
    log(`KUVO Crash at Deleting Downloaded Files: ${errorText(error)}`);
  }
}
