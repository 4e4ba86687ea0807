import { mdiLock } from "@mdi/js";
import Button from "@mui/material/Button";
import Dialog from "@mui/material/Dialog";
import DialogActions from "@mui/material/DialogActions";
import DialogContent from "@mui/material/DialogContent";
import TextField from "@mui/material/TextField";
import { runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import type { WebPageQuestion } from "../../../providers/web_view/web_page_questions.ts";
import { isTypingText } from "../../../utils/back_gesture.ts";
import { focusForKeyboard } from "../../common/focus_for_keyboard.ts";
import { Icon } from "../../common/icon.tsx";
import { noAutoCorrectProps } from "../../common/no_auto_correct.ts";
import { createEnterHandler, ignoreHeldKey } from "../../common/on_enter.ts";
import { rememberFocus } from "../../common/use_restore_focus.ts";
import { isVisibleAndNotInert } from "./text_input_forwarder.ts";

const acceptButtonTexts = { alert: "OK", confirm: "OK", prompt: "OK", beforeunload: "Leave", login: "Send" };

/** Shows a question of a web page over `container`, in which its picture lies. The rest of the app stays usable. */
export const WebPageQuestionDialog = observer(
  ({ question, container }: { question: WebPageQuestion; container: HTMLElement }) => {
    const { kind, host, message, fields, close } = question;
    const accept = () => close({ ...fields });
    const cardRef = useRef<HTMLDivElement>(null);
    const headingId = useId();
    const [restoreFocus] = useState(rememberFocus);
    const takeFocus = () => {
      // In split screen or in the notifications, the user may be typing in a field of the app.
      if (isTypingText(document.activeElement) && isVisibleAndNotInert(document.activeElement!)) return;
      const controls = cardRef.current!.querySelectorAll<HTMLElement>("input, button");
      const firstField = controls[0] instanceof HTMLInputElement ? controls[0] : undefined;
      focusForKeyboard(question.isUnexpected ? cardRef.current : (firstField ?? [...controls].at(-1)));
      if (firstField?.value === question.initial) firstField?.select();
    };
    useEffect(
      () => () => {
        // Leaves the focus where the user has moved it meanwhile.
        if (document.activeElement === document.body) restoreFocus();
      },
      [restoreFocus],
    );
    /** Keeps the focus in the question when the user presses Tab. */
    const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
      const controls = [...event.currentTarget.querySelectorAll<HTMLElement>("input, button")];
      if (event.key !== "Tab" || event.target !== controls.at(event.shiftKey ? 0 : -1)) return;
      event.preventDefault();
      controls.at(event.shiftKey ? -1 : 0)?.focus();
    };
    const renderField = (name: keyof typeof fields, label?: string, type?: "password") => (
      <TextField
        label={label}
        type={type}
        fullWidth
        margin="dense"
        autoComplete="off"
        slotProps={{ htmlInput: label ? noAutoCorrectProps : { "aria-label": message } }}
        value={fields[name]}
        onChange={({ target }) => runInAction(() => Object.assign(fields, { [name]: target.value }))}
        onKeyDown={createEnterHandler(accept)}
      />
    );
    const cardStyle = { m: 3, width: "calc(100% - 48px)", maxWidth: 400, overflow: "visible", outline: "none" };
    return (
      <Dialog
        open
        container={container}
        disableAutoFocus
        disableEnforceFocus
        disableRestoreFocus
        disableScrollLock
        aria-labelledby={headingId}
        onClose={(_, reason) => reason === "escapeKeyDown" && close(null)}
        sx={{ position: "absolute", zIndex: 1 }}
        slotProps={{
          transition: { onEnter: takeFocus },
          backdrop: { sx: { position: "absolute" } },
          paper: { ref: cardRef, tabIndex: -1, onKeyDown, sx: cardStyle },
        }}
      >
        {kind === "login" && (
          <span className="k-dialog-badge">
            <Icon path={mdiLock} size="xl" />
          </span>
        )}
        <DialogContent
          sx={{ px: 4, pt: kind === "login" ? 11 : 5, pb: 0, overflowWrap: "anywhere", maxHeight: "60vh" }}
        >
          {/* Names the website. Otherwise its question could look like one of the app's own and ask for the API key. */}
          <h2 id={headingId} style={{ textAlign: "center", fontSize: "1.125rem", marginBottom: 10 }}>
            {kind === "login" ? "Authentication Required" : `${host || "The page"} says`}
          </h2>
          {kind === "login" ? (
            <>
              <p className="k-quiet k-t12">
                {host} {message && `(${message})`}
              </p>
              {renderField("user", "User")}
              {renderField("password", "Password", "password")}
            </>
          ) : (
            <p style={{ whiteSpace: "pre-line" }}>
              {kind === "beforeunload" ? "Leave this page? What you entered may be lost." : message}
            </p>
          )}
          {kind === "prompt" && renderField("text")}
        </DialogContent>
        <DialogActions sx={{ px: 2, pt: 3, pb: 2 }}>
          {kind !== "alert" && <Button onClick={() => close(null)}>Cancel</Button>}
          <Button onClick={accept} onKeyDown={ignoreHeldKey}>
            {acceptButtonTexts[kind]}
          </Button>
        </DialogActions>
      </Dialog>
    );
  },
);
