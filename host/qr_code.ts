import { renderUnicodeCompact } from "uqr";

/** Prints a QR code in the terminal, with the lines of `beside` to its right. */
export function printQrCode(text: string, beside: string[]) {
  const lines = renderUnicodeCompact(text, { border: 2 }).split("\n");
  const printedLines = lines.map((line, i) => (beside[i - 2] === undefined ? line : `${line}  ${beside[i - 2]}`));
  process.stdout.write(`\n${printedLines.join("\n")}\n\n`);
}
