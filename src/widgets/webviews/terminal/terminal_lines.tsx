/*
 * Renders a tab's terminal as a virtualized list, and freezes a snapshot of the lines while the
 * user has scrolled away from the top.
 */
import "./terminal.css";
import { observer } from "mobx-react-lite";
import { type Ref, useState } from "react";
import { Virtuoso, type VirtuosoHandle } from "react-virtuoso";
import { the } from "../../../config/registry.ts";
import type { TerminalLine } from "../../../providers/web_view/terminal_provider.ts";

const signAndNameByLineKind = {
  in: { sign: "▶", name: "Command" },
  err: { sign: "!", name: "Error" },
  out: { sign: "◀", name: "Output" },
};
/**
 * Text without one of the two tested prefixes counts as output, even if it has no prefix.
 */
const getLineKind = (text: string) => (text.startsWith("[IN]") ? "in" : text.startsWith("[ERR]") ? "err" : "out");

/** The lines of a tab's terminal, newest first. New lines are added only while the list is scrolled to the top. */
export const TerminalLines = observer(({ tabUid, ref }: { tabUid: string; ref?: Ref<VirtuosoHandle> }) => {
  const lines = the("TerminalProvider").getLinesNewestFirst(tabUid);
  const [frozenLines, setFrozenLines] = useState<readonly TerminalLine[]>([]);
  const canShowFrozenLines = (frozenLines[0]?.id ?? -1) >= (lines.at(-1)?.id ?? Number.POSITIVE_INFINITY);
  return (
    <Virtuoso
      ref={ref}
      className="k-term"
      role="group"
      aria-label="Console"
      data={canShowFrozenLines ? frozenLines : lines}
      computeItemKey={(_, { id }) => id}
      atTopThreshold={8}
      atTopStateChange={(isAtTop) => setFrozenLines(isAtTop ? [] : lines)}
      itemContent={(_, line) => <TerminalLineRow text={line.text} />}
    />
  );
});

function TerminalLineRow({ text }: { text: string }) {
  // The kind is taken from the full text, before the prefix is removed for display: "[IN] > 1+1"
  // appears as "1+1" beside the command sign.
  const lineKind = getLineKind(text);
  return (
    <div className={`k-term-line ${lineKind}`}>
      <b role="img" aria-label={signAndNameByLineKind[lineKind].name}>
        {signAndNameByLineKind[lineKind].sign}
      </b>
      <span>{text.replace(/^\[(IN|OUT|ERR)\]\s*[><!]\s*/, "")}</span>
    </div>
  );
}
