import type { Ref, RefObject } from "react";
import { useFocusBack } from "./use_focus_back.ts";

interface Props {
  label: string;
  placeholder?: string;
  value: string;
  onChange(value: string): void;
  /** Ends the search. */
  onEscape(): void;
  /** The button that opened it, where the field takes its place. */
  opener?: RefObject<HTMLElement | null>;
  ref?: Ref<HTMLInputElement>;
}

/** A search in an app bar, which the player has just asked for. */
export function FindField({ label, placeholder = label, value, onChange, onEscape, opener, ref }: Props) {
  useFocusBack(true, opener);
  return (
    <input
      ref={ref}
      // biome-ignore lint/a11y/noAutofocus: the player has just asked to type here
      autoFocus
      className="k-find"
      autoCorrect="off"
      placeholder={placeholder}
      aria-label={label}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={(event) => event.key === "Escape" && !event.nativeEvent.isComposing && onEscape()}
    />
  );
}
