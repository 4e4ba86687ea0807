import { makeAutoObservable, observableRef, reaction } from "mobx";
import { find, the } from "../../config/registry.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { ProfileWithFigures } from "../../providers/strength/profile_cache.ts";
import type { GamePage } from "../../services/game_page.ts";
import { unawaited } from "../../utils/unawaited.ts";

interface BrowserPage {
  readonly currentUrl: string;
  readonly game: GamePage | null;
}

interface LoadedPlayer {
  playerId: number;
  profileOrError: ProfileWithFigures | ApiError;
}

/** Loads the data about the player whose profile or attack page is open in the browser. */
export class ProfileCheck {
  private readonly _page: BrowserPage;
  /**
   * Reads the player's id from the web page, for URLs without it. If this function is missing, such pages have no card.
   */
  private readonly _readPlayerId: (() => number | null) | undefined;
  private readonly _stopReaction: () => void;
  private _loadedPlayer: LoadedPlayer | null = null;

  constructor(page: BrowserPage, idInPage?: () => number | null) {
    this._page = page;
    this._readPlayerId = idInPage;
    makeAutoObservable<this, "_page" | "_readPlayerId" | "_stopReaction" | "_loadedPlayer">(
      this,
      { _page: false, _readPlayerId: false, _stopReaction: false, _loadedPlayer: observableRef },
      { autoBind: true },
    );
    this._stopReaction = reaction(() => [this.playerId, the("UserController").playerId].join(), this.reload, {
      fireImmediately: true,
    });
  }

  dispose() {
    this._stopReaction();
  }

  get isAttack(): boolean {
    return this._page.game?.name === "attack";
  }

  /** Whether the open web page is about a player and the user has enabled the card for it. */
  get isEnabled(): boolean {
    const { extraPlayerInformation, profileCheckAttackEnabled } = the("SettingsProvider");
    if (!extraPlayerInformation || !the("UserController").isApiKeyValid) return false;
    const { game } = this._page;
    if (!game || (game.id === null && !this._readPlayerId)) return false;
    return game.name === "profile" || (this.isAttack && profileCheckAttackEnabled);
  }
  /** Null until the web page shows the player's id. */
  get playerId(): number | null {
    return this.isEnabled ? (this._page.game?.id ?? this._readPlayerId?.() ?? null) : null;
  }

  /** The player's data, or the error of the failed request. Null while loading. */
  get profileOrError(): ProfileWithFigures | ApiError | null {
    const { playerId, profileOrError } = this._loadedPlayer ?? {};
    if (!profileOrError || playerId !== this.playerId) return null;
    const name = getNameFromUrl(this._page.currentUrl);
    // The web page may still show the former player, although the URL has changed already.
    const isOther =
      name && !(profileOrError instanceof ApiError) && profileOrError.profile.name.toLowerCase() !== name.toLowerCase();
    return isOther ? null : profileOrError;
  }

  reload() {
    this._setLoaded(null);
    this.refresh();
  }
  /** Loads the data again unless the cache is recent enough. The old data stays visible meanwhile. */
  refresh() {
    const { playerId } = this;
    if (playerId !== null) unawaited(this._fetch(playerId), "profile check");
  }

  private async _fetch(playerId: number) {
    if (the("SettingsProvider").preferFFScouterOverEstimated)
      unawaited(async () => find("FFScouterCacheController")?.ensureFresh([playerId]), "battle score");
    const userId = the("UserController").playerId;
    const [reading] = await Promise.all([the("ProfileCache").get(playerId), find("FriendsProvider")?.list.loaded]);
    if (playerId !== this.playerId || userId !== the("UserController").playerId) return;
    if (!(reading instanceof ApiError) || this._loadedPlayer === null)
      this._setLoaded({ playerId, profileOrError: reading });
  }

  private _setLoaded(known: LoadedPlayer | null) {
    this._loadedPlayer = known;
  }
}

const getNameFromUrl = (url: string) => (URL.canParse(url) ? new URL(url).searchParams.get("NID") : null);
