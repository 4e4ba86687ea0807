import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { keepFocus } from "../common/keep_focus.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { createEnterHandler } from "../common/on_enter.ts";
import { usePageHandle } from "../common/page_handle.ts";

/**
 * Shows a chat message, with a field for the user's reply. Stays open after the reply is sent, as many users write several
 * short ones.
 */
const ChatReplyDialog = observer(({ channelUrl }: Pages["ChatReplyDialog"]) => {
  const { close } = usePageHandle();
  const [hasSentReply, setHasSentReply] = useState(false);
  const replies = the("ChatReplies");
  const draft = replies.getDraft(channelUrl);
  if (!draft) return null;
  const { title, body, replyText } = draft;
  const isBlank = replyText.trim() === "";
  const sentReplyState = replies.getStateOfSentReply(channelUrl);
  const isEverythingSent = hasSentReply && isBlank && !sentReplyState;
  const send = () => {
    if (isBlank) return;
    replies.sendDraft(channelUrl);
    setHasSentReply(true);
  };
  /** Hides "Sent" when the user changes the text. They may delete a reply that the chat has refused. */
  const changeReply = (change: () => void) => {
    setHasSentReply(false);
    change();
  };
  return (
    <KuvoDialog
      isForTyping
      title={title}
      maxWidth={600}
      onClose={close}
      actions={
        <>
          <Button
            color="error"
            disabled={isBlank}
            style={{ marginRight: "auto" }}
            onMouseDown={keepFocus}
            onClick={() => changeReply(() => replies.deleteReplyText(channelUrl))}
          >
            Clear
          </Button>
          <Button onClick={() => close()}>Close</Button>
          <Button variant="contained" disabled={isBlank} onMouseDown={keepFocus} onClick={send}>
            Send
          </Button>
        </>
      }
    >
      <p className="k-answered">{body}</p>
      <TextField
        label="Type your reply"
        fullWidth
        multiline
        maxRows={4}
        value={replyText}
        // The space keeps the place of the text below the field.
        helperText={sentReplyState === "sending" ? "Sending..." : isEverythingSent ? "Sent" : " "}
        slotProps={{
          htmlInput: { "data-unsaved": false, autoCapitalize: "sentences", enterKeyHint: "send" },
          formHelperText: { role: "status" },
        }}
        onChange={({ target }) => changeReply(() => replies.setReplyText(channelUrl, target.value))}
        onKeyDown={(event) => event.shiftKey || createEnterHandler(send)(event)}
      />
    </KuvoDialog>
  );
});
export default ChatReplyDialog;
