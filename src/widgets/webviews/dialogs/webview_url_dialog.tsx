/*
 * Builds the options menu of one web page, which may be a browser tab or a page outside the tabs.
 * Entries that work on both use the page itself, while searching, zooming, the terminal switch,
 * developer tools and user scripts appear if the page has tab actions. Most entries close the menu
 * before they act; the zoom buttons and the terminal switch leave it open, so that they can be
 * used repeatedly. Zoom steps go through the settings as well as the page, which keeps the shown
 * number and the open page in step.
 */
import {
  mdiAccountGroup,
  mdiContentCopy,
  mdiHeart,
  mdiHeartPlus,
  mdiHome,
  mdiMagnify,
  mdiMinus,
  mdiOpenInNew,
  mdiPlus,
  mdiRefresh,
  mdiScript,
  mdiSend,
  mdiWeb,
} from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { Pages } from "../../../config/pages.ts";
import { find, the } from "../../../config/registry.ts";
import type { WebPageInAnyBrowser } from "../../../models/browser/web_view_page.ts";
import { platform } from "../../../platform/platform.ts";
import { showDialog } from "../../../providers/navigation.ts";
import { copyText } from "../../../services/copy_text.ts";
import { getGamePage } from "../../../services/game_page.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { completeTypedAddress, getAddressFormatError } from "../../../services/secure_address.ts";
import { showBrowserToast, toastPalette } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { SwitchRow } from "../../common/form.tsx";
import { Icon } from "../../common/icon.tsx";
import { IconButton } from "../../common/icon_button.tsx";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { createEnterHandler } from "../../common/on_enter.ts";
import { usePageHandle } from "../../common/page_handle.ts";
import { getOpponentIdForAssist, requestFactionAssistAfterDialog } from "../assist/request_faction_assist.ts";
import { openFindBar } from "../page/find_in_page.ts";
import { DevToolsCooldownButton } from "./dev_tools_cooldown_button.tsx";
import { OptionButton } from "./option_row.tsx";

