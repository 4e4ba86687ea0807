import "./option_row.css";
import type { ReactNode } from "react";
import { Icon } from "../../common/icon.tsx";

interface Props {
  /** A path from @mdi/js, or what stands in its place. */
  icon: ReactNode;
  text: string;
  /** There is nothing behind it yet. */
  isOff?: boolean;
  run(): void;
}

/** One of the browser's options. */
export const OptionRow = ({ icon, text, isOff, run }: Props) => (
  <button type="button" className="k-tap w-option" disabled={isOff} onClick={run}>
    {typeof icon === "string" ? <Icon path={icon} className="k-quiet" /> : icon}
    {text}
  </button>
);
