import { makeAutoObservable, observable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { Award } from "../../models/awards/award.ts";
import { platform } from "../../platform/platform.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { pauseAfterButtonChange } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createSamePlayerCheck } from "../same_player_check.ts";

/** Maximum number of pinned awards that the awards website accepts. */
export const maxPinnedAwards = 3;

/** The awards that the user has pinned on the awards website. */
export class AwardsProvider {
  pinnedList: readonly Award[] = [];
  readonly #awardNamesWithChangingPin = observable.set<string>();

  constructor() {
    makeAutoObservable(this, { pinnedList: observableRef }, { autoBind: true });
  }

  isPinned({ name }: Award) {
    return this.pinnedList.some((award) => award.name === name);
  }

  /**
   * Whether the website is changing this award's pin or has just done so. Another tap in that time would undo the
   * change.
   */
  isChangingPin({ name }: Award) {
    return this.#awardNamesWithChangingPin.has(name);
  }

  /** Takes over the pinned awards that the website has sent. */
  replacePinnedListLocally(awards: readonly Award[]) {
    this.pinnedList = awards;
  }

  /** Pins an award on the website. Returns false if that failed. */
  async addPinned(award: Award): Promise<boolean> {
    const pinnedIds = await this._togglePinOnAwardsWebsite(award);
    if (!pinnedIds?.includes(award.id)) return false;
    runInAction(() => {
      if (!this.isPinned(award)) this.pinnedList = [...this.pinnedList, award];
    });
    return true;
  }

  async removePinned(award: Award): Promise<boolean> {
    const pinnedIds = await this._togglePinOnAwardsWebsite(award);
    if (!pinnedIds || pinnedIds.includes(award.id)) return false;
    runInAction(() => {
      this.pinnedList = this.pinnedList.filter(({ name }) => name !== award.name);
    });
    return true;
  }

  /**
   * Pins or unpins an award on the website. Returns the ids of all pinned awards, or null if the request failed or
   * another player has signed in meanwhile.
   */
  private async _togglePinOnAwardsWebsite({ id, name }: Award): Promise<readonly string[] | null> {
    const isSamePlayer = createSamePlayerCheck();
    const { alternativeOvikKey } = the("UserController");
    this.#awardNamesWithChangingPin.add(name);
    try {
      const response = readJsonObject(await platform().awardsWebsite.togglePin(alternativeOvikKey, id));
      return isSamePlayer() ? response.list("pinnedAwards").map(String) : null;
    } catch (error) {
      log(`Award's pin: ${errorText(error)}`);
      return null;
    } finally {
      // Accepts taps again only once the user has seen the change. An earlier tap would undo it.
      unawaited(
        pauseAfterButtonChange().then(() => runInAction(() => this.#awardNamesWithChangingPin.delete(name))),
        "award's pin",
      );
    }
  }
}
