import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import type { Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { keepFocus } from "../common/keep_focus.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { createEnterHandler } from "../common/on_enter.ts";
import { usePageHandle } from "../common/page_handle.ts";

/** Shows a chat message, with a field for the user's reply. Closes when the chat has confirmed the reply. */
const ChatReplyDialog = observer(({ channelUrl }: Pages["ChatReplyDialog"]) => {
  const { close } = usePageHandle();
  const replies = the("ChatReplies");
  const reply = replies.getReply(channelUrl);
  if (!reply) return null;
  const { title, body, replyText, state } = reply;
  const isBlank = replyText.trim() === "";
  const isSending = state === "sending";
  const isUnconfirmed = state === "unconfirmed" && !isBlank;
  const sendAndClose = async () => {
    if (await replies.sendReply(channelUrl)) close();
  };
  const send = () => unawaited(sendAndClose(), "reply");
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
            disabled={isSending || isBlank}
            style={{ marginRight: "auto" }}
            onMouseDown={keepFocus}
            onClick={() => replies.deleteReplyText(channelUrl)}
          >
            Clear
          </Button>
          <Button onClick={() => close()}>Close</Button>
          <Button variant="contained" disabled={isSending || isBlank} onClick={send}>
            {isSending ? "Sending..." : isUnconfirmed ? "Send again" : "Send"}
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
        error={isUnconfirmed}
        helperText={isUnconfirmed && "The chat hasn't confirmed your message"}
        slotProps={{
          htmlInput: { "data-unsent": false, readOnly: isSending, autoCapitalize: "sentences", enterKeyHint: "send" },
        }}
        onChange={(event) => replies.setReplyText(channelUrl, event.target.value)}
        onKeyDown={(event) => event.shiftKey || createEnterHandler(send)(event)}
      />
    </KuvoDialog>
  );
});
export default ChatReplyDialog;
