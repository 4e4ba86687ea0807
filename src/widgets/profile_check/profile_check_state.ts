import { makeAutoObservable, observableRef, reaction } from "mobx";
import { find, the } from "../../config/registry.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { ProfileWithSummary } from "../../providers/strength/profile_cache.ts";
import type { GamePageKindAndId } from "../../services/game_page.ts";
import { unawaited } from "../../utils/unawaited.ts";

interface BrowserPage {
  readonly currentUrl: string;
  readonly currentGamePage: GamePageKindAndId | null;
}

interface LoadedPlayer {
  playerId: number;
  profileOrError: ProfileWithSummary | ApiError;
}

/** Loads the data about the player whose profile or attack page is open in the browser. */
export class ProfileCheckState {
  private readonly _browserPage: BrowserPage;
  /**
   * Reads the player's id from the web page, for URLs without it. If this function is missing, such pages have no card.
   */
  private readonly _readPlayerIdFromWebPage: (() => number | null) | undefined;
  private readonly _stopPlayerIdReaction: () => void;
  private _loadedPlayer: LoadedPlayer | null = null;

  constructor(page: BrowserPage, readPlayerIdFromWebPage?: () => number | null) {
    this._browserPage = page;
    this._readPlayerIdFromWebPage = readPlayerIdFromWebPage;
    makeAutoObservable<this, "_browserPage" | "_readPlayerIdFromWebPage" | "_stopPlayerIdReaction" | "_loadedPlayer">(
      this,
      {
        _browserPage: false,
        _readPlayerIdFromWebPage: false,
        _stopPlayerIdReaction: false,
        _loadedPlayer: observableRef,
      },
      { autoBind: true },
    );
    this._stopPlayerIdReaction = reaction(
      () => [this.playerId, the("UserController").playerId].join(),
      this.clearAndReloadProfile,
      {
        fireImmediately: true,
      },
    );
  }

  dispose() {
    this._stopPlayerIdReaction();
  }

  get isAttackPage(): boolean {
    return this._browserPage.currentGamePage?.kind === "attack";
  }

  /** Whether the open web page is about a player and the user has enabled the card for it. */
  get isEnabledForWebPage(): boolean {
    const { extraPlayerInformation, profileCheckAttackEnabled } = the("SettingsProvider");
    if (!extraPlayerInformation || !the("UserController").isApiKeyValid) return false;
    const { currentGamePage } = this._browserPage;
    if (!currentGamePage || (currentGamePage.idInUrl === null && !this._readPlayerIdFromWebPage)) return false;
    return currentGamePage.kind === "profile" || (this.isAttackPage && profileCheckAttackEnabled);
  }
  /** Null until the web page shows the player's id. */
  get playerId(): number | null {
    return this.isEnabledForWebPage
      ? (this._browserPage.currentGamePage?.idInUrl ?? this._readPlayerIdFromWebPage?.() ?? null)
      : null;
  }

  /** The player's data, or the error of the failed request. Null while loading. */
  get profileOrError(): ProfileWithSummary | ApiError | null {
    const { playerId, profileOrError } = this._loadedPlayer ?? {};
    if (!profileOrError || playerId !== this.playerId) return null;
    const nameInUrl = getNameFromUrl(this._browserPage.currentUrl);
    // Whether the URL names another player than the loaded one. The web page may still show the former player after the
    // URL has changed.
    const isOtherPlayer =
      nameInUrl &&
      !(profileOrError instanceof ApiError) &&
      profileOrError.profile.name.toLowerCase() !== nameInUrl.toLowerCase();
    return isOtherPlayer ? null : profileOrError;
  }

  /** Removes the shown data, then loads the data of the current player. */
  clearAndReloadProfile() {
    this._setLoadedPlayer(null);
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
    const userId = the("UserController").playerId;
    const [profileOrError] = await Promise.all([
      the("ProfileCache").getProfileWithSummary(playerId),
      find("FriendsProvider")?.friendList.whenLoaded,
    ]);
    if (playerId !== this.playerId || userId !== the("UserController").playerId) return;
    if (!(profileOrError instanceof ApiError) || this._loadedPlayer === null)
      this._setLoadedPlayer({ playerId, profileOrError });
  }

  private _setLoadedPlayer(loadedPlayer: LoadedPlayer | null) {
    this._loadedPlayer = loadedPlayer;
  }
}

const getNameFromUrl = (url: string) => (URL.canParse(url) ? new URL(url).searchParams.get("NID") : null);
