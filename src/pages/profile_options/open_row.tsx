/*
 * Draws a form row whose arrow button runs the given `open` function, passing the row's label
 * along with it.
 */
import { mdiArrowRight } from "@mdi/js";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";

interface Props {
  label: string;
  disabled?: boolean;
  inner?: boolean;
  /**
   * Called after a tap, not during render, so a page can be imported here when it is needed.
   */
  open(): Promise<unknown>;
}

/** A row that leads to another page. */
export function OpenRow({ label, disabled, inner, open }: Props) {
  return (
    <FormRow label={<span className={disabled ? "k-quiet" : ""}>{label}</span>} inner={inner}>
      <IconButton path={mdiArrowRight} label={label} disabled={disabled} onTap={() => unawaited(open, label)} />
    </FormRow>
  );
}
