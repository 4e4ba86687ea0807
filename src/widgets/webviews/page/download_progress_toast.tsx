import "./downloads.css";
import { observer } from "mobx-react-lite";
import { FillBar } from "../../common/fill_bar.tsx";
import type { FileDownload } from "./file_download.ts";

/** Shows a download's progress. Hiding the toast doesn't stop the download. */
export const DownloadProgressToast = observer(({ download, onHide }: { download: FileDownload; onHide(): void }) => {
  const { name, completedFraction, hasEnded, cancel } = download;
  return (
    <div className="w-download" role="status">
      <span className="k-cut">{name}</span>
      <FillBar
        fraction={completedFraction ?? 0}
        color="#4caf50"
        size="thin"
        accessibleName="Downloaded"
        className={completedFraction === null && !hasEnded ? "k-run" : undefined}
      />
      <div>
        <button type="button" className="k-tap" onClick={onHide}>
          Hide
        </button>
        <button type="button" className="k-tap" disabled={hasEnded} onClick={cancel}>
          Cancel
        </button>
      </div>
    </div>
  );
});
