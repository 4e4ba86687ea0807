import { renderUnicodeCompact } from "uqr";

/** `beside` are lines that stand to the right of the code. */
export function printQrCode(text: string, beside: string[]) {
  const lines = renderUnicodeCompact(text, { border: 2 }).split("\n");
  const whole = lines.map((line, i) => (beside[i - 2] === undefined ? line : `${line}  ${beside[i - 2]}`));
  process.stdout.write(`\n${whole.join("\n")}\n\n`);
}
