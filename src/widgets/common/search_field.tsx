import "./search_field.css";
import { mdiClose, mdiMagnify } from "@mdi/js";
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
  return (
    <p className="k-search">
      <Icon path={mdiMagnify} />
      <input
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
      {value !== "" && <IconButton path={mdiClose} label="Clear" onTap={() => onChange("")} />}
    </p>
  );
}
