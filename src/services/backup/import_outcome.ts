import { platform } from "../../platform/platform.ts";
import { pauseForSeconds } from "../../utils/pause.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

export const importOutcomeKey = "kuvo_backupOutcome";

/** The toasts for the possible results of an import. */
const outcomeToasts = {
  restored: { text: "Settings restored", color: toastPalette.green, seconds: 4 },
  "restored with others' scripts": {
    text: "Settings restored. User scripts of the file are switched off and have no API keys: review them before you switch them on.",
    color: toastPalette.green,
    seconds: 8,
  },
  failed: {
    text: "The backup couldn't be restored. Your settings are as they were.",
    color: toastPalette.red,
    seconds: 8,
  },
};
export type ImportOutcome = keyof typeof outcomeToasts;

const showSuccessOrFailureToast = (outcome: ImportOutcome) =>
  void showToast({ ...outcomeToasts[outcome], subject: "backup" });
export const showImportFailedToast = () => showSuccessOrFailureToast("failed");

/** Shows the result of an import that the host has just finished, if any. Returns whether a backup was restored. */
export async function showStoredOutcomeAndGetSuccess(): Promise<boolean> {
  const { keyValue } = platform();
  const outcome = (await keyValue.get(importOutcomeKey)) as ImportOutcome | undefined;
  if (!outcome) return false;
  showSuccessOrFailureToast(outcome);
  // Waits for the toast's time before deleting the result, so that the client shows the toast again after an early
  // reload.
  const readingTime = pauseForSeconds(outcomeToasts[outcome].seconds);
  unawaited(
    readingTime.then(() => keyValue.remove(importOutcomeKey)),
    "outcome of an import",
  );
  return outcome !== "failed";
}
