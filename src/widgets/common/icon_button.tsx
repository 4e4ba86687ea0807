import type { MouseEvent, ReactNode, Ref } from "react";
import { Icon } from "./icon.tsx";
import { useLongPress } from "./use_long_press.ts";

interface Props {
  path: string;
  /** What it does, in words. */
  label: string;
  onTap(event: MouseEvent<HTMLButtonElement>): void;
  onLongPress?(): void;
  color?: string;
  size?: "s" | "l";
  disabled?: boolean;
  /** For switches: whether it is on. */
  pressed?: boolean;
  /** Small beside text instead of a 44 px square; it still answers in 44 x 44. */
  small?: boolean;
  /**
   * In an app bar: its label, or this shorter word, stands beside the icon where the bar is wide enough. The label has
   * the word in it, for who says aloud what they see.
   */
  word?: boolean | string;
  className?: string;
  ref?: Ref<HTMLButtonElement>;
}

/** A button that is only an icon, or nearly. */
export function IconButton(props: Props) {
  const hold = useLongPress(props.onLongPress);
  return (
    <button
      ref={props.ref}
      type="button"
      className={["k-tap", props.small ? "k-hit" : "k-ib", props.word && "k-word", props.className]
        .filter(Boolean)
        .join(" ")}
      aria-label={props.label}
      title={props.label}
      aria-pressed={props.pressed}
      disabled={props.disabled}
      onClick={props.onTap}
      {...hold}
    >
      <Icon path={props.path} size={props.size} color={props.color} />
      {props.word && <b aria-hidden="true">{props.word === true ? props.label : props.word}</b>}
    </button>
  );
}

/** Words that invite to a tap, with the icon button that answers it: a tap on the words does, too. */
export const WithWords = ({ className, children }: { className: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the button is among its children
  <label className={className}>{children}</label>
);
