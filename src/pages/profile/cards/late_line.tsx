import { useState } from "react";
import { stoodThere } from "../card_rooms.ts";
import type { CardProps } from "./card_props.ts";

/** Whether a line that comes late keeps its place: it was there last time, and the page doesn't know all yet. */
export function useKeepsPlace({ complete }: CardProps["page"], line: string): boolean {
  const [stood] = useState(() => stoodThere(line));
  return stood && !complete;
}

/** The place of such a line. `className`: that of the line itself. */
export const LatePlace = ({ className }: { className: string }) => (
  <div className={`${className} p-late`}>
    <i className="k-ghost" />
  </div>
);
