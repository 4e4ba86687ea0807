import { platform } from "../../platform/platform.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";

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

/** Tells the player, once, how the import went. True: their settings are those of the file. */
export async function tellImport(): Promise<boolean> {
  const outcome = (await platform().keyValue.take(outcomeKey)) as ImportOutcome | undefined;
  if (outcome) tell(outcome);
  return outcome !== undefined && outcome !== "failed";
}
