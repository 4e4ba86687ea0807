type ByteCounts = Record<string, number>;

const bytesPerMegabyte = 1_048_576;

/** Formats bytes as "512 MB", or as "1.5 GB" from 1,024 MB on. */
function formatBytes(bytes: number, units = { mega: " MB", giga: " GB" }): string {
  const megabytes = bytes / bytesPerMegabyte;
  return megabytes >= 1024 ? `${(megabytes / 1024).toFixed(1)}${units.giga}` : `${Math.round(megabytes)}${units.mega}`;
}

/**
 * Formats the app's memory use, in total and by kind: `F` for the app's objects, `G` for files and graphics, `N` for
 * native code.
 */
export function getAppMemoryTotalAndKindTexts(app: ByteCounts, device: ByteCounts): { used: string; kinds: string[] } {
  const { dalvikPss = 0, nativePss = 0, otherPss = 0 } = app;
  const usedMemory = app.totalPss ?? dalvikPss + nativePss + otherPss;
  const totalMemory = device.totalMem ?? device.total ?? 0;
  const deviceText = totalMemory < 1 ? "?" : formatBytes(totalMemory);
  const usedText = formatBytes(usedMemory, { mega: deviceText.includes("GB") ? " MB" : "", giga: "" });
  return {
    used: `${usedText} / ${deviceText}`,
    kinds: [`F:${formatBytes(dalvikPss)}`, `G:${formatBytes(otherPss)}`, `N:${formatBytes(nativePss)}`],
  };
}
