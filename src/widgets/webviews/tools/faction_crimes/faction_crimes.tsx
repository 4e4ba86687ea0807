import { makeAutoObservable, observableRef, reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import {
  fetchFactionMembersNaturalNerve,
  hasNerveSourceAddress,
  type NaturalNerveByPlayerId,
} from "../../../../providers/natural_nerve/natural_nerve.ts";
import type { NerveSiteId } from "../../../../providers/natural_nerve/nerve_reply_cache.ts";
import { clock } from "../../../../utils/clock.ts";
import { errorText } from "../../../../utils/log.ts";
import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import { SpiesSourceIcon, spiesSourceNames } from "../../../spies/spies_source.tsx";
import type { PageModule, TabPage } from "../../page/page_module.ts";
import { wrapScriptWithHelpers } from "../../page/page_script_helpers.ts";
import { defineScriptModule } from "../../page/script_module.ts";
import { addNerveColumnAndHighlightUserCrime } from "./nerve_column.ts";

/** Minimum time after a failed request before a reload of the page repeats it. */
const minNerveRetryIntervalMs = 5000;

/** The natural nerve of the faction's members, which is shown in a column of the faction's crimes page. */
class MembersNerveColumnState {
  naturalNerveByPlayerId: NaturalNerveByPlayerId | null = null;
  readonly #page: TabPage;
  #requestedAt = 0;

  constructor(page: TabPage) {
    this.#page = page;
    makeAutoObservable(this, { naturalNerveByPlayerId: observableRef }, { autoBind: true });
  }

  /**
   * The chosen source of the data. Null on other pages, if the column is switched off, and for users of version 2 of
   * organized crimes, which doesn't depend on nerve.
   */
  get nerveDataSource(): NerveSiteId | null {
    const { naturalNerveBarSource, playerInOCv2 } = the("SettingsProvider");
    const isOnCrimesPage = this.#page.currentGamePage?.kind === "factionCrimes" && the("UserController").apiKey !== "";
    if (!isOnCrimesPage || playerInOCv2 || naturalNerveBarSource === "off") return null;
    return hasNerveSourceAddress(naturalNerveBarSource) ? naturalNerveBarSource : null;
  }
  /** Identifies the source and the API key that the data is for. A change causes a new request. */
  get sourceAndApiKeyForComparison(): string | null {
    return this.nerveDataSource && `${this.nerveDataSource} ${the("UserController").apiKey}`;
  }

  private _setMembersNerve(nerves: NaturalNerveByPlayerId | null) {
    this.naturalNerveByPlayerId = nerves;
  }

  async fetchMembersNerveOrShowError() {
    const { nerveDataSource: source, sourceAndApiKeyForComparison } = this;
    this._setMembersNerve(null);
    this.#requestedAt = clock.now();
    if (!source) return;
    try {
      const nerves = await fetchFactionMembersNaturalNerve(source);
      if (this.sourceAndApiKeyForComparison === sourceAndApiKeyForComparison) this._setMembersNerve(nerves);
    } catch (error) {
      if (this.sourceAndApiKeyForComparison !== sourceAndApiKeyForComparison) return;
      const text = `Could not load NNB from ${spiesSourceNames[source]}: ${errorText(error)}`;
      showBrowserToast({ text, color: toastPalette.red, seconds: 5 });
    }
  }

  /** Repeats a failed request after the page was reloaded. */
  async retryFailedRequest() {
    if (
      this.nerveDataSource &&
      !this.naturalNerveByPlayerId &&
      clock.getMsSince(this.#requestedAt) > minNerveRetryIntervalMs
    )
      await this.fetchMembersNerveOrShowError();
  }
}

/** Adds a column with each member's natural nerve to the faction's crimes page, and names the source of the data. */
export function naturalNerveColumnModule(page: TabPage): PageModule {
  const nerveColumn = new MembersNerveColumnState(page);
  const columnScript = defineScriptModule({
    uniqueScriptName: "nerveColumn",
    gamePages: ["factionCrimes"],
    getArgumentsIfEnabled: () =>
      nerveColumn.naturalNerveByPlayerId && [nerveColumn.naturalNerveByPlayerId, the("UserController").playerId],
    pageScript: wrapScriptWithHelpers(addNerveColumnAndHighlightUserCrime),
  })(page);
  const stopReaction = reaction(
    () => nerveColumn.sourceAndApiKeyForComparison,
    () => unawaited(nerveColumn.fetchMembersNerveOrShowError(), "natural nerve"),
  );
  const View = observer(
    () =>
      nerveColumn.nerveDataSource && (
        <p className="k-line" style={{ justifyContent: "center", minHeight: 28, fontSize: "0.6875rem" }}>
          <SpiesSourceIcon source={nerveColumn.nerveDataSource} size="s" />
          Member's NNB source: {spiesSourceNames[nerveColumn.nerveDataSource]}
        </p>
      ),
  );
  return {
    ...columnScript,
    gamePagesWithPanelAndButton: ["factionCrimes"],
    panel: { position: "top", View },
    async onLoadStop(url) {
      await columnScript.onLoadStop?.(url);
      await nerveColumn.retryFailedRequest();
    },
    dispose() {
      stopReaction();
      columnScript.dispose?.();
    },
  };
}
