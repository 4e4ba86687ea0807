import { makeAutoObservable, observableRef, reaction } from "mobx";
import { find, the } from "../../config/registry.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { ProfileWithFigures } from "../../providers/strength/profile_cache.ts";
import type { GamePage } from "../../services/game_page.ts";
import { unawaited } from "../../utils/unawaited.ts";

interface CheckedPage {
  readonly currentUrl: string;
  readonly game: GamePage | null;
}

interface Known {
  playerId: number;
  reading: ProfileWithFigures | ApiError;
}

/** Loads the data about the player whose profile or attack page is open in the browser. */
export class ProfileCheck {
  private readonly _page: CheckedPage;
  /**
   * Reads the player's id from the web page, for URLs without it. If this function is missing, such pages have no card.
   */
  private readonly _idInPage: (() => number | null) | undefined;
  private readonly _stop: () => void;
  private _known: Known | null = null;

  constructor(page: CheckedPage, idInPage?: () => number | null) {
    this._page = page;
    this._idInPage = idInPage;
    makeAutoObservable<this, "_page" | "_idInPage" | "_stop" | "_known">(
      this,
      { _page: false, _idInPage: false, _stop: false, _known: observableRef },
      { autoBind: true },
    );
    this._stop = reaction(() => [this.playerId, the("UserController").playerId].join(), this.lookAnew, {
      fireImmediately: true,
    });
  }

  dispose() {
    this._stop();
  }

  get isAttack(): boolean {
    return this._page.game?.name === "attack";
  }

  /** Whether the open web page is about a player and the user has enabled the card for it. */
  get isDue(): boolean {
    const { extraPlayerInformation, profileCheckAttackEnabled } = the("SettingsProvider");
    if (!extraPlayerInformation || !the("UserController").isApiKeyValid) return false;
    const { game } = this._page;
    if (!game || (game.id === null && !this._idInPage)) return false;
    return game.name === "profile" || (this.isAttack && profileCheckAttackEnabled);
  }
  /** Null until the web page shows the player's id. */
  get playerId(): number | null {
    return this.isDue ? (this._page.game?.id ?? this._idInPage?.() ?? null) : null;
  }

  /** The player's data, or the error of the failed request. Null while loading. */
  get reading(): ProfileWithFigures | ApiError | null {
    const { playerId, reading } = this._known ?? {};
    if (!reading || playerId !== this.playerId) return null;
    const name = nameIn(this._page.currentUrl);
    // The web page may still show the former player, although the URL has changed already.
    const isOther = name && !(reading instanceof ApiError) && reading.profile.name.toLowerCase() !== name.toLowerCase();
    return isOther ? null : reading;
  }

  lookAnew() {
    this._know(null);
    this.look();
  }
  /** Loads the data again unless the cache is recent enough. The old data stays visible meanwhile. */
  look() {
    const { playerId } = this;
    if (playerId !== null) unawaited(this._ask(playerId), "profile check");
  }

  private async _ask(playerId: number) {
    if (the("SettingsProvider").preferFFScouterOverEstimated)
      unawaited(async () => find("FFScouterCacheController")?.ensureFresh([playerId]), "battle score");
    const reader = the("UserController").playerId;
    const [reading] = await Promise.all([the("ProfileCache").get(playerId), find("FriendsProvider")?.list.loaded]);
    if (playerId !== this.playerId || reader !== the("UserController").playerId) return;
    if (!(reading instanceof ApiError) || this._known === null) this._know({ playerId, reading });
  }

  private _know(known: Known | null) {
    this._known = known;
  }
}

const nameIn = (url: string) => (URL.canParse(url) ? new URL(url).searchParams.get("NID") : null);
