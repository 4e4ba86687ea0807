import { compileFunction } from "node:vm";
import type { PageScript } from "../../src/platform/web_views.ts";
import { createUrlConditionCode } from "../../src/providers/userscripts/match_pattern.ts";
import type { ProtocolSession } from "./protocol.ts";

const webUrlPattern = /^https?:/;

/** The parts of a page that `PageClientScripts` needs. */
interface PageForScripts {
  readonly session: ProtocolSession;
  readonly navigation: { readonly isFormResponse: boolean };
}

/** Keeps the scripts that the client has set for one page, such as userscripts, installed in the engine. */
export class PageClientScripts {
  private readonly _page: PageForScripts;
  private _scripts: readonly PageScript[] = [];
  /** Scripts that the engine will run in each new document, with their ids in the engine. */
  private readonly _installedScriptIds = new Map<PageScript, string>();
  private _isInstalling = false;
  /** Whether the scripts have changed since the running installation began. */
  private _isInstallationOutdated = false;
  /** Whether the page has ever had an http or https document. */
  private _hasEverLoadedWebDocument = false;

  constructor(page: PageForScripts) {
    this._page = page;
    page.session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId) return;
      this._hasEverLoadedWebDocument ||= webUrlPattern.test(frame.url);
      void this._updateInstalledScripts();
    });
  }

  /** Replaces the list of scripts. Unchanged scripts must be the same objects as before. */
  setScripts(scripts: readonly PageScript[]) {
    this._scripts = scripts;
    void this._updateInstalledScripts();
  }

  /**
   * Brings the engine's list up to date, one change at a time: without its id, a script couldn't be removed and would
   * run twice. Sends the first command before it returns, so that later commands to the page follow it.
   */
  private async _updateInstalledScripts() {
    this._isInstallationOutdated = true;
    if (this._isInstalling) return;
    this._isInstalling = true;
    while (this._isInstallationOutdated) {
      this._isInstallationOutdated = false;
      await this._installScripts().catch(() => undefined);
    }
    this._isInstalling = false;
  }

  private async _installScripts() {
    const { session, navigation } = this._page;
    // Keeps the scripts with which a form's popup was created until its first document has loaded, as that document
    // would ignore newly installed ones.
    if (navigation.isFormResponse && !this._hasEverLoadedWebDocument) return;
    const scripts = this._scripts;
    // The engine runs scripts in the order of their installation, so all scripts after a new one are installed again.
    const firstNewIndex = scripts.findIndex((script) => !this._installedScriptIds.has(script));
    const unchangedScripts = firstNewIndex === -1 ? scripts : scripts.slice(0, firstNewIndex);
    for (const [script, identifier] of this._installedScriptIds) {
      if (unchangedScripts.includes(script)) continue;
      this._installedScriptIds.delete(script);
      session.post("Page.removeScriptToEvaluateOnNewDocument", { identifier });
    }
    await Promise.all(
      scripts.slice(unchangedScripts.length).map(async (script) => {
        const source = buildInstalledScript(script);
        const { identifier } = await session.send("Page.addScriptToEvaluateOnNewDocument", { source });
        this._installedScriptIds.set(script, identifier);
      }),
    );
  }
}

function canCompileSource(source: string): boolean {
  try {
    compileFunction(source);
    return true;
  } catch {
    return false;
  }
}

/** Results of `chooseValidSource`, cached because scripts may be large and run in many pages. */
const validSourceByScript = new WeakMap<PageScript, string>();

/** Returns the script's source as the app has adapted it, or the original source if only that is valid JavaScript. */
export function chooseValidSource(script: PageScript): string {
  const { source, fallbackSource } = script;
  if (fallbackSource === undefined) return source;
  const text =
    validSourceByScript.get(script) ??
    (canCompileSource(source) || !canCompileSource(fallbackSource) ? source : fallbackSource);
  validSourceByScript.set(script, text);
  return text;
}

/**
 * Calls a function once the new, still empty document has its `<html>` element, which many userscripts observe from
 * their start. The engine runs mutation observers before the web page's first script.
 */
const runOnceHtmlElementExists = `((run) => new MutationObserver((_, observer) => {
  if (!document.documentElement) return;
  observer.disconnect();
  run();
}).observe(document, { childList: true }))`;

/**
 * Calls a function once the document has loaded completely, just before its "load" event, as many userscripts listen for
 * that event. Others listen for "readystatechange" on the document, so the function is called when that event passes the
 * window. Adds the listener with each new `<html>` element, as a rewritten document loses its listeners.
 */
const runOnceBeforeLoadEvent = `((run) => {
  const runIfComplete = () => {
    if (document.readyState !== "complete") return;
    window.removeEventListener("readystatechange", runIfComplete, true);
    observer.disconnect();
    run();
  };
  const observer = new MutationObserver(() => {
    window.addEventListener("readystatechange", runIfComplete, true);
    runIfComplete();
  });
  observer.observe(document, { childList: true });
})`;

/**
 * Adds a check of the URL to a script, as the engine runs it in every frame and document. The check comes before the web
 * page's own scripts, which may change the functions that the check uses.
 */
function buildInstalledScript(script: PageScript): string {
  const isWanted = `window === top && ${webUrlPattern}.test(location.href) && ${createUrlConditionCode(script)}`;
  const runInTime = script.runAt === "start" ? runOnceHtmlElementExists : runOnceBeforeLoadEvent;
  // Adds no line before the script, so that its errors name the right lines.
  const opening = `if (${isWanted}) ${runInTime}(() => {`.replaceAll("\n", " ");
  return `${opening}${chooseValidSource(script)}\n});`;
}
