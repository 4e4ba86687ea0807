import { compileFunction } from "node:vm";
import type { PageScript } from "../../src/platform/web_views.ts";
import { createUrlCondition, shouldRunAt } from "../../src/providers/userscripts/match_pattern.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { Session } from "./protocol.ts";

const webUrlStart = /^https?:/;

/** The parts of a page that `PageScripts` needs. */
interface ScriptedPage {
  readonly targetId: string;
  readonly session: Session;
  readonly isFormResponse: boolean;
  readonly url: string;
  readonly mainWorld: object | undefined;
  evaluate(expression: string, place?: object): Promise<unknown>;
}

/** Runs the scripts of one page, and keeps the engine's list of them up to date. */
export class PageScripts {
  private readonly _page: ScriptedPage;
  private _scripts: readonly PageScript[] = [];
  /** Scripts that the engine will run in the next document, with their ids in the engine. */
  private readonly _installedIds = new Map<PageScript, string>();
  private _isUpdating = false;
  private _isOutdated = false;
  private _hasDocument = false;
  /** Scripts that the current document gets once it has loaded. */
  private _scriptsAfterLoad: readonly PageScript[] = [];

  constructor(page: ScriptedPage) {
    this._page = page;
    page.session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId) return;
      const isForScripts = webUrlStart.test(frame.url);
      this._scriptsAfterLoad = isForScripts ? this._scripts : [];
      this._hasDocument ||= isForScripts;
      void this._updateEngine();
    });
    page.session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === page.targetId) this._runScriptsAfterLoad();
    });
  }

  /** Replaces the list of scripts. Unchanged scripts must be the same objects as before. */
  setScripts(scripts: readonly PageScript[]) {
    this._scripts = scripts;
    void this._updateEngine();
  }

  /**
   * Brings the engine's list up to date, one change at a time: without its id, a script couldn't be removed and would
   * run twice. Sends the first command before it returns, so that later commands to the page follow it.
   */
  private async _updateEngine() {
    this._isOutdated = true;
    if (this._isUpdating) return;
    this._isUpdating = true;
    while (this._isOutdated) {
      this._isOutdated = false;
      await this._installScripts().catch(() => undefined);
    }
    this._isUpdating = false;
  }

  private async _installScripts() {
    const { session, isFormResponse } = this._page;
    // The first document of a popup that a form opened ignores scripts that are installed after the popup.
    if (isFormResponse && !this._hasDocument) return;
    const wanted = this._scripts.filter(({ at }) => at === "start");
    // The engine runs scripts in the order of their installation, so all scripts after a new one are installed again.
    const firstNew = wanted.findIndex((script) => !this._installedIds.has(script));
    const stay = firstNew === -1 ? wanted : wanted.slice(0, firstNew);
    for (const [script, identifier] of this._installedIds) {
      if (stay.includes(script)) continue;
      this._installedIds.delete(script);
      session.post("Page.removeScriptToEvaluateOnNewDocument", { identifier });
    }
    await Promise.all(
      wanted.slice(stay.length).map(async (script) => {
        const source = addUrlCheck(script);
        const { identifier } = await session.send("Page.addScriptToEvaluateOnNewDocument", { source });
        this._installedIds.set(script, identifier);
      }),
    );
  }

  /**
   * Runs the scripts for loaded pages. Checks the URL in the host, as the web page may have changed the functions that
   * such a check would use there.
   */
  private _runScriptsAfterLoad() {
    const { url, mainWorld } = this._page;
    const due = this._scriptsAfterLoad.filter(
      (script) => script.at === "end" && this._scripts.includes(script) && shouldRunAt(script, url),
    );
    this._scriptsAfterLoad = [];
    if (!mainWorld) return;
    for (const script of due) unawaited(this._page.evaluate(getRunnableText(script), mainWorld), "script");
  }
}

function canCompile(source: string): boolean {
  try {
    compileFunction(source);
    return true;
  } catch {
    return false;
  }
}

/** Results of `getRunnableText`. Scripts may be large, and run in many pages. */
const runnableTexts = new WeakMap<PageScript, string>();

export function getRunnableText(script: PageScript): string {
  const { source, asWritten } = script;
  if (asWritten === undefined) return source;
  const text = runnableTexts.get(script) ?? (canCompile(source) || !canCompile(asWritten) ? source : asWritten);
  runnableTexts.set(script, text);
  return text;
}

/** Adds a check of the URL to a script, as the engine runs it in every frame and document. */
function addUrlCheck(script: PageScript): string {
  return `if (window === top && ${webUrlStart}.test(location.href) && ${createUrlCondition(script)}) {\n${getRunnableText(script)}\n}`;
}
