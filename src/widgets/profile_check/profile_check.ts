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

/** Somebody whose profile or attack page is open, and what the game tells of them. */
export class ProfileCheck {
  private readonly _page: CheckedPage;
  /** For an address without the player's number; without it such a page has no card. */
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

  /** The page is about somebody, and the player wants to be told. */
  get isDue(): boolean {
    const { extraPlayerInformation, profileCheckAttackEnabled } = the("SettingsProvider");
    if (!extraPlayerInformation || !the("UserController").isApiKeyValid) return false;
    const { game } = this._page;
    if (!game || (game.id === null && !this._idInPage)) return false;
    return game.name === "profile" || (this.isAttack && profileCheckAttackEnabled);
  }
  /** Null: the page hasn't said yet. */
  get playerId(): number | null {
    return this.isDue ? (this._page.game?.id ?? this._idInPage?.() ?? null) : null;
  }

  /** Null while it is on its way. */
  get reading(): ProfileWithFigures | ApiError | null {
    const { playerId, reading } = this._known ?? {};
    if (!reading || playerId !== this.playerId) return null;
    const name = nameIn(this._page.currentUrl);
    // The page may still be the former player's under the new address.
    const isOther = name && !(reading instanceof ApiError) && reading.profile.name.toLowerCase() !== name.toLowerCase();
    return isOther ? null : reading;
  }

  lookAnew() {
    this._know(null);
    this.look();
  }
  /** Asks the game, unless it has just told. What is known stays until there is something newer. */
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
