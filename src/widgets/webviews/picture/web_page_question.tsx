import { mdiLock } from "@mdi/js";
import Button from "@mui/material/Button";
import DialogActions from "@mui/material/DialogActions";
import DialogContent from "@mui/material/DialogContent";
import Paper from "@mui/material/Paper";
import TextField from "@mui/material/TextField";
import { runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, type MouseEvent, useEffect, useId, useRef, useState } from "react";
import { find } from "../../../config/registry.ts";
import type { WebPageQuestion } from "../../../providers/web_view/web_page_questions.ts";
import { findTopDialogOrMenu, isTypingText } from "../../../utils/back_gesture.ts";
import { getLayoutPartAttribute } from "../../../utils/layout_parts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { focusForKeyboard } from "../../common/focus_for_keyboard.ts";
import { Icon } from "../../common/icon.tsx";
import { noAutoCorrectProps } from "../../common/no_auto_correct.ts";
import { createEnterHandler, ignoreHeldKey } from "../../common/on_enter.ts";
import { ignoreEnterBriefly, rememberFocus } from "../../common/use_restore_focus.ts";
import { isVisibleAndNotInert } from "./text_input_forwarder.ts";

const acceptButtonTexts = { alert: "OK", confirm: "OK", prompt: "OK", beforeunload: "Leave", login: "Send" };

/** Whether a dialog, sheet or menu lies over the web page's question. */
function isQuestionCovered(question: HTMLElement) {
  const top = findTopDialogOrMenu({ isForBrowser: true });
  // A web page outside the tabs is inside a dialog itself.
  return find("WebViewProvider")?.verticalMenuIsOpen || (top !== undefined && !top.contains(question));
}

/**
 * Shows a question of a web page over its picture. The rest of the app stays usable. This is a part of the picture, not
 * a dialog of the app: as long as anything covers it, the question gets neither the focus nor keys.
 */
export const WebPageQuestionView = observer(({ question }: { question: WebPageQuestion }) => {
  const { kind, host, message, fields, close } = question;
  const accept = () => close({ ...fields });
  const cardRef = useRef<HTMLDivElement>(null);
  const headingId = useId();
  const [restoreFocus] = useState(rememberFocus);
  useEffect(() => {
    const takeFocus = () => {
      // In split screen, the user may be typing in a field of the app.
      if (isTypingText(document.activeElement) && isVisibleAndNotInert(document.activeElement!)) return undefined;
      const controls = cardRef.current!.querySelectorAll<HTMLElement>("input, button");
      const firstField = controls[0] instanceof HTMLInputElement ? controls[0] : undefined;
      const elementToFocus = question.isUnexpected ? cardRef.current! : (firstField ?? [...controls].at(-1)!);
      focusForKeyboard(elementToFocus);
      if (firstField?.value === question.initial) firstField?.select();
      return elementToFocus;
    };
    const layerObserver = new MutationObserver(() => {
      if (isQuestionCovered(cardRef.current!)) return;
      layerObserver.disconnect();
      const focusedElement = takeFocus();
      // The next Enter may still be meant for what has just closed.
      if (focusedElement) unawaited(ignoreEnterBriefly(focusedElement), "focus");
    });
    if (isQuestionCovered(cardRef.current!)) layerObserver.observe(document.body, { childList: true, subtree: true });
    else takeFocus();
    return () => {
      layerObserver.disconnect();
      // Leaves the focus where the user has moved it meanwhile.
      if (document.activeElement === document.body) restoreFocus();
    };
  }, [question, restoreFocus]);
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === "Escape" && !event.nativeEvent.isComposing) {
      event.stopPropagation();
      close(null);
    }
    // Keeps the focus in the question when the user presses Tab.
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
  /** Leaves the focus in the question when the user clicks or taps beside it. */
  const keepFocusInCard = (event: MouseEvent) => {
    const card = cardRef.current!;
    if (!card.contains(event.target as Node) && card.contains(document.activeElement)) event.preventDefault();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: adds no interaction
    <div className="k-question" onMouseDown={keepFocusInCard} {...getLayoutPartAttribute("movingItem")}>
      <Paper ref={cardRef} role="dialog" aria-labelledby={headingId} tabIndex={-1} elevation={24} onKeyDown={onKeyDown}>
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
      </Paper>
    </div>
  );
});
