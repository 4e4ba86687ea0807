import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import type { Pages } from "../../../config/pages.ts";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { onEnter } from "../../common/on_enter.ts";
import { useOpenPage } from "../../common/open_page.ts";

const leave = "Leave this page? What you entered may be lost.";

/** What a page itself tells or asks. */
export default function PageDialog({ kind, text, initial }: Pages["PageDialog"]) {
  const { close } = useOpenPage<"PageDialog">();
  const [answer, setAnswer] = useState(initial);
  const accept = () => close({ accept: true, text: answer });
  return (
    <KuvoDialog
      name="The page says"
      onClose={() => close({ accept: false })}
      actions={
        <>
          {kind !== "alert" && <Button onClick={() => close({ accept: false })}>Cancel</Button>}
          <Button onClick={accept}>{kind === "beforeunload" ? "Leave" : "OK"}</Button>
        </>
      }
    >
      <p style={{ whiteSpace: "pre-line", overflowWrap: "anywhere", maxHeight: "50vh", overflowY: "auto" }}>
        {kind === "beforeunload" ? leave : text}
      </p>
      {kind === "prompt" && (
        <TextField
          fullWidth
          margin="dense"
          autoFocus
          slotProps={{ htmlInput: { "aria-label": text } }}
          value={answer}
          onChange={(event) => setAnswer(event.target.value)}
          onKeyDown={onEnter(accept)}
        />
      )}
    </KuvoDialog>
  );
}
