import Button from "@mui/material/Button";
import { flushSync } from "react-dom";
import { getLayoutPartSelector } from "../../utils/layout_parts.ts";

interface Props {
  name: string;
  isAdded: boolean;
  onAdd(): void;
}

/**
 * Adds a row's item to the list above, then scrolls down by the height that the list has grown. The button stays under
 * the finger, else a second tap would hit the next row.
 */
export const AddButtonKeepingPosition = ({ name, isAdded, onAdd }: Props) => (
  <Button
    color="success"
    aria-label={isAdded ? `${name} is added` : `Add ${name}`}
    disabled={isAdded}
    onClick={({ currentTarget: button }) => {
      const { top } = button.getBoundingClientRect();
      flushSync(onAdd);
      const movedByPx = button.getBoundingClientRect().top - top;
      button.closest(getLayoutPartSelector("scroller"))?.scrollBy(0, movedByPx);
    }}
  >
    {isAdded ? "ADDED" : "ADD"}
  </Button>
);
