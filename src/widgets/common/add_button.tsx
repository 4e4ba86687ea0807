import Button from "@mui/material/Button";
import { flushSync } from "react-dom";
import { layoutPartSelector } from "../../utils/layout_parts.ts";

interface Props {
  name: string;
  isAdded: boolean;
  add(): void;
}

/** Puts its row into the list above. It stays where it is, else a second tap would fall on the next row. */
export const AddButton = ({ name, isAdded, add }: Props) => (
  <Button
    color="success"
    aria-label={isAdded ? `${name} is added` : `Add ${name}`}
    disabled={isAdded}
    onClick={({ currentTarget: button }) => {
      const { top } = button.getBoundingClientRect();
      flushSync(add);
      const pushedBy = button.getBoundingClientRect().top - top;
      button.closest(layoutPartSelector("scroller"))?.scrollBy(0, pushedBy);
    }}
  >
    {isAdded ? "ADDED" : "ADD"}
  </Button>
);
