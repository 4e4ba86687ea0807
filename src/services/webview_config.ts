import { platform } from "../platform/platform.ts";

const unknownDeviceBlock = "##deviceBrand=unknown##deviceModel=unknown##deviceSoftware=unknown##";

/** The app's addition to the browser's user agent. */
export class WebviewConfig {
  static deviceBlock = "";

  static get agentName() {
    return platform().config.agentName;
  }

  /** Adds the device's model to the user agent. Called once per start; until then the device counts as unknown. */
  async generateUserAgentForUser() {
    const { brand, model, buildId } = await platform().device.info();
    WebviewConfig.deviceBlock = `##deviceBrand=${brand}##deviceModel=${model}##deviceSoftware=${buildId}##`;
  }

  static get agentSuffix() {
    return `${WebviewConfig.agentName} ${WebviewConfig.deviceBlock || unknownDeviceBlock}`.trim();
  }
}
