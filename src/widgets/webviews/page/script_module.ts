import { compareStructural, reaction } from "mobx";
import type { LoadPhase } from "../../../platform/web_views.ts";
import { RemoteSnippets } from "../../../providers/userscripts/remote_snippets.ts";
import type { GamePageKind } from "../../../services/game_page.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { PageModule, TabPage } from "./page_module.ts";

interface ScriptModuleOptions<A extends unknown[]> {
  /** Names the running script in the web page: a JavaScript identifier that no other module uses. */
  uniqueScriptName: string;
  /** Whether the script runs only on the game's website. Default: true. */
  isGameOnly?: boolean;
  /**
   * The game's pages on which the script runs. It then starts before their pictures have loaded, so that nothing
   * changes under the user's eyes.
   */
  gamePages?: readonly GamePageKind[];
  /** Returns the script's arguments, or null while the feature is switched off. */
  getArgumentsIfEnabled(): Readonly<NoInfer<A>> | null;
  /**
   * The script. Runs in the web page as text, so it can't use anything outside itself. `signal` aborts when the feature
   * is switched off.
   */
  pageScript: (signal: AbortSignal, ...given: A) => void;
  /** Lets the server replace the script by a newer version, which can use the variables `signal` and `given`. */
  idAndVersionForRemoteUpdate?: { id: string; version: string };
}

export const isDocumentReady = (phase: LoadPhase) => phase === "documentReady" || phase === "ended";

type CreateScriptModuleForPage = (
  page: Pick<TabPage, "isOnGame" | "currentGamePage" | "loadPhase" | "runScript">,
) => PageModule;

/**
 * Defines a module that runs a script in web pages while a feature is switched on: after each load, and in open pages
 * after each change of the setting.
 */
export function defineScriptModule<A extends unknown[]>(options: ScriptModuleOptions<A>): CreateScriptModuleForPage {
  const {
    uniqueScriptName,
    isGameOnly = true,
    gamePages,
    getArgumentsIfEnabled,
    pageScript,
    idAndVersionForRemoteUpdate,
  } = options;
  const builtInScript = `(${pageScript})(signal, ...given);`;
  if (idAndVersionForRemoteUpdate)
    RemoteSnippets.registerReplaceableBuiltInSnippet(idAndVersionForRemoteUpdate.id, {
      version: idAndVersionForRemoteUpdate.version,
      getSource: () => builtInScript,
    });
  const createStartScript = (scriptArguments: A) => `
    const { signal } = (running.${uniqueScriptName} = new AbortController());
    const given = ${JSON.stringify(scriptArguments)};
    ${idAndVersionForRemoteUpdate ? RemoteSnippets.resolve(idAndVersionForRemoteUpdate.id) : builtInScript}
  `;
  const createScript = (scriptArguments: A | null) => `(() => {
    const running = ((window.__zendrakuvo ??= {}).running ??= {});
    running.${uniqueScriptName}?.abort();
    ${scriptArguments && createStartScript(scriptArguments)}
  })(); 123;`;
  return (page) => {
    const applyToPage = async (scriptArguments: A | null) => {
      if (page.isOnGame || !isGameOnly) await page.runScript(createScript(scriptArguments));
    };
    const getWantedArguments = () =>
      gamePages && !(page.currentGamePage && gamePages.includes(page.currentGamePage.kind))
        ? null
        : getArgumentsIfEnabled();
    const stopReaction = reaction(
      getWantedArguments,
      (scriptArguments) => {
        if (isDocumentReady(page.loadPhase)) unawaited(applyToPage(scriptArguments), uniqueScriptName);
      },
      { equals: compareStructural },
    );
    const runScript = async () => {
      const scriptArguments = getWantedArguments();
      if (scriptArguments) await applyToPage(scriptArguments);
    };
    return {
      onDocumentReady: gamePages && runScript,
      onLoadStop: runScript,
      // Applies the setting again, as it may have changed while no app was connected to the web page.
      onAppReloaded: () => applyToPage(getWantedArguments()),
      dispose: stopReaction,
    };
  };
}
