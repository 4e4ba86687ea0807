import { renderUnicodeCompact } from "uqr";

export const printQrCode = (text: string) => process.stdout.write(`\n${renderUnicodeCompact(text, { border: 2 })}\n\n`);
