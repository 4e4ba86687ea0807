import type { ViewSettings } from "../../src/platform/web_views.ts";
import type { HostConfig } from "../host_config.ts";
import type { Page } from "./page.ts";
import { isolatedWorldName } from "./page_script_sources.ts";
import { buildUserAgentOverride } from "./user_agent.ts";

export const defaultViewSettings: ViewSettings = {
  textZoom: 100,
  initialScale: 0,
  background: 0xffffffff,
  prefersDark: false,
  cache: true,
  agentSuffix: "",
  allowDownloads: true,
};

/** Applies the settings of a view to its page, as far as they have changed. */
export class PageSettingsApplier {
  private readonly _page: Page;
  private readonly _chromiumVersion: string;
  /** The phone model that web pages see in the user agent. */
  private readonly _phoneInUserAgent: HostConfig["simulatedPhone"];
  private _appliedSettings: Partial<ViewSettings> = {};
  /** Whether the page opened as a blank window, into which its opener may write text without a background. */
  private readonly _isBlankPopup: boolean;
  private _textZoomScriptIdPromise: Promise<{ identifier: string } | undefined> | undefined;

  constructor(page: Page, chromiumVersion: string, simulatedPhone: HostConfig["simulatedPhone"]) {
    this._page = page;
    this._chromiumVersion = chromiumVersion;
    this._phoneInUserAgent = simulatedPhone;
    this._isBlankPopup = page.opener?.lastOpenedWindow.url === "about:blank";
  }

  applySettings(newSettings: ViewSettings) {
    const { session } = this._page;
    const previousSettings = this._appliedSettings;
    this._appliedSettings = { ...newSettings };
    if (newSettings.agentSuffix !== previousSettings.agentSuffix) {
      session.post(
        "Emulation.setUserAgentOverride",
        buildUserAgentOverride(this._chromiumVersion, this._phoneInUserAgent, newSettings.agentSuffix),
      );
    }
    const canShowBackground = this._page.navigation.isStillBlank && !this._isBlankPopup;
    if (canShowBackground && newSettings.background !== previousSettings.background) {
      const [r, g, b] = [16, 8, 0].map((shift) => (newSettings.background >>> shift) & 255);
      // Uses an opaque colour, as JPEG pictures would show a transparent one as black.
      session.post("Emulation.setDefaultBackgroundColorOverride", { color: { r: r!, g: g!, b: b!, a: 1 } });
    }
    if (newSettings.prefersDark !== (previousSettings.prefersDark ?? false)) {
      const value = newSettings.prefersDark ? "dark" : "light";
      session.post("Emulation.setEmulatedMedia", { features: [{ name: "prefers-color-scheme", value }] });
    }
    if (newSettings.cache !== (previousSettings.cache ?? true)) {
      // Enables network events only while the cache is off, which needs them. They slow the page down.
      if (newSettings.cache) session.post("Network.disable");
      else {
        session.post("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
        session.post("Network.setCacheDisabled", { cacheDisabled: true });
      }
    }
    if (newSettings.textZoom !== (previousSettings.textZoom ?? 100)) this._setTextZoom(newSettings.textZoom);
    // Changes the current page at once. 0 lets pages choose their scale, so the current one returns to 100 %.
    if (newSettings.initialScale !== (previousSettings.initialScale ?? 0))
      this._setScale(newSettings.initialScale || 100);
  }

  /** Applies the settings that depend on the document to a new one. */
  onNewDocument() {
    // Removes the app's background colour, as web pages without colours expect the engine's white behind black text.
    if (!this._page.navigation.isStillBlank) this._page.session.post("Emulation.setDefaultBackgroundColorOverride");
    // Repeats the initial scale, as Chromium resets it with each document.
    if (this._appliedSettings.initialScale) this._setScale(this._appliedSettings.initialScale);
  }

  private _setScale(percent: number) {
    this._page
      .sendWithRetries("Emulation.setPageScaleFactor", { pageScaleFactor: percent / 100 })
      .catch(() => undefined);
  }

  private _setTextZoom(percent: number) {
    const { session } = this._page;
    void this._textZoomScriptIdPromise?.then((script) => {
      if (script) session.post("Page.removeScriptToEvaluateOnNewDocument", script);
    });
    const zoomScript = { source: `kuvo.setTextZoom(${percent})`, worldName: isolatedWorldName };
    this._textZoomScriptIdPromise = session
      .send("Page.addScriptToEvaluateOnNewDocument", zoomScript)
      .catch(() => undefined);
    this._page.callPageScript("setTextZoom", [percent]).catch(() => undefined);
  }
}
