import { platform } from "../../platform/platform.ts";
import { pause } from "../../utils/pause.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

export const outcomeKey = "kuvo_backupOutcome";

/** How an import can end. */
const outcomes = {
  restored: { text: "Settings restored", color: toastColors.green, seconds: 4 },
  "restored with others' scripts": {
    text: "Settings restored. User scripts of the file are switched off and have no API keys: review them before you switch them on.",
    color: toastColors.green,
    seconds: 8,
  },
  failed: {
    text: "The backup couldn't be restored. Your settings are as they were.",
    color: toastColors.red,
    seconds: 8,
  },
};
export type ImportOutcome = keyof typeof outcomes;

const tell = (outcome: ImportOutcome) => void showToast({ ...outcomes[outcome], about: "backup" });
export const tellFailedImport = () => tell("failed");

/** Tells the player how the import went. True: their settings are those of the file. */
export async function tellImport(): Promise<boolean> {
  const { keyValue } = platform();
  const outcome = (await keyValue.get(outcomeKey)) as ImportOutcome | undefined;
  if (!outcome) return false;
  tell(outcome);
  // A page that loads anew before they could read it says it again.
  const isRead = pause(outcomes[outcome].seconds);
  unawaited(
    isRead.then(() => keyValue.remove(outcomeKey)),
    "outcome of an import",
  );
  return outcome !== "failed";
}
