import { platform } from "../platform/platform.ts";

const userAgentPartForUnknownDevice = "##deviceBrand=unknown##deviceModel=unknown##deviceSoftware=unknown##";

/** The app's addition to the browser's user agent. */
export class WebviewConfig {
  /** Part of the user agent that names the device; "" until `generateUserAgentForUser` has run. */
  static deviceBlock = "";

  static get agentName() {
    return platform().config.agentName;
  }

  /** Adds the device's model to the user agent. Called once per start; until then the device counts as unknown. */
  async generateUserAgentForUser() {
    const { brand, model, buildId } = await platform().device.getDeviceInfo();
    WebviewConfig.deviceBlock = `##deviceBrand=${brand}##deviceModel=${model}##deviceSoftware=${buildId}##`;
  }

  static get userAgentSuffix() {
    return `${WebviewConfig.agentName} ${WebviewConfig.deviceBlock || userAgentPartForUnknownDevice}`.trim();
  }
}
