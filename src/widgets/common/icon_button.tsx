import type { MouseEvent, ReactNode, Ref } from "react";
import { Icon } from "./icon.tsx";
import { useLongPress } from "./use_long_press.ts";

interface Props {
  icon: string;
  /** Accessible label and tooltip: what the button does. */
  label: string;
  onTap(event: MouseEvent<HTMLButtonElement>): void;
  onLongPress?(): void;
  color?: string;
  iconSize?: "s" | "l";
  disabled?: boolean;
  /** Only for toggle buttons: whether the button is on. */
  isPressed?: boolean;
  /**
   * Makes the button as small as its icon, for use beside text, instead of a 44 px square. Taps within 44 x 44 px still
   * count.
   */
  isSmall?: boolean;
  /**
   * Visible text. CSS shows it beside the icon in a wide app bar and below the icon in the trade panel, and hides it
   * elsewhere. True shows the label. A string must be part of the label, because users of voice control say what they
   * see.
   */
  captionIfRoom?: boolean | string;
  className?: string;
  ref?: Ref<HTMLButtonElement>;
}

/** A button with an icon. In a wide app bar it can also have a caption. */
export function IconButton(props: Props) {
  const longPressHandlers = useLongPress(props.onLongPress);
  return (
    <button
      ref={props.ref}
      type="button"
      className={["k-tap", props.isSmall ? "k-hit" : "k-ib", props.captionIfRoom && "k-word", props.className]
        .filter(Boolean)
        .join(" ")}
      aria-label={props.label}
      title={props.label}
      aria-pressed={props.isPressed}
      disabled={props.disabled}
      onClick={props.onTap}
      {...longPressHandlers}
    >
      <Icon path={props.icon} size={props.iconSize} color={props.color} />
      {props.captionIfRoom && (
        <b aria-hidden="true">{props.captionIfRoom === true ? props.label : props.captionIfRoom}</b>
      )}
    </button>
  );
}

/** Text with an icon button in it. A tap on the text activates the button, too. */
export const LabelThatActivatesButton = ({ className, children }: { className: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the children include the button
  <label className={className}>{children}</label>
);
