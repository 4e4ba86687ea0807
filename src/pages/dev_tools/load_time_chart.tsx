import { useState } from "react";
import {
  formatMilliseconds,
  getFileNameHostAndImageType,
  getGridLineValues,
  getInitiatorColor,
  getNameForSorting,
  getResourceLoadMs,
  type Resource,
} from "./resources.ts";

const getResourceFileName = (resource: Resource) =>
  getFileNameHostAndImageType(resource)?.fileName ?? getNameForSorting(resource).split("?")[0];

/** Bar chart of the load times of a web page's files, in the table's order. A tap on a bar shows the file's name. */
export function ResourceLoadTimesChart({ resources }: { resources: readonly Resource[] }) {
  const [selected, setSelected] = useState<Resource | null>(null);
  const maxLoadTimeMs = Math.max(...resources.map(getResourceLoadMs)) || 100;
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
            aria-label={`${getResourceFileName(resource)}, ${formatMilliseconds(getResourceLoadMs(resource))}`}
            onClick={() => setSelected(resource)}
            onPointerEnter={() => setSelected(resource)}
            onBlur={() => setSelected(null)}
            onPointerLeave={(event) => event.pointerType === "mouse" && setSelected(null)}
          >
            <span>
              <i
                style={{
                  height: getBarHeight(getResourceLoadMs(resource) + minBarHeightMs),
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
          <b className="k-cut">{getResourceFileName(selected)}</b>
          {formatMilliseconds(getResourceLoadMs(selected))}
        </p>
      )}
    </div>
  );
}
