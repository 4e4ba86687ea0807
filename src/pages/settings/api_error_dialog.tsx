/*
 * Shows the log of failed API requests as expandable entries that follow the log while the dialog
 * is open. The log is a stream on ApiCallerController; the dialog just reads it.
 */
import Button from "@mui/material/Button";
import { the } from "../../config/registry.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import { useStreamValue } from "../../widgets/common/use_stream.ts";

/** Lists recent failed requests to the game's API, newest first. */
export default function ApiErrorDialog() {
  const { close } = usePageHandle();
  // Entries are shown through toReversed, which copies the array and leaves the log's own order
  // alone. Their keys count from the oldest entry: three entries have the numbers 3, 2 and 1 from
  // the top, and a fourth added at the end gets 4 without changing the others, so an expanded
  // entry stays expanded.
  const errorEntries = useStreamValue(the("ApiCallerController").apiErrorLog);
  return (
    <KuvoDialog
      title="API Error Log"
      onClose={close}
      maxWidth={560}
      actions={<Button onClick={() => close()}>Close</Button>}
    >
      {errorEntries.length === 0 ? (
        <p style={{ textAlign: "center" }}>No errors recorded.</p>
      ) : (
        errorEntries.toReversed().map((errorEntry, entryIndex) => (
          <details
            // biome-ignore lint/suspicious/noArrayIndexKey: two log entries may be identical
            key={`${errorEntry.timestamp.getTime()} ${errorEntries.length - entryIndex}`}
            className="k-card"
            style={{ padding: "8px 12px", marginBottom: 10, fontSize: "0.8125rem" }}
          >
            <summary style={{ cursor: "pointer" }}>
              <b>Time (ZCT):</b> {errorEntry.timestamp.toISOString().slice(0, 19).replace("T", " ")}
              <br />
              <b>API Version:</b> {errorEntry.apiVersion.toLowerCase()}
              <br />
              <b>Error:</b>
              <br />
              {errorEntry.title}
            </summary>
            <p className="k-t12" style={{ margin: "10px 6px", whiteSpace: "pre-wrap", overflowWrap: "anywhere" }}>
              DETAILS
              <br />
              {errorEntry.details}
            </p>
          </details>
        ))
      )}
    </KuvoDialog>
  );
}
