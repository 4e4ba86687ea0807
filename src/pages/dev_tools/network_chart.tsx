import { useState } from "react";
import { colorOf, fileOf, formatMilliseconds, lastPartOf, type Resource, stepsTo, timeOf } from "./resources.ts";

const nameOf = (resource: Resource) => fileOf(resource)?.file ?? lastPartOf(resource).split("?")[0];

/** How long each file took, in the order of the table. A bar that is touched says which it is. */
export function NetworkChart({ resources }: { resources: readonly Resource[] }) {
  const [touched, setTouched] = useState<Resource | null>(null);
  const most = Math.max(...resources.map(timeOf)) || 100;
  // A file that took no time has a bar, too.
  const least = most * 0.05;
  const heightOf = (ms: number) => `${(100 * ms) / (most + least)}%`;
  return (
    <div className="dt-chart">
      <div className="dt-lines" aria-hidden="true">
        {stepsTo(most).map((ms) => (
          <span key={ms} style={{ bottom: heightOf(ms) }}>
            {formatMilliseconds(ms)}
          </span>
        ))}
      </div>
      <div className="dt-bars">
        {resources.map((resource, place) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: a page may load a file twice, even at the same moment
            key={`${resource.name} ${place}`}
            type="button"
            className="k-tap"
            aria-label={`${nameOf(resource)}, ${formatMilliseconds(timeOf(resource))}`}
            onClick={() => setTouched(resource)}
            onPointerEnter={() => setTouched(resource)}
            onBlur={() => setTouched(null)}
            onPointerLeave={(event) => event.pointerType === "mouse" && setTouched(null)}
          >
            <span>
              <i style={{ height: heightOf(timeOf(resource) + least), background: colorOf(resource) }} />
            </span>
            {place}
          </button>
        ))}
      </div>
      {touched && (
        <p className="dt-tip" role="status">
          <b className="k-cut">{nameOf(touched)}</b>
          {formatMilliseconds(timeOf(touched))}
        </p>
      )}
    </div>
  );
}
