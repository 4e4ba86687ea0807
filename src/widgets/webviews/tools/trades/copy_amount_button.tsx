/*
 * Renders a button that copies a trade's amount as formatted text and reports the result in a
 * toast. While the amount is undefined, the button is disabled and its label has no number.
 */
import { mdiContentCopy } from "@mdi/js";
import { platform } from "../../../../platform/platform.ts";
import { formatInteger } from "../../../../utils/numbers.ts";
import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import { IconButton } from "../../../common/icon_button.tsx";

function copyAmount(amount: number) {
  const text = formatInteger(amount);
  unawaited(async () => {
    try {
      // The green toast has to come after this wait, so that it appears only once copying has
      // succeeded. A rejection goes to the `catch` block, which shows the red one.
      await platform().clientDevice.copyText(text);
      const message = `The trade amount of ${text} was copied to clipboard!`;
      showBrowserToast({ text: message, color: toastPalette.green, seconds: 5 });
    } catch {
      const message = "There was an error, no information copied!";
      showBrowserToast({ text: message, color: toastPalette.red, seconds: 5 });
    }
  }, "copy");
}

interface Props {
  /** The amount to copy; undefined while unknown. */
  amount: number | undefined;
  captionIfRoom?: string;
}

export const CopyAmountButton = ({ amount, captionIfRoom }: Props) => (
  <IconButton
    icon={mdiContentCopy}
    label={amount === undefined ? "Copy" : `Copy ${formatInteger(amount)}`}
    captionIfRoom={captionIfRoom}
    className="k-quiet"
    disabled={amount === undefined}
    onTap={() => amount !== undefined && copyAmount(amount)}
  />
);
