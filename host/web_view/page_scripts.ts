import { compileFunction } from "node:vm";
import type { PageScript } from "../../src/platform/web_views.ts";
import { runsAt, runsHere } from "../../src/providers/userscripts/match_pattern.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { Session } from "./protocol.ts";

const site = /^https?:/;

/** As much of the page as its scripts need. */
interface ScriptedPage {
  readonly target: string;
  readonly session: Session;
  readonly isFormAnswer: boolean;
  readonly url: string;
  readonly main: object | undefined;
  evaluate(expression: string, place?: object): Promise<unknown>;
}

/** Runs the scripts of one page. The list here is what counts; the engine's follows it. */
export class PageScripts {
  private readonly _page: ScriptedPage;
  private _wanted: readonly PageScript[] = [];
  /** Those that the engine has for the next document, with its names for them. */
  private readonly _installed = new Map<PageScript, string>();
  private _isChanging = false;
  private _isBehind = false;
  private _hasDocument = false;
  /** What the document may get once it has loaded. */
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
      if (frameId === page.target) this._end();
    });
  }

  /** Scripts that stay must be the same objects. */
  set(scripts: readonly PageScript[]) {
    this._wanted = scripts;
    void this._follow();
  }

  /**
   * One change after the other: a script whose name isn't known yet can't be taken away, and would run twice. The first
   * is on its way when this returns, ahead of whatever is asked of the page next.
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
    const { session, isFormAnswer } = this._page;
    // A window that a form opens: its first document takes no script that came later than the window.
    if (isFormAnswer && !this._hasDocument) return;
    const wanted = this._wanted.filter(({ at }) => at === "start");
    // They run in the order in which they came, so all that follow a new one come once more.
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

  /** Here the host looks at the address: a page that has long run may have changed what expressions do. */
  private _end() {
    const { url, main } = this._page;
    const due = this._due.filter(
      (script) => script.at === "end" && this._wanted.includes(script) && runsAt(script, url),
    );
    this._due = [];
    if (!main) return;
    for (const script of due) unawaited(this._page.evaluate(runnableText(script), main), "script");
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

/** Scripts may be large, and run in many pages. */
const runnable = new WeakMap<PageScript, string>();

export function runnableText(script: PageScript): string {
  const { source, asWritten } = script;
  if (asWritten === undefined) return source;
  const text = runnable.get(script) ?? (canBeRead(source) || !canBeRead(asWritten) ? source : asWritten);
  runnable.set(script, text);
  return text;
}

/** The engine runs it in every frame and document. */
function onlyWhereItBelongs(script: PageScript): string {
  return `if (window === top && ${site}.test(location.href) && ${runsHere(script)}) {\n${runnableText(script)}\n}`;
}
