import "./option_row.css";
import type { ReactNode } from "react";
import { Icon } from "../../common/icon.tsx";

interface Props {
  /** The path of an icon from `@mdi/js`, or an element. */
  icon: ReactNode;
  text: string;
  /** Whether the option is disabled. */
  isOff?: boolean;
  run(): void;
}

/** One option in the dialog for a web page. */
export const OptionRow = ({ icon, text, isOff, run }: Props) => (
  <button type="button" className="k-tap w-option" disabled={isOff} onClick={run}>
    {typeof icon === "string" ? <Icon path={icon} className="k-quiet" /> : icon}
    {text}
  </button>
);
