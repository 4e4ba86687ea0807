import { platform } from "../platform/platform.ts";
import { PlatformError } from "../platform/platform_error.ts";
import { errorText, log } from "../utils/log.ts";

type BytesByMemoryKindOrNull = Record<string, number> | null;

async function tryReadMemoryUsage(
  name: string,
  getUsage: () => Promise<BytesByMemoryKindOrNull>,
): Promise<BytesByMemoryKindOrNull> {
  try {
    return await getUsage();
  } catch (error) {
    const platformErrorText =
      error instanceof PlatformError ? `error: ${error.code ?? error.kind} ${error.message}` : "";
    log(`${name} ${platformErrorText || `unexpected: ${errorText(error)}`}`);
    return null;
  }
}

/** Returns memory sizes in bytes, or null if they aren't available. */
export const MemoryInfo = {
  /** Returns the memory usage of the host process: "dalvikPss", "nativePss", "otherPss" and "totalPss". */
  getMemoryInfoDetailed: () =>
    tryReadMemoryUsage("getMemoryInfoDetailed", () => platform().hostComputer.getHostProcessMemory()),
  /** Returns the total and available memory of the host's computer: "totalMem" and "availMem". */
  getDeviceMemoryInfo: () =>
    tryReadMemoryUsage("getDeviceMemoryInfo", () => platform().hostComputer.getHostComputerMemory()),
};
