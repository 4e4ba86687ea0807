import { compileFunction } from "node:vm";
import type { PageScript } from "../../src/platform/web_views.ts";
import { createUrlCondition, shouldRunAt } from "../../src/providers/userscripts/match_pattern.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { Session } from "./protocol.ts";

const site = /^https?:/;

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
  private _wanted: readonly PageScript[] = [];
  /** Scripts that the engine will run in the next document, with their ids in the engine. */
  private readonly _installed = new Map<PageScript, string>();
  private _isChanging = false;
  private _isBehind = false;
  private _hasDocument = false;
  /** Scripts that the current document gets once it has loaded. */
  private _due: readonly PageScript[] = [];

  constructor(page: ScriptedPage) {
    this._page = page;
    page.session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId) return;
      const isForScripts = site.test(frame.url);
      this._due = isForScripts ? this._wanted : [];
      this._hasDocument ||= isForScripts;
      void this._follow();
    });
    page.session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === page.targetId) this._end();
    });
  }

  /** Replaces the list of scripts. Unchanged scripts must be the same objects as before. */
  set(scripts: readonly PageScript[]) {
    this._wanted = scripts;
    void this._follow();
  }

  /**
   * Brings the engine's list up to date, one change at a time: without its id, a script couldn't be removed and would
   * run twice. Sends the first command before it returns, so that later commands to the page follow it.
   */
  private async _follow() {
    this._isBehind = true;
    if (this._isChanging) return;
    this._isChanging = true;
    while (this._isBehind) {
      this._isBehind = false;
      await this._change().catch(() => undefined);
    }
    this._isChanging = false;
  }

  private async _change() {
    const { session, isFormResponse } = this._page;
    // The first document of a popup that a form opened ignores scripts that are installed after the popup.
    if (isFormResponse && !this._hasDocument) return;
    const wanted = this._wanted.filter(({ at }) => at === "start");
    // The engine runs scripts in the order of their installation, so all scripts after a new one are installed again.
    const firstNew = wanted.findIndex((script) => !this._installed.has(script));
    const stay = firstNew === -1 ? wanted : wanted.slice(0, firstNew);
    for (const [script, identifier] of this._installed) {
      if (stay.includes(script)) continue;
      this._installed.delete(script);
      session.post("Page.removeScriptToEvaluateOnNewDocument", { identifier });
    }
    await Promise.all(
      wanted.slice(stay.length).map(async (script) => {
        const source = onlyWhereItBelongs(script);
        const { identifier } = await session.send("Page.addScriptToEvaluateOnNewDocument", { source });
        this._installed.set(script, identifier);
      }),
    );
  }

  /**
   * Runs the scripts for loaded pages. Checks the URL in the host, as the web page may have changed the functions that
   * such a check would use there.
   */
  private _end() {
    const { url, mainWorld } = this._page;
    const due = this._due.filter(
      (script) => script.at === "end" && this._wanted.includes(script) && shouldRunAt(script, url),
    );
    this._due = [];
    if (!mainWorld) return;
    for (const script of due) unawaited(this._page.evaluate(runnableText(script), mainWorld), "script");
  }
}

function canBeRead(source: string): boolean {
  try {
    compileFunction(source);
    return true;
  } catch {
    return false;
  }
}

/** Results of `getRunnableText`. Scripts may be large, and run in many pages. */
const runnable = new WeakMap<PageScript, string>();

export function runnableText(script: PageScript): string {
  const { source, asWritten } = script;
  if (asWritten === undefined) return source;
  const text = runnable.get(script) ?? (canBeRead(source) || !canBeRead(asWritten) ? source : asWritten);
  runnable.set(script, text);
  return text;
}

/** Adds a check of the URL to a script, as the engine runs it in every frame and document. */
function onlyWhereItBelongs(script: PageScript): string {
  return `if (window === top && ${site}.test(location.href) && ${createUrlCondition(script)}) {\n${runnableText(script)}\n}`;
}
