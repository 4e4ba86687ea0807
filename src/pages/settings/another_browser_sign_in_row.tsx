/*
 * Offers a settings row whose button copies a one-time sign-in address for another browser. The
 * host computer creates the address, the client device copies it, and a toast tells where it can
 * be used.
 */
import Button from "@mui/material/Button";
import { platform } from "../../platform/platform.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow } from "../../widgets/common/form.tsx";

export const anotherBrowserSignInLabel = "Let another browser in";

const anotherBrowserSignInHelp =
  "Copies an address that lets one browser in, once and within ten minutes. Open it there; the app on an iPhone's home screen has a field for it. Give it to nobody: it opens all that you see here.";

async function copySignInAddress() {
  const { clientDevice, hostComputer } = platform();
  try {
    const signInUrl = hostComputer.createSignInUrl();
    // Receives the promise, not the finished address, so that copying begins right in the tap.
    // Browsers may refuse clipboard access once a tap is too long ago, which waiting for the host
    // first could cause.
    await clientDevice.copyText(signInUrl);
    // A localhost address points each device to itself, so a phone couldn't use it. The toast then
    // adds instructions and stays for 12 seconds instead of 5.
    const isForThisComputerOnly = new URL(await signInUrl).hostname === "localhost";
    showToast({
      text: isForThisComputerOnly
        ? "Copied. It works once, within ten minutes, on this computer only.\n\nFor your phone, stop Zendra Kuvo, run npm start -- --listen 0.0.0.0 and scan the code that it prints."
        : "Copied. It works once, within ten minutes.",
      color: toastPalette.green,
      seconds: isForThisComputerOnly ? 12 : 5,
    });
  } catch {
    showToast({ text: "The address can't be copied here. Your computer's terminal prints one, too.", seconds: 5 });
  }
}

/** Lets the user sign in to this app in another browser. */
export const AnotherBrowserSignInRow = () => (
  <FormRow label={anotherBrowserSignInLabel} help={anotherBrowserSignInHelp} isHelpShownInFull>
    <Button variant="outlined" onClick={() => unawaited(copySignInAddress(), "way in")}>
      Copy address
    </Button>
  </FormRow>
);
