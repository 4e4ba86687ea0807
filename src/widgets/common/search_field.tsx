import "./search_field.css";
import { mdiClose, mdiMagnify } from "@mdi/js";
import { type MouseEvent, useRef } from "react";
import { Icon } from "./icon.tsx";
import { IconButton } from "./icon_button.tsx";

interface Props {
  placeholder: string;
  value: string;
  onChange(value: string): void;
  maxLength?: number;
}

/** Search field that filters the list below it. */
export function SearchField({ placeholder, value, onChange, maxLength }: Props) {
  const inputRef = useRef<HTMLInputElement>(null);
  const clearText = ({ detail }: MouseEvent) => {
    onChange("");
    // Focuses the field if the "Clear" button was pressed with the keyboard, because the button disappears and keyboard
    // users would lose their place. After a tap the field isn't focused, because phones would open their keyboard.
    if (detail === 0) inputRef.current?.focus();
  };
  return (
    <p className="k-search">
      <Icon path={mdiMagnify} />
      <input
        ref={inputRef}
        type="text"
        enterKeyHint="search"
        autoComplete="off"
        autoCorrect="off"
        spellCheck={false}
        placeholder={placeholder}
        aria-label={placeholder}
        maxLength={maxLength}
        data-unsaved={false}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      {value !== "" && <IconButton icon={mdiClose} label="Clear" onTap={clearText} />}
    </p>
  );
}
