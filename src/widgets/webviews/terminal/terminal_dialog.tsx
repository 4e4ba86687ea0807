/*
 * Shows the recorded lines of one tab in a large dialog, with a field for running JavaScript in
 * its page. The lines come from TerminalProvider under the page's tabUid, while typed code goes
 * straight to the page and is kept only in the dialog's own state until it is sent.
 */
import { mdiSend } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { Pages } from "../../../config/pages.ts";
import { the } from "../../../config/registry.ts";
import { copyText } from "../../../services/copy_text.ts";
import { toastPalette } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { IconButton } from "../../common/icon_button.tsx";
import { ListDialog } from "../../common/list_dialog.tsx";
import { noAutoCorrectProps } from "../../common/no_auto_correct.ts";
import { usePageHandle } from "../../common/page_handle.ts";
import { replaceCurlyQuotes, runCodeWithoutWaiting } from "./run_code.ts";
import { TerminalLines } from "./terminal_lines.tsx";

const copyTerminalText = (text: string) =>
  copyText(text, { text: "Terminal copied to the clipboard!", color: toastPalette.green, isAboutBrowser: true });

/** The terminal of a web page as a large dialog. */
const TerminalDialog = observer(({ page }: Pages["TerminalDialog"]) => {
  const { close } = usePageHandle();
  const [code, setCode] = useState("");
  const terminal = the("TerminalProvider");
  const { tabUid } = page.properties;
  // Read while rendering inside an observer, so the buttons for copying and clearing can follow
  // the lines as they come and go.
  const isTerminalEmpty = terminal.getLinesNewestFirst(tabUid).length === 0;
  const runTypedCode = () => {
    // Input of only spaces or line breaks isn't run, but the field is still emptied. Curly quotes
    // are replaced everywhere, also inside string literals: alert(“hi”) runs as alert("hi").
    if (code.trim() !== "") runCodeWithoutWaiting(page, replaceCurlyQuotes(code));
    // Empties the field at once, without waiting for the code to finish, so code that fails has to
    // be typed again.
    setCode("");
  };
  return (
    <ListDialog
      title="Terminal"
      onClose={close}
      actions={
        <>
          <Button
            disabled={isTerminalEmpty}
            onClick={() => unawaited(copyTerminalText(terminal.getTerminal(tabUid)), "copy terminal")}
          >
            Copy All
          </Button>
          <Button disabled={isTerminalEmpty} onClick={() => terminal.clearTerminal(tabUid)}>
            Clear
          </Button>
          <Button onClick={() => close()}>Close</Button>
        </>
      }
    >
      <div className="k-grow">
        <TerminalLines tabUid={tabUid} />
      </div>
      <div className="k-line">
        <TextField
          className="k-code"
          label="Enter JS code"
          fullWidth
          multiline
          maxRows={5}
          value={code}
          onChange={(event) => setCode(event.target.value)}
          slotProps={{ htmlInput: noAutoCorrectProps }}
        />
        <IconButton icon={mdiSend} color="var(--green)" label="Send" onTap={runTypedCode} />
      </div>
    </ListDialog>
  );
});
export default TerminalDialog;
