import "./downloads.css";
import { observer } from "mobx-react-lite";
import { FillBar } from "../../common/fill_bar.tsx";
import type { Transfer } from "./transfer.ts";

/** How far a file is. Hiding it leaves the download going. */
export const DownloadProgressToast = observer(({ transfer, onHide }: { transfer: Transfer; onHide(): void }) => {
  const { name, part, isOver, cancel } = transfer;
  return (
    <div className="w-download" role="status">
      <span className="k-cut">{name}</span>
      <FillBar
        part={part ?? 0}
        color="#4caf50"
        size="thin"
        label="Downloaded"
        className={part === null && !isOver ? "k-run" : undefined}
      />
      <div>
        <button type="button" className="k-tap" onClick={onHide}>
          Hide
        </button>
        <button type="button" className="k-tap" disabled={isOver} onClick={cancel}>
          Cancel
        </button>
      </div>
    </div>
  );
});
