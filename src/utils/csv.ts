/** Text that a spreadsheet would run as a formula. Such a field gets an apostrophe in front. */
const formulaStart = /^[=+\-@\t\r]/;

function formatField(text: string): string {
  const safeText = formulaStart.test(text) ? `'${text}` : text;
  return /[",\r\n]/.test(safeText) ? `"${safeText.replaceAll('"', '""')}"` : safeText;
}

/** Returns a table as CSV text for spreadsheets. */
export const writeCsv = (rows: readonly (readonly string[])[]): string =>
  rows.map((row) => row.map(formatField).join(",")).join("\r\n");
