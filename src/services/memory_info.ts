import { platform } from "../platform/platform.ts";
import { PlatformError } from "../platform/platform_error.ts";
import { errorText, log } from "../utils/log.ts";

type MemoryUsage = Record<string, number> | null;

async function readMemoryUsage(name: string, getUsage: () => Promise<MemoryUsage>): Promise<MemoryUsage> {
  try {
    return await getUsage();
  } catch (error) {
    const platformErrorText =
      error instanceof PlatformError ? `error: ${error.code ?? error.kind} ${error.message}` : "";
    log(`${name} ${platformErrorText || `unexpected: ${errorText(error)}`}`);
    return null;
  }
}

/** Memory usage in bytes, or null if it isn't available. */
export const MemoryInfo = {
  /** Returns the app's memory usage: "dalvikPss", "nativePss", "otherPss" and "totalPss". */
  getMemoryInfoDetailed: () => readMemoryUsage("getMemoryInfoDetailed", () => platform().device.getAppMemory()),
  /** Returns the device's memory: "totalMem" and "availMem". */
  getDeviceMemoryInfo: () => readMemoryUsage("getDeviceMemoryInfo", () => platform().device.getDeviceMemory()),
};
