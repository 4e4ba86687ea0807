/*
 * Shows a notice about storage problems, drawn from the last state that the platform reported. A
 * write error goes first and hides the list of damaged files until writing works again. The OK
 * button only asks the reporter to clear that list; the notice itself goes once a new state
 * arrives without damaged files.
 */
import Button from "@mui/material/Button";
import { useEffect, useState } from "react";
import { platform } from "../../platform/platform.ts";
import type { StorageState } from "../../platform/stores.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/**
 * The keys are the possible values of `writeErrorCause`, so a new cause needs its text here.
 */
const writeErrorMessages = {
  full: "Your newest changes aren't stored yet: your computer's disk is full. Make some room there. Until then, leave Zendra Kuvo running, or they are lost.",
  refused:
    "Your newest changes aren't stored yet: Zendra Kuvo may not write into its data folder. Allow it on your computer. Until then, leave Zendra Kuvo running, or they are lost.",
  away: "Your newest changes aren't stored yet: your computer can't write into Zendra Kuvo's data folder just now. Until it can, leave Zendra Kuvo running, or they are lost.",
};

/** Warns while the user's changes can't be stored. Otherwise lists stored files that were damaged. */
export function UnsavedOrDamagedDataNotice() {
  // Starts without problems, so nothing is shown before the first report.
  const [state, setState] = useState<StorageState>({ writeErrorCause: null, damagedFiles: [] });
  useEffect(() => {
    // Listens before it asks for the current state, else a report sent at once would be missed.
    const stopListening = platform().on("storage", setState);
    unawaited(platform().storageProblemReporter.emitState(), "storage");
    return stopListening;
  }, []);

  const { writeErrorCause, damagedFiles } = state;
  if (writeErrorCause) {
    return (
      <p className="k-bottom-notice" {...getLayoutPartAttribute("bottomNotice")} role="status">
        {writeErrorMessages[writeErrorCause]}
      </p>
    );
  }
  if (damagedFiles.length === 0) return null;
  return (
    <div className="k-bottom-notice" {...getLayoutPartAttribute("bottomNotice")} role="status">
      <p>
        Some of your stored data was damaged. What can be read is there; a copy for repair lies on your computer:
        {damagedFiles.map((path) => (
          <span key={path}>
            <br />
            {path}
          </span>
        ))}
      </p>
      <Button
        size="small"
        onClick={() => unawaited(platform().storageProblemReporter.clearDamagedFilesList(), "storage")}
      >
        OK
      </Button>
    </div>
  );
}
