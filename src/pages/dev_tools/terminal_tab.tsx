/*
 * Holds the text of the code field and a command history, and sends typed code to the web page. A
 * run writes the code to the terminal of this `tabUid`, adds it to the history and starts it
 * without waiting for a result. The arrow buttons work the other way: they put a command from the
 * history back into the field, where it can be edited before it runs.
 */
import { mdiArrowDown, mdiArrowUp, mdiDeleteSweepOutline, mdiSend } from "@mdi/js";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useRef, useState } from "react";
import type { VirtuosoHandle } from "react-virtuoso";
import { the } from "../../config/registry.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { noAutoCorrectProps } from "../../widgets/common/no_auto_correct.ts";
import { replaceCurlyQuotes, runCodeWithoutWaiting } from "../../widgets/webviews/terminal/run_code.ts";
import { TerminalLines } from "../../widgets/webviews/terminal/terminal_lines.tsx";
import { CommandHistory } from "./command_history.ts";
import type { ToolTabProps } from "./tool_tab_props.ts";

/** Runs JavaScript in the web page and shows its console. */
export const TerminalTab = observer(({ page }: ToolTabProps) => {
  const [code, setCode] = useState("");
  const [history] = useState(() => new CommandHistory());
  const outputListRef = useRef<VirtuosoHandle>(null);
  const codeFieldRef = useRef<HTMLTextAreaElement>(null);
  const terminal = the("TerminalProvider");
  const { tabUid } = page.properties;

  const runTypedCode = () => {
    // Leaves the field as it is, so code typed while the page has no controller isn't lost.
    if (!page.controller || code.trim() === "") return;
    // JavaScript doesn't accept curly quotes around strings. The terminal, the history and the
    // page all get the converted text, so a recalled command is the one that ran.
    const plainCode = replaceCurlyQuotes(code);
    // Added before the code starts, so that the input line comes ahead of what the code logs.
    terminal.addInstruction(tabUid, `[IN]  > ${plainCode}`);
    history.add(plainCode);
    runCodeWithoutWaiting(page, plainCode);
    setCode("");
    outputListRef.current?.scrollTo({ top: 0, behavior: "smooth" });
  };
  const showRecalledCommand = (command: string | undefined) => {
    // Undefined keeps the text in the field, while an empty string would clear it.
    if (command === undefined) return;
    // Only schedules a render. With "ab" in the field and "1 + 1" recalled, a cursor position of 5
    // set right away would be cut to 2, the end of the old text.
    setCode(command);
    codeFieldRef.current?.focus();
    // Moves the cursor to the end after the text has been rendered.
    requestAnimationFrame(() => codeFieldRef.current?.setSelectionRange(command.length, command.length));
  };
  return (
    <div className="dt-terminal">
      <div className="k-grow">
        <TerminalLines tabUid={tabUid} ref={outputListRef} />
      </div>
      <div className="dt-input">
        <TextField
          className="k-code k-grow"
          placeholder="Execute JavaScript..."
          multiline
          maxRows={8}
          value={code}
          inputRef={codeFieldRef}
          onChange={(event) => setCode(event.target.value)}
          slotProps={{
            htmlInput: { "aria-label": "JavaScript", ...noAutoCorrectProps },
          }}
        />
        <IconButton
          icon={mdiArrowUp}
          label="Previous command"
          onTap={() => showRecalledCommand(history.recallPrevious())}
        />
        <IconButton icon={mdiArrowDown} label="Next command" onTap={() => showRecalledCommand(history.recallNext())} />
        <IconButton icon={mdiDeleteSweepOutline} label="Clear terminal" onTap={() => terminal.clearTerminal(tabUid)} />
        <IconButton icon={mdiSend} label="Execute" onTap={runTypedCode} />
      </div>
    </div>
  );
});
