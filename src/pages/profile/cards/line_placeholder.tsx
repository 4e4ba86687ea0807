import { useState } from "react";
import { wasLineShownOrUnknown } from "../saved_layout.ts";
import type { CardProps } from "./card_props.ts";

/**
 * Whether to reserve space for a line that hasn't loaded yet. True if the line was visible last time and data is still
 * loading.
 */
export function useShouldReserveLine({ isAllDataLoaded }: CardProps["page"], lineId: string): boolean {
  const [wasLineVisible] = useState(() => wasLineShownOrUnknown(lineId));
  return wasLineVisible && !isAllDataLoaded;
}

/** Reserves the space of a line that is still loading. `className`: the class of the loaded line. */
export const LinePlaceholder = ({ className }: { className: string }) => (
  <div className={`${className} p-late`}>
    <i className="k-ghost" />
  </div>
);
