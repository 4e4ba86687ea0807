/*
 * Shows one file of the network table in a dialog: a preview if it is an image, a list of facts,
 * and a bar for each phase of the request. Missing texts appear as "N/A", and missing times and
 * sizes count as 0. A tap switches the preview between small and large, and only the large one
 * reacts to the zoom handlers.
 */
import Button from "@mui/material/Button";
import { useState } from "react";
import { copyText } from "../../services/copy_text.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import type { TabPage } from "../../widgets/webviews/page/page_module.ts";
import { ExpandableText } from "./expandable_text.tsx";
import { LoadedImage } from "./loaded_image.tsx";
import {
  formatBytes,
  formatMilliseconds,
  getImageMimeTypeOrEmpty,
  getRequestPhaseDurations,
  getResourceLoadMs,
  type Resource,
} from "./resources.ts";
import { useImageZoom } from "./use_zoom.ts";

const copyUrl = (url: string) => copyText(url, { text: "URL copied to clipboard", seconds: 4, isAboutBrowser: true });

/** Shows the details of a file that the web page has loaded. */
export function ResourceDetailsDialog({
  resource,
  page,
  onClose,
}: {
  resource: Resource;
  page: TabPage;
  onClose(): void;
}) {
  const [isLarge, setIsLarge] = useState(false);
  const zoom = useImageZoom();
  const { name, entryType, initiatorType, startTime, transferSize, decodedBodySize } = resource;
  // An empty result leaves out the preview.
  const imageType = getImageMimeTypeOrEmpty(name ?? "");
  // Pairs of a label and milliseconds. The section is left out unless at least one phase took
  // longer than 0.
  const requestPhases = getRequestPhaseDurations(resource);
  // Also the scale of the phase bars: a phase of 30 ms in a total of 120 ms fills 0.25 of its bar.
  // The share is capped at 1, and a total of 0 gives empty bars instead of a division by zero.
  const loadTimeMs = getResourceLoadMs(resource);
  // The labels serve as React keys, so they must differ. Values must be strings, because
  // `ExpandableText` shortens long ones, such as a URL of more than 5000 characters.
  const detailRows = [
    ["URL:", name ?? "N/A"],
    ["Entry Type:", entryType ?? "N/A"],
    ["Initiator:", initiatorType ?? "N/A"],
    ["Start Time:", formatMilliseconds(startTime ?? 0)],
    ["Total Duration:", formatMilliseconds(loadTimeMs)],
    ["Transfer Size:", formatBytes(transferSize ?? 0)],
    ["Decoded Size:", formatBytes(decodedBodySize ?? 0)],
  ] as const;
  return (
    <KuvoDialog
      title="Resource Details"
      onClose={onClose}
      actions={
        <>
          <Button onClick={() => unawaited(copyUrl(name ?? ""), "copy address")}>Copy URL</Button>
          <Button onClick={onClose}>Close</Button>
        </>
      }
    >
      {imageType && (
        <button
          type="button"
          className={`k-tap dt-preview ${isLarge ? "large" : ""}`}
          aria-label={isLarge ? "Smaller" : "Larger"}
          onClick={() => {
            // The click that follows a drag of the large image must not shrink it. The small image
            // has no drag handlers, so a tap on it needs no such check.
            if (isLarge && zoom.hasDraggedImage()) return;
            setIsLarge(!isLarge);
            // Runs for both directions, so that neither size starts with an earlier zoom or
            // offset.
            zoom.reset();
          }}
          {...(isLarge ? zoom.handlers : {})}
        >
          <span className="dt-zoom" style={{ transform: zoom.transform }}>
            <LoadedImage page={page} url={name!} mimeType={imageType} placeholderIconSize="xl" />
          </span>
        </button>
      )}
      <dl className="dt-facts">
        {detailRows.map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>
              <ExpandableText text={value} />
            </dd>
          </div>
        ))}
      </dl>
      {requestPhases.some(([, ms]) => ms > 0) && (
        <section className="dt-phases">
          <h3>Timing Breakdown</h3>
          {requestPhases.map(([label, ms]) => (
            <p key={label}>
              <span>{label}</span>
              <span className="k-quiet">{formatMilliseconds(ms)}</span>
              <i style={{ ["--part" as string]: loadTimeMs > 0 ? Math.min(1, ms / loadTimeMs) : 0 }} />
            </p>
          ))}
        </section>
      )}
    </KuvoDialog>
  );
}
