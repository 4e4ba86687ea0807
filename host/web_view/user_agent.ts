import type { HostConfig } from "../host_config.ts";
import type { Params } from "./protocol.ts";

const getAndroidVersion = (apiLevel: number) => (apiLevel >= 33 ? apiLevel - 20 : apiLevel >= 31 ? 12 : apiLevel - 19);

/** Returns the user agent of an ordinary phone's browser, with Chromium's real major version. */
export function buildMobileUserAgent(version: string, device: HostConfig["device"]): string {
  const major = version.split(".")[0];
  const system = `Linux; Android ${getAndroidVersion(device.apiLevel)}; ${device.model}`;
  return `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${major}.0.0.0 Mobile Safari/537.36`;
}

/**
 * Returns the settings for the user agent and for the separate fields that describe it, which would otherwise be empty.
 */
export function buildUserAgentOverride(
  version: string,
  device: HostConfig["device"],
  suffix: string,
): Params<"Emulation.setUserAgentOverride"> {
  const brands = (chromium: string, other: string) => [
    { brand: "Chromium", version: chromium },
    { brand: "Google Chrome", version: chromium },
    { brand: "Not_A Brand", version: other },
  ];
  const agent = buildMobileUserAgent(version, device);
  return {
    userAgent: suffix ? `${agent} ${suffix}` : agent,
    platform: "Linux armv81",
    userAgentMetadata: {
      brands: brands(version.split(".")[0]!, "24"),
      fullVersionList: brands(version, "24.0.0.0"),
      platform: "Android",
      platformVersion: `${getAndroidVersion(device.apiLevel)}.0.0`,
      architecture: "",
      bitness: "",
      model: device.model,
      mobile: true,
      wow64: false,
    },
  };
}
