/** Matches text that a spreadsheet would run as a formula. Such a field gets an apostrophe in front. */
const formulaStartPattern = /^[=+\-@\t\r]/;

function formatField(text: string): string {
  const safeText = formulaStartPattern.test(text) ? `'${text}` : text;
  return /[",\r\n]/.test(safeText) ? `"${safeText.replaceAll('"', '""')}"` : safeText;
}

/** Returns a table as CSV text for spreadsheets. */
export const formatCsv = (rows: readonly (readonly string[])[]): string =>
  rows.map((row) => row.map(formatField).join(",")).join("\r\n");