/** The menu of a web page: its address, shortcuts, search, zoom and developer tools. */
const WebviewUrlDialog = observer(({ page }: { page: WebPageInAnyBrowser }) => {
  const { close } = usePageHandle();
  // Keeps the address from the time the menu was opened. Copying, saving as a shortcut and opening
  // externally all use this one, even if the page moves on meanwhile.
  const [url] = useState(page.currentUrl);
  const [typedAddress, setTypedAddress] = useState("");
  const [addressError, setAddressError] = useState("");

  // Returns a handler instead of running anything, so it can be passed straight to a button. The
  // menu closes first, so a dialog or page that the action opens isn't the one that gets closed.
  const closeAndRun = (run: () => void) => () => {
    close();
    run();
  };
  // The type parameter ties the props to the dialog's name, so props of another dialog don't
  // compile.
  const openDialog = <N extends keyof Pages>(name: N, props: Pages[N]) => closeAndRun(() => showDialog(name, props));

  // Runs for both the Enter key and the "Go" button. An empty error text means that the address is
  // valid; otherwise the menu stays open and shows the text below the field.
  const openTypedAddress = () => {
    const newAddressError = getAddressFormatError(typedAddress);
    setAddressError(newAddressError);
    // The second pair of parentheses runs the handler that closeAndRun returns; without it,
    // nothing would happen. The address is completed after the check has passed, which is what the
    // non-null assertion relies on.
    if (newAddressError === "") closeAndRun(() => page.loadUrl(completeTypedAddress(typedAddress)!))();
  };

  const copyUrl = closeAndRun(() => {
    if (url === "") {
      showBrowserToast({ text: "This page has no address yet." });
      return;
    }
    // Shortens the address for the message alone; the full one is copied. An address of 60
    // characters is shown whole, one of 61 as its first 60 and three dots.
    const shortUrl = url.length > 60 ? `${url.slice(0, 60)}...` : url;
    const copiedToast = {
      text: `Link copied! [${shortUrl}]`,
      color: toastPalette.green,
      seconds: 1.5,
      isAboutBrowser: true,
    };
    unawaited(copyText(url, copiedToast), "copy address");
  });

  const { tabOnlyActions } = page;
  // Null for a page that offers no opponent to ask assistance for, which leaves out the red button
  // at the top.
  const opponentId = getOpponentIdForAssist(getGamePage(url));
  return (
    <KuvoDialog
      badge={{ icon: mdiWeb }}
      title="Options"
      onClose={() => close()}
      actions={<Button onClick={() => close()}>Close</Button>}
    >
      {opponentId !== null && (
        <Button
          fullWidth
          variant="contained"
          color="error"
          startIcon={<Icon path={mdiAccountGroup} />}
          onClick={closeAndRun(() => unawaited(requestFactionAssistAfterDialog(opponentId), "faction assistance"))}
        >
          Faction assistance
        </Button>
      )}
      <div className="k-line">
        <TextField
          label="Browse URL"
          fullWidth
          margin="dense"
          value={typedAddress}
          error={addressError !== ""}
          helperText={addressError}
          slotProps={{
            htmlInput: {
              maxLength: 300,
              inputMode: "url",
              enterKeyHint: "go",
              autoCapitalize: "none",
              autoCorrect: "off",
            },
          }}
          onChange={(event) => {
            setTypedAddress(event.target.value);
            // Removes the old error at the first change, as it was about the previous text. The
            // new text is checked when it is submitted.
            setAddressError("");
          }}
          onKeyDown={createEnterHandler(openTypedAddress)}
        />
        <IconButton icon={mdiSend} label="Go" onTap={openTypedAddress} />
      </div>
      <OptionButton icon={mdiHome} text="Zendra Home" onTap={closeAndRun(() => page.loadUrl(getGameUrl("")))} />
      <OptionButton icon={mdiContentCopy} text="Copy URL" onTap={copyUrl} />
      <OptionButton
        icon={mdiHeart}
        text="Browse shortcuts"
        isDisabled={the("ShortcutsProvider").activeShortcuts.length === 0}
        onTap={openDialog("WebviewShortcutsDialog", { pageToLoadIn: page })}
      />
      <OptionButton
        icon={mdiHeartPlus}
        text="Save as shortcut"
        onTap={openDialog("CustomShortcutDialog", { initialName: page.pageTitle, url })}
      />
      {tabOnlyActions && (
        <OptionButton icon={mdiMagnify} text="Find in page" onTap={closeAndRun(() => openFindBar(page))} />
      )}
      <OptionButton
        icon={mdiOpenInNew}
        text="External browser"
        onTap={closeAndRun(
          () => platform().clientDevice.isUrlSafeToOpen(url) && platform().clientDevice.openUrlExternally(url),
        )}
      />
      {tabOnlyActions && <ZoomRow onScaleChange={tabOnlyActions.setZoomPercent} />}
      {tabOnlyActions && (
        <>
          <hr className="w-rule" />
          <SwitchRow
            label="Quick terminal"
            value={the("SettingsProvider").terminalEnabled}
            onChange={(on) => the("SettingsProvider").changeTerminalEnabled(on)}
          />
          <DevToolsCooldownButton onTap={closeAndRun(tabOnlyActions.openDevTools)} />
        </>
      )}
      {tabOnlyActions && find("UserScriptsProvider") && (
        <OptionButton
          icon={mdiScript}
          text="User Scripts"
          onTap={closeAndRun(() => {
            // Hides the browser before the page for scripts opens, in the same order as on the way
            // to the shortcuts page.
            the("WebViewProvider").browserShowInForeground = false;
            unawaited(the("Navigation").openPage("UserScriptsPage", { openedFromBrowser: true }), "user scripts");
          })}
        />
      )}
    </KuvoDialog>
  );
});
/** Returns the next zoom step in percent; 0 is the engine's own scale. */
function getNextLargerOrSmallerZoom(scale: number, isLarger: boolean): number {
  // 0 isn't a percentage to count from: "Larger" starts at 100 rather than at 5, and "Smaller" has
  // nothing to reduce.
  if (scale === 0) return isLarger ? 100 : 0;
  // Stops at 350, so 348 becomes 350 and not 353. The inner maximum keeps a scale that is already
  // higher, such as 400, from dropping to 350 when the user asks for a larger one.
  if (isLarger) return Math.min(scale + 5, Math.max(scale, 350));
  // 105 becomes 100, while 100 or less is returned unchanged.
  return scale > 100 ? scale - 5 : scale;
}

export default WebviewUrlDialog;

/** Changes the scale of web pages, also for new tabs. */
const ZoomRow = observer(({ onScaleChange }: { onScaleChange(scale: number): void }) => {
  const settings = the("SettingsProvider");
  const scale = settings.androidBrowserScale;
  // Stores the scale first, which new tabs start with and which this row shows, then applies it to
  // the open page. Leaving out either step would make the two differ.
  const setScale = (next: number) => {
    settings.setAndroidBrowserScale(next);
    onScaleChange(next);
  };
  // Shows no number at 0, as the engine then picks the scale and "0 %" would be misleading.
  return (
    <div className="k-line" style={{ minHeight: 44 }}>
      <span className="k-grow">Zoom{scale === 0 ? "" : `: ${scale} %`}</span>
      <IconButton icon={mdiMinus} label="Smaller" onTap={() => setScale(getNextLargerOrSmallerZoom(scale, false))} />
      <IconButton icon={mdiRefresh} label="Normal size" onTap={() => setScale(0)} />
      <IconButton icon={mdiPlus} label="Larger" onTap={() => setScale(getNextLargerOrSmallerZoom(scale, true))} />
    </div>
  );
});
