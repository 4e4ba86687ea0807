import type { StartScript } from "../../src/platform/web_views.ts";
import type { Page } from "./page.ts";

interface Installed {
  identifier?: string;
  done: Promise<unknown>;
}

/**
 * The scripts that run before a view's pages, in the order in which they were added. The list here is what counts; the
 * engine's follows it.
 */
export class StartScripts {
  private _wanted: StartScript[] = [];
  private _installed = new Map<StartScript, Installed>();
  private _page: Page | undefined;
  private _waits = false;

  /** A fresh page has none of them yet. */
  moveTo(page: Page) {
    this._page = page;
    this._installed = new Map();
    void this._sync();
  }

  add(scripts: StartScript[]): Promise<void> {
    this._wanted.push(...scripts.map((script) => ({ ...script })));
    return this._sync();
  }

  remove(group?: string): Promise<void> {
    this._wanted = group === undefined ? [] : this._wanted.filter((script) => script.group !== group);
    return this._sync();
  }

  /**
   * Collects changes while the app decides on a move: a script that it removes and adds again in that time would else run
   * twice, as the engine answers nothing meanwhile.
   */
  hold() {
    this._waits = true;
  }

  /** What was collected reaches the next document if this is called before it is let go. */
  release() {
    this._waits = false;
    void this._sync();
  }

  private async _sync(): Promise<void> {
    const page = this._page;
    if (!page || page.isClosed || this._waits) return;
    for (const [script, installed] of this._installed) {
      if (this._wanted.includes(script)) continue;
      this._installed.delete(script);
      const remove = () => {
        const { identifier } = installed;
        if (identifier) page.session.post("Page.removeScriptToEvaluateOnNewDocument", { identifier });
      };
      if (installed.identifier) remove();
      else void installed.done.then(remove);
    }
    for (const script of this._wanted) {
      if (this._installed.has(script)) continue;
      const added = page.session.send("Page.addScriptToEvaluateOnNewDocument", { source: forPages(script.source) });
      const installed: Installed = {
        done: added.then(
          ({ identifier }) => {
            installed.identifier = identifier;
          },
          () => undefined,
        ),
      };
      this._installed.set(script, installed);
    }
    // On its way to another document the page answers late.
    if (!page.isMoving) await Promise.all([...this._installed.values()].map(({ done }) => done));
  }
}

/** Only in the main frame, and not in the blank page that a window has before its own. */
const forPages = (source: string) => `if (window === top && location.href !== "about:blank") {\n${source}\n}`;
