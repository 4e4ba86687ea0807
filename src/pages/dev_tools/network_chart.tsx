import { useState } from "react";
import {
  formatMilliseconds,
  getGridLineValues,
  getInitiatorColor,
  getLoadTime,
  getNameForSorting,
  parseFileUrl,
  type Resource,
} from "./resources.ts";

const getFileName = (resource: Resource) => parseFileUrl(resource)?.file ?? getNameForSorting(resource).split("?")[0];

/** Bar chart of the files' load times, in the order of the table. A tap on a bar shows its file name. */
export function NetworkChart({ resources }: { resources: readonly Resource[] }) {
  const [selected, setSelected] = useState<Resource | null>(null);
  const maxLoadTimeMs = Math.max(...resources.map(getLoadTime)) || 100;
  // Minimum height, so that a file with a load time of 0 has a visible bar.
  const minBarHeightMs = maxLoadTimeMs * 0.05;
  const getBarHeight = (ms: number) => `${(100 * ms) / (maxLoadTimeMs + minBarHeightMs)}%`;
  return (
    <div className="dt-chart">
      <div className="dt-lines" aria-hidden="true">
        {getGridLineValues(maxLoadTimeMs).map((ms) => (
          <span key={ms} style={{ bottom: getBarHeight(ms) }}>
            {formatMilliseconds(ms)}
          </span>
        ))}
      </div>
      <div className="dt-bars">
        {resources.map((resource, index) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: a web page may load the same file several times
            key={`${resource.name} ${index}`}
            type="button"
            className="k-tap"
            aria-label={`${getFileName(resource)}, ${formatMilliseconds(getLoadTime(resource))}`}
            onClick={() => setSelected(resource)}
            onPointerEnter={() => setSelected(resource)}
            onBlur={() => setSelected(null)}
            onPointerLeave={(event) => event.pointerType === "mouse" && setSelected(null)}
          >
            <span>
              <i
                style={{
                  height: getBarHeight(getLoadTime(resource) + minBarHeightMs),
                  background: getInitiatorColor(resource),
                }}
              />
            </span>
            {index}
          </button>
        ))}
      </div>
      {selected && (
        <p className="dt-tip" role="status">
          <b className="k-cut">{getFileName(selected)}</b>
          {formatMilliseconds(getLoadTime(selected))}
        </p>
      )}
    </div>
  );
}
