import { platform } from "../platform/platform.ts";

const userAgentPartForUnknownDevice = "##deviceBrand=unknown##deviceModel=unknown##deviceSoftware=unknown##";

/** The app's addition to the browser's user agent. */
export class WebviewConfig {
  /** Part of the user agent that names the device; "" (shown as "unknown") until `generateUserAgentForUser` has run. */
  static deviceBlock = "";

  static get agentName() {
    return platform().config.agentName;
  }

  /** Sets the device part of the user agent, to the phone that the host simulates. Called once per start. */
  async generateUserAgentForUser() {
    const { brand, model, buildId } = await platform().hostComputer.getSimulatedPhone();
    WebviewConfig.deviceBlock = `##deviceBrand=${brand}##deviceModel=${model}##deviceSoftware=${buildId}##`;
  }

  static get userAgentSuffix() {
    return `${WebviewConfig.agentName} ${WebviewConfig.deviceBlock || userAgentPartForUnknownDevice}`.trim();
  }
}
