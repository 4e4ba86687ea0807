import type { Ref, RefObject } from "react";
import { useRestoreFocus } from "./use_restore_focus.ts";

interface Props {
  label: string;
  placeholder?: string;
  value: string;
  onChange(value: string): void;
  /** Called on Escape, to close the search. */
  onEscape(): void;
  /**
   * The button that opened the field. Only needed if it is removed during the search: gets the focus back afterwards.
   */
  openerRef?: RefObject<HTMLElement | null>;
  ref?: Ref<HTMLInputElement>;
}

/** Search field in an app bar, shown after a tap on a search button. */
export function AppBarSearchField({ label, placeholder = label, value, onChange, onEscape, openerRef, ref }: Props) {
  useRestoreFocus(true, openerRef);
  return (
    <input
      ref={ref}
      // biome-ignore lint/a11y/noAutofocus: the user has just tapped the search button
      autoFocus
      className="k-find"
      autoCorrect="off"
      placeholder={placeholder}
      aria-label={label}
      data-unsaved={false}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={(event) => event.key === "Escape" && !event.nativeEvent.isComposing && onEscape()}
    />
  );
}
