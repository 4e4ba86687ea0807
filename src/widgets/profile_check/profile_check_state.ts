import { makeAutoObservable, observableRef, reaction } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import type { OwnPersonalStatsModel } from "../../models/profile/own_personal_stats_model.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import type { ProfileWithSummary } from "../../providers/strength/profile_cache.ts";
import { summarizeProfile } from "../../providers/strength/training.ts";
import type { GamePageKindAndId } from "../../services/game_page.ts";
import { unawaited } from "../../utils/unawaited.ts";

interface BrowserPage {
  readonly currentUrl: string;
  readonly currentGamePage: GamePageKindAndId | null;
}

interface LoadedPlayer {
  playerId: number;
  profileOrError: OtherProfileKuvo | ApiError;
}

/** Loads the data about the player whose profile or attack page is open in the browser. */
export class ProfileCheckState {
  readonly #browserPage: BrowserPage;
  /**
   * Reads the player's id from the web page, for URLs without it. If this function is missing, such pages have no card.
   */
  readonly #readPlayerIdFromWebPage: (() => number | null) | undefined;
  readonly #stopPlayerIdReaction: () => void;
  private _loadedPlayer: LoadedPlayer | null = null;
  /** The user's own personal stats. They only add the comparison with the player, so the profile never waits for them. */
  private _ownPersonalStats: OwnPersonalStatsModel | null = null;

  constructor(page: BrowserPage, readPlayerIdFromWebPage?: () => number | null) {
    this.#browserPage = page;
    this.#readPlayerIdFromWebPage = readPlayerIdFromWebPage;
    makeAutoObservable<this, "_loadedPlayer" | "_ownPersonalStats">(
      this,
      {
        _loadedPlayer: observableRef,
        _ownPersonalStats: observableRef,
      },
      { autoBind: true },
    );
    this.#stopPlayerIdReaction = reaction(
      () => [this.playerId, the("UserController").playerId].join(),
      this.clearAndReloadProfile,
      {
        fireImmediately: true,
      },
    );
  }

  dispose() {
    this.#stopPlayerIdReaction();
  }

  get isAttackPage(): boolean {
    return this.#browserPage.currentGamePage?.kind === "attack";
  }

  /** Whether the open web page is about a player and the user has enabled the card for it. */
  get isEnabledForWebPage(): boolean {
    const { extraPlayerInformation, profileCheckAttackEnabled } = the("SettingsProvider");
    if (!extraPlayerInformation || !the("UserController").isApiKeyValid) return false;
    const { currentGamePage } = this.#browserPage;
    if (!currentGamePage || (currentGamePage.idInUrl === null && !this.#readPlayerIdFromWebPage)) return false;
    return currentGamePage.kind === "profile" || (this.isAttackPage && profileCheckAttackEnabled);
  }
  /** Null until the web page shows the player's id. */
  get playerId(): number | null {
    return this.isEnabledForWebPage
      ? (this.#browserPage.currentGamePage?.idInUrl ?? this.#readPlayerIdFromWebPage?.() ?? null)
      : null;
  }

  /**
   * The player's data, or the error of the failed request. Null while loading. The comparison with the user may follow
   * later.
   */
  get profileOrError(): ProfileWithSummary | ApiError | null {
    const { playerId, profileOrError } = this._loadedPlayer ?? {};
    if (!profileOrError || playerId !== this.playerId) return null;
    if (profileOrError instanceof ApiError) return profileOrError;
    const nameInUrl = getNameFromUrl(this.#browserPage.currentUrl);
    // Ignores a player whom the URL doesn't name. The web page may still show the former player after the URL has
    // changed.
    if (nameInUrl && profileOrError.name.toLowerCase() !== nameInUrl.toLowerCase()) return null;
    return { profile: profileOrError, summary: summarizeProfile(profileOrError, this._ownPersonalStats) };
  }

  /**
   * The id of the player whom the URL means, also before their profile has loaded. Null for URLs with a name until the
   * profile confirms that the web page shows this player.
   */
  get confirmedPlayerId(): number | null {
    const { profileOrError } = this;
    const loadedPlayerId = profileOrError instanceof ApiError ? null : profileOrError?.profile.playerId;
    return this.#browserPage.currentGamePage?.idInUrl ?? loadedPlayerId ?? null;
  }

  /** Removes the shown data, then loads the data of the current player. */
  clearAndReloadProfile() {
    this._setLoadedPlayer(null);
    this._setOwnPersonalStats(null);
    this.refreshProfileUnlessRecent();
  }
  /** Loads the data again unless the cache is recent enough. The old data stays visible meanwhile. */
  refreshProfileUnlessRecent() {
    const { playerId } = this;
    if (playerId !== null) unawaited(this._loadFreshOrCachedProfile(playerId), "profile check");
  }

  private async _loadFreshOrCachedProfile(playerId: number) {
    if (the("SettingsProvider").preferFFScouterOverEstimated)
      unawaited(async () => find("FFScouterCacheController")?.ensureFresh([playerId]), "battle score");
    // Keeps the warning before an attack on a fellow faction member right after the user has changed factions.
    unawaited(async () => find("OwnStatusController")?.refreshOnceIfStale(), "own faction");
    const isSameUser = createSamePlayerCheck();
    const profileRequest = the("ProfileCache").getProfile(playerId);
    unawaited(this._loadOwnPersonalStats(), "own figures");
    const profileOrError = await profileRequest;
    if (playerId !== this.playerId || !isSameUser()) return;
    if (!(profileOrError instanceof ApiError) || this._loadedPlayer === null)
      this._setLoadedPlayer({ playerId, profileOrError });
  }

  private async _loadOwnPersonalStats() {
    const isSameUser = createSamePlayerCheck();
    const ownStats = await the("ProfileCache").getOwnPersonalStats();
    if (ownStats && isSameUser()) this._setOwnPersonalStats(ownStats);
  }

  private _setLoadedPlayer(loadedPlayer: LoadedPlayer | null) {
    this._loadedPlayer = loadedPlayer;
  }
  private _setOwnPersonalStats(ownStats: OwnPersonalStatsModel | null) {
    this._ownPersonalStats = ownStats;
  }
}

const getNameFromUrl = (url: string) => (URL.canParse(url) ? new URL(url).searchParams.get("NID") : null);
