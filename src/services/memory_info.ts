import { platform } from "../platform/platform.ts";
import { PlatformError } from "../platform/platform_error.ts";
import { errorText, log } from "../utils/log.ts";

type Figures = Record<string, number> | null;

async function ask(name: string, figures: () => Promise<Figures>): Promise<Figures> {
  try {
    return await figures();
  } catch (error) {
    const what = error instanceof PlatformError ? `error: ${error.code ?? error.kind} ${error.message}` : "";
    log(`${name} ${what || `unexpected: ${errorText(error)}`}`);
    return null;
  }
}

/** Memory figures in bytes, or nothing. */
export const MemoryInfo = {
  /** "dalvikPss", "nativePss", "otherPss" and "totalPss" of the app. */
  getMemoryInfoDetailed: () => ask("getMemoryInfoDetailed", () => platform().device.appMemory()),
  /** "totalMem" and "availMem" of the device. */
  getDeviceMemoryInfo: () => ask("getDeviceMemoryInfo", () => platform().device.deviceMemory()),
};
