import { expect, test, vi } from "vitest";
import { TerminalProvider } from "./terminal_provider.ts";

const expectOutput = (terminal: TerminalProvider, tab: string, text: string) =>
  vi.waitFor(() => expect(terminal.getTerminal(tab)).toBe(text));

test("lists the newest message first, marks each by its kind, and clears a single tab", async () => {
  const terminal = new TerminalProvider();
  terminal.addInstruction("a", "[IN]  > 1+1");
  terminal.addInstruction("a", "said");
  terminal.addInstruction("a", "[OUT] marked");
  terminal.addInstruction("a", "[OUT] broken", { isError: true });
  terminal.addInstruction("a", "first\n\nsecond\n\n\n\n");
  terminal.addInstruction("b", "other");
  const all = ["[OUT] < first", "second", "[ERR] ! [OUT] broken", "[OUT] marked", "[OUT] < said", "[IN]  > 1+1"];
  await expectOutput(terminal, "a", all.join("\n\n"));
  terminal.clearTerminal("a");
  expect(terminal.getTerminal("a")).toBe("");
  await expectOutput(terminal, "b", "[OUT] < other");
});

test("keeps only the newest 5,000 lines", async () => {
  const terminal = new TerminalProvider();
  for (let line = 1; line <= 12_000; line++) terminal.addInstruction("a", `${line}`);
  await vi.waitFor(() => expect(terminal.getLinesNewestFirst("a").length).toBe(5000));
  expect([terminal.getLinesNewestFirst("a")[0]!.text, terminal.getLinesNewestFirst("a").at(-1)!.text]).toEqual([
    "[OUT] < 12000",
    "[OUT] < 7001",
  ]);
});
