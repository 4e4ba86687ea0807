import "./search_field.css";
import { mdiClose, mdiMagnify } from "@mdi/js";
import { type MouseEvent, useRef } from "react";
import { Icon } from "./icon.tsx";
import { IconButton } from "./icon_button.tsx";

interface Props {
  placeholder: string;
  value: string;
  onChange(value: string): void;
  mostLetters?: number;
}

/** Looks through the list below it. */
export function SearchField({ placeholder, value, onChange, mostLetters }: Props) {
  const field = useRef<HTMLInputElement>(null);
  const clear = ({ detail }: MouseEvent) => {
    onChange("");
    // The button goes, and who pressed it by a key would be nowhere. After a tap a phone would bring up its keyboard.
    if (detail === 0) field.current?.focus();
  };
  return (
    <p className="k-search">
      <Icon path={mdiMagnify} />
      <input
        ref={field}
        type="text"
        enterKeyHint="search"
        autoComplete="off"
        autoCorrect="off"
        spellCheck={false}
        placeholder={placeholder}
        aria-label={placeholder}
        maxLength={mostLetters}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      {value !== "" && <IconButton path={mdiClose} label="Clear" onTap={clear} />}
    </p>
  );
}
