import { mdiArrowDown, mdiArrowUp, mdiDeleteSweepOutline, mdiSend } from "@mdi/js";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useRef, useState } from "react";
import type { VirtuosoHandle } from "react-virtuoso";
import { the } from "../../config/registry.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { noAutoCorrect } from "../../widgets/common/no_auto_correct.ts";
import { replaceCurlyQuotes, runCode } from "../../widgets/webviews/terminal/run_code.ts";
import { TerminalLines } from "../../widgets/webviews/terminal/terminal_lines.tsx";
import { CommandHistory } from "./command_history.ts";
import type { ToolTabProps } from "./tool_tab_props.ts";

/** Runs JavaScript in the web page and shows its console. */
export const TerminalTab = observer(({ page }: ToolTabProps) => {
  const [code, setCode] = useState("");
  const [history] = useState(() => new CommandHistory());
  const list = useRef<VirtuosoHandle>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const terminal = the("TerminalProvider");
  const { tabUid } = page.widget;

  const execute = () => {
    if (!page.controller || code.trim() === "") return;
    const plain = replaceCurlyQuotes(code);
    terminal.addInstruction(tabUid, `[IN]  > ${plain}`);
    history.add(plain);
    runCode(page, plain);
    setCode("");
    list.current?.scrollTo({ top: 0, behavior: "smooth" });
  };
  const showCommand = (command: string | undefined) => {
    if (command === undefined) return;
    setCode(command);
    field.current?.focus();
    // Moves the cursor to the end after the text has been rendered.
    requestAnimationFrame(() => field.current?.setSelectionRange(command.length, command.length));
  };
  return (
    <div className="dt-terminal">
      <div className="k-grow">
        <TerminalLines tabUid={tabUid} ref={list} />
      </div>
      <div className="dt-input">
        <TextField
          className="k-code k-grow"
          placeholder="Execute JavaScript..."
          multiline
          maxRows={8}
          value={code}
          inputRef={field}
          onChange={(event) => setCode(event.target.value)}
          slotProps={{
            htmlInput: { "aria-label": "JavaScript", ...noAutoCorrect },
          }}
        />
        <IconButton path={mdiArrowUp} label="Previous command" onTap={() => showCommand(history.recallPrevious())} />
        <IconButton path={mdiArrowDown} label="Next command" onTap={() => showCommand(history.recallNext())} />
        <IconButton path={mdiDeleteSweepOutline} label="Clear terminal" onTap={() => terminal.clearTerminal(tabUid)} />
        <IconButton path={mdiSend} label="Execute" onTap={execute} />
      </div>
    </div>
  );
});
