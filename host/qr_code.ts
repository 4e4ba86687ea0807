import { renderUnicodeCompact } from "uqr";

/** Prints a QR code in the terminal, with the lines of `sideLines` to its right. */
export function printQrCode(text: string, sideLines: string[]) {
  const lines = renderUnicodeCompact(text, { border: 2 }).split("\n");
  const printedLines = lines.map((line, i) => (sideLines[i - 2] === undefined ? line : `${line}  ${sideLines[i - 2]}`));
  process.stdout.write(`\n${printedLines.join("\n")}\n\n`);
}
