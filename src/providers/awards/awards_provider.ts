import { makeAutoObservable, observable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { Award } from "../../models/awards/award.ts";
import { platform } from "../../platform/platform.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { untilSeen } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** More the site doesn't take. */
export const mostPinned = 3;

/** The awards that the player has pinned at the site. */
export class AwardsProvider {
  pinnedList: readonly Award[] = [];
  private readonly _asked = observable.set<string>();

  constructor() {
    makeAutoObservable<this, "_asked">(this, { pinnedList: observableRef, _asked: false }, { autoBind: true });
  }

  isPinned({ name }: Award) {
    return this.pinnedList.some((award) => award.name === name);
  }

  /** The site is changing its pin, or has just done so: who asks again meanwhile would undo that. */
  isAsked({ name }: Award) {
    return this._asked.has(name);
  }

  setPinned(awards: readonly Award[]) {
    this.pinnedList = awards;
  }

  /** False: the site didn't take it. */
  async addPinned(award: Award): Promise<boolean> {
    const pinned = await this._toggle(award);
    if (!pinned?.includes(award.id)) return false;
    runInAction(() => {
      if (!this.isPinned(award)) this.pinnedList = [...this.pinnedList, award];
    });
    return true;
  }

  async removePinned(award: Award): Promise<boolean> {
    const pinned = await this._toggle(award);
    if (!pinned || pinned.includes(award.id)) return false;
    runInAction(() => {
      this.pinnedList = this.pinnedList.filter(({ name }) => name !== award.name);
    });
    return true;
  }

  /** What is pinned afterwards. Null: nobody knows, or by now another player is there. */
  private async _toggle({ id, name }: Award): Promise<readonly string[] | null> {
    const { playerId, alternativeOvikKey } = the("UserController");
    this._asked.add(name);
    try {
      const answer = readJsonObject(await platform().awards.togglePin(alternativeOvikKey, id));
      return playerId === the("UserController").playerId ? answer.list("pinnedAwards").map(String) : null;
    } catch (error) {
      log(`Award's pin: ${errorText(error)}`);
      return null;
    } finally {
      // Who taps again just as the answer comes would undo it.
      unawaited(
        untilSeen().then(() => runInAction(() => this._asked.delete(name))),
        "award's pin",
      );
    }
  }
}
