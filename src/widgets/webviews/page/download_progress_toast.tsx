import "./downloads.css";
import { observer } from "mobx-react-lite";
import { FillBar } from "../../common/fill_bar.tsx";
import type { FileDownload } from "./file_download.ts";

/** Shows a download's progress. Hiding the toast doesn't stop the download. */
export const DownloadProgressToast = observer(({ transfer, onHide }: { transfer: FileDownload; onHide(): void }) => {
  const { name, completedFraction, isFinished, cancel } = transfer;
  return (
    <div className="w-download" role="status">
      <span className="k-cut">{name}</span>
      <FillBar
        fraction={completedFraction ?? 0}
        color="#4caf50"
        size="thin"
        label="Downloaded"
        className={completedFraction === null && !isFinished ? "k-run" : undefined}
      />
      <div>
        <button type="button" className="k-tap" onClick={onHide}>
          Hide
        </button>
        <button type="button" className="k-tap" disabled={isFinished} onClick={cancel}>
          Cancel
        </button>
      </div>
    </div>
  );
});
