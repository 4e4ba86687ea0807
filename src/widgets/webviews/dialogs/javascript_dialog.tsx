import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import type { Pages } from "../../../config/pages.ts";
import { focusForKeyboard } from "../../common/focus_for_keyboard.ts";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { createEnterHandler, ignoreHeldKey } from "../../common/on_enter.ts";
import { usePageHandle } from "../../common/page_handle.ts";
import { selectFieldText } from "../../common/select_field_text.ts";

const leavePageQuestion = "Leave this page? What you entered may be lost.";

/** Shows an alert, question or text prompt of a web page, or asks before leaving the page. */
export default function JavascriptDialog(props: Pages["JavascriptDialog"]) {
  const { kind, message, initial, host, isUnexpected } = props;
  const { close } = usePageHandle<"JavascriptDialog">();
  const [answer, setAnswer] = useState(initial);
  const acceptDialog = () => close({ accept: true, typedText: answer });
  const dialogHeading = `${host || "The page"} says`;
  // Names the website. Otherwise its question could look like one of the app's own and ask for the user's API key.
  const headingElement = <span style={{ overflowWrap: "anywhere" }}>{dialogHeading}</span>;
  const titleProps = kind === "beforeunload" ? { name: dialogHeading } : { title: headingElement };
  return (
    <KuvoDialog
      {...titleProps}
      onClose={() => close({ accept: false })}
      actions={
        <>
          {kind !== "alert" && <Button onClick={() => close({ accept: false })}>Cancel</Button>}
          <Button
            ref={kind === "prompt" || isUnexpected ? undefined : focusForKeyboard}
            onKeyDown={ignoreHeldKey}
            onClick={acceptDialog}
          >
            {kind === "beforeunload" ? "Leave" : "OK"}
          </Button>
        </>
      }
    >
      <p style={{ whiteSpace: "pre-line", overflowWrap: "anywhere", maxHeight: "50vh", overflowY: "auto" }}>
        {kind === "beforeunload" ? leavePageQuestion : message}
      </p>
      {kind === "prompt" && (
        <TextField
          fullWidth
          margin="dense"
          autoFocus
          inputRef={selectFieldText}
          slotProps={{ htmlInput: { "aria-label": message } }}
          value={answer}
          onChange={(event) => setAnswer(event.target.value)}
          onKeyDown={createEnterHandler(acceptDialog)}
        />
      )}
    </KuvoDialog>
  );
}
