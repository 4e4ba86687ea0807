type Bytes = Record<string, number>;

const mega = 1_048_576;

/** Formats bytes as "512 MB", or as "1.5 GB" from 1,024 MB on. */
function amount(bytes: number, units = { mega: " MB", giga: " GB" }): string {
  const size = bytes / mega;
  return size >= 1024 ? `${(size / 1024).toFixed(1)}${units.giga}` : `${Math.round(size)}${units.mega}`;
}

/**
 * Formats the app's memory use, in total and by kind: `F` for the app's objects, `G` for files and graphics, `N` for
 * native code.
 */
export function memoryFigures(app: Bytes, device: Bytes): { used: string; kinds: string[] } {
  const { dalvikPss = 0, nativePss = 0, otherPss = 0 } = app;
  const total = app.totalPss ?? dalvikPss + nativePss + otherPss;
  const most = device.totalMem ?? device.total ?? 0;
  const ofDevice = most < 1 ? "?" : amount(most);
  const used = amount(total, { mega: ofDevice.includes("GB") ? " MB" : "", giga: "" });
  return {
    used: `${used} / ${ofDevice}`,
    kinds: [`F:${amount(dalvikPss)}`, `G:${amount(otherPss)}`, `N:${amount(nativePss)}`],
  };
}
