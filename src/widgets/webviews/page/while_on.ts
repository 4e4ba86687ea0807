import { compareStructural, reaction } from "mobx";
import { RemoteSnippets } from "../../../providers/userscripts/remote_snippets.ts";
import type { GamePageName } from "../../../services/game_page.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, ToolPage } from "./page_module.ts";

interface Options<A extends unknown[]> {
  name: string;
  /** False: on all pages, not only on the game's. */
  onlyGame?: boolean;
  /** Only on these pages of the game, and there before their pictures: else what the player looks at would change. */
  on?: readonly GamePageName[];
  /** What the script is given; null: the player has it off. */
  given(): Readonly<NoInfer<A>> | null;
  /** Runs in the page: its text is taken, so it is no method and uses nothing from outside itself. Its signal ends it. */
  run: (signal: AbortSignal, ...given: A) => void;
  /** The server may replace the script by a newer one, which finds `signal` and `given` too. */
  snippet?: { id: string; version: string };
}

/** How far a page is then, in percent. */
const documentThere = 80;

type MakeModule = (page: Pick<ToolPage, "isOnGame" | "game" | "progress" | "runScript">) => PageModule;

/** Something small that runs in pages while a setting is on: from each load on, and in open pages with each change. */
export function whileOn<A extends unknown[]>(options: Options<A>): MakeModule {
  const { name, onlyGame = true, on, given, run, snippet } = options;
  const own = `(${run})(signal, ...given);`;
  if (snippet) RemoteSnippets.register(snippet.id, { version: snippet.version, source: () => own });
  const start = (values: A) => `
    const { signal } = (running.${name} = new AbortController());
    const given = ${JSON.stringify(values)};
    ${snippet ? RemoteSnippets.resolve(snippet.id) : own}
  `;
  const script = (values: A | null) => `(() => {
    const running = ((window.__zendrakuvo ??= {}).running ??= {});
    running.${name}?.abort();
    ${values && start(values)}
  })(); 123;`;
  return (page) => {
    const apply = async (values: A | null) => {
      if (page.isOnGame || !onlyGame) await page.runScript(script(values));
    };
    const wanted = () => (on && !(page.game && on.includes(page.game.name)) ? null : given());
    const stop = reaction(
      wanted,
      (values) => {
        // Before that there is nothing that it could run in.
        if (page.progress * 100 >= documentThere) unawaited(apply(values), name);
      },
      { equals: compareStructural },
    );
    const begin = async () => {
      const values = wanted();
      if (values) await apply(values);
    };
    return {
      async onProgress(percent) {
        if (on && percent >= documentThere && percent < 100) await begin();
      },
      onLoadStop: begin,
      // The player may have changed the setting while the page rested.
      onTakeUp: () => apply(wanted()),
      dispose: stop,
    };
  };
}
