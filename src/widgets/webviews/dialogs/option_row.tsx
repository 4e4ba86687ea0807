import "./option_row.css";
import type { ReactNode } from "react";
import { Icon } from "../../common/icon.tsx";

interface Props {
  /** The path of an icon from `@mdi/js`, or an element. */
  icon: ReactNode;
  text: string;
  isDisabled?: boolean;
  onTap(): void;
}

/** One option in the dialog for a web page. */
export const OptionButton = ({ icon, text, isDisabled, onTap }: Props) => (
  <button type="button" className="k-tap w-option" disabled={isDisabled} onClick={onTap}>
    {typeof icon === "string" ? <Icon path={icon} className="k-quiet" /> : icon}
    {text}
  </button>
);
