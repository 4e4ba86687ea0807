import type { HostConfig } from "../host_config.ts";
import type { CommandParams } from "./protocol.ts";

const getAndroidVersionNumber = (apiLevel: number) =>
  apiLevel >= 33 ? apiLevel - 20 : apiLevel >= 31 ? 12 : apiLevel - 19;

/** Returns the user agent of an ordinary phone's browser, with Chromium's real major version. */
export function buildMobileUserAgent(version: string, device: HostConfig["simulatedPhone"]): string {
  const majorVersion = version.split(".")[0];
  const systemText = `Linux; Android ${getAndroidVersionNumber(device.apiLevel)}; ${device.model}`;
  return `Mozilla/5.0 (${systemText}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${majorVersion}.0.0.0 Mobile Safari/537.36`;
}

/**
 * Returns the user agent of a phone's browser with matching client hints, which the engine would otherwise leave empty.
 */
export function buildUserAgentOverride(
  version: string,
  device: HostConfig["simulatedPhone"],
  suffix: string,
): CommandParams<"Emulation.setUserAgentOverride"> {
  const createBrands = (chromium: string, other: string) => [
    { brand: "Chromium", version: chromium },
    { brand: "Google Chrome", version: chromium },
    { brand: "Not_A Brand", version: other },
  ];
  const mobileUserAgent = buildMobileUserAgent(version, device);
  return {
    userAgent: suffix ? `${mobileUserAgent} ${suffix}` : mobileUserAgent,
    platform: "Linux armv81",
    userAgentMetadata: {
      brands: createBrands(version.split(".")[0]!, "24"),
      fullVersionList: createBrands(version, "24.0.0.0"),
      platform: "Android",
      platformVersion: `${getAndroidVersionNumber(device.apiLevel)}.0.0`,
      architecture: "",
      bitness: "",
      model: device.model,
      mobile: true,
      wow64: false,
    },
  };
}
