import { makeAutoObservable, runInAction } from "mobx";
import { platform } from "../../../platform/platform.ts";
import type { WebViewEvent } from "../../../platform/web_views.ts";
import { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { secureAddress } from "../../../services/secure_address.ts";
import { Allowance } from "../../../utils/allowance.ts";
import { errorText } from "../../../utils/log.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { viewSettings } from "../page/engine_view.ts";
import { playerAnswers } from "../page/player_answers.ts";

interface Options {
  /** Called once, when a document of the page says "success". */
  onSuccess?(): void;
  onEvent?(event: WebViewEvent): void;
}

/** A page of the web that stands by itself. It is gone for good once it is disposed, also with the app's own page. */
export class WebPageState {
  readonly controller = new WebViewController(`apart.${crypto.randomUUID()}`);
  /** 0 to 1. */
  progress = 0;
  currentUrl = "";
  /** Why there is none, in words for the player. */
  problem: string | null = null;
  /** The player was led there, and it hasn't come yet. */
  private _awaited = "";
  /** A link of the page leads there. */
  private _followed = "";
  private readonly _options: Options;
  private readonly _created: Promise<void>;
  /** How often a page that broke down is loaded again by itself. */
  private readonly _reloads = new Allowance(2, 150_000);

  constructor(url: string, options: Options = {}) {
    this._options = options;
    makeAutoObservable<WebPageState, "_options" | "_created" | "_reloads" | "_awaited" | "_followed">(
      this,
      { controller: false, _options: false, _created: false, _reloads: false, _awaited: false, _followed: false },
      { autoBind: true },
    );
    this.controller.onEvent = this._onEvent;
    this.controller.answers = {
      ...playerAnswers,
      "webView.navigate": ({ url, isMainFrame }) => {
        const may = /^https?:/i.test(url);
        if (may && isMainFrame) this._followed = url;
        return may;
      },
      // There is no room for a second page.
      "webView.createWindow": ({ url, byTap }) => {
        if (url && byTap) this.load(url);
        return false;
      },
    };
    this._created = this._create(url);
    window.addEventListener("pagehide", this.dispose);
  }

  dispose() {
    window.removeEventListener("pagehide", this.dispose);
    this.controller.dispose();
  }

  back() {
    unawaited(this.controller.view.goBack(), "back");
  }
  forward() {
    unawaited(this.controller.view.goForward(), "forward");
  }
  /** Whoever is tired of waiting for a page wants that one, not the one before. */
  reload() {
    if (this._awaited !== "") this.load(this._awaited);
    else unawaited(this.controller.view.reload(), "reload");
  }

  /** Where the page is, or where it is on its way to. */
  get destination(): string {
    return this._awaited || this._followed || this.currentUrl;
  }

  load(url: string) {
    this._awaited = url;
    unawaited(async () => {
      // The engine may still be making it for the first address, which would then stand.
      await this._created;
      if (!this.controller.isGone) await this.controller.view.load(secureAddress(url));
    }, "web page");
  }

  private async _create(url: string) {
    try {
      const missing = await platform().webViews.missing();
      if (missing !== null) throw new Error(missing);
      if (this.controller.isGone) return;
      await this.controller.create({
        url: secureAddress(url),
        isApart: true,
        scripts: [],
        settings: { ...viewSettings({ allowDownloads: false }), cache: true },
      });
    } catch (error) {
      runInAction(() => {
        this.problem = errorText(error);
      });
    }
  }

  private _onEvent(event: WebViewEvent) {
    const { onSuccess, onEvent } = this._options;
    if (event.is === "loadStart" || event.is === "address") this.currentUrl = event.url;
    if (event.is === "loadStart") {
      this.problem = null;
      this._awaited = "";
    }
    // It may also end without a new page.
    if (event.is === "loadStart" || (event.is === "progress" && event.percent === 100)) this._followed = "";
    if (event.is === "progress") this.progress = event.percent / 100;
    else if (event.is === "loadStop") {
      this.progress = 1;
      if (onSuccess) unawaited(this._lookForSuccess(onSuccess), "success");
    } else if (event.is === "rendererGone") {
      if (this._reloads.take()) this.reload();
      else this.problem = "It crashes each time it loads.";
    }
    onEvent?.(event);
  }

  private async _lookForSuccess(onSuccess: () => void) {
    const html = await this.controller.view.html();
    if (html?.includes('"success"') && !this.controller.isGone) onSuccess();
  }
}
