import { makeAutoObservable, observableRef, runInAction, untracked } from "mobx";
import { registerImportedProviderFactory, the } from "../../config/registry.ts";
import type { Attack, AttackModel } from "../../models/chaining/attack_model.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { createSamePlayerCheck } from "../same_player_check.ts";

export const attackSortOptions = [
  ["levelDes", "Sort by level (des)"],
  ["levelAsc", "Sort by level (asc)"],
  ["respectDes", "Sort by respect (des)"],
  ["respectAsc", "Sort by respect (asc)"],
  ["dateDes", "Date (des)"],
  ["dateAsc", "Date (asc)"],
] as const;
export type AttackSortType = (typeof attackSortOptions)[number][0];

/** The user's recent attacks and defences, grouped by opponent. */
export class AttacksProvider {
  /** The latest attack for each opponent. `seriesResults` holds the results of all attacks between the two. */
  latestFightPerOpponent: readonly Attack[] = [];
  /** Whether the attacks have been fetched successfully at least once. */
  areAttacksLoaded = false;
  /** Error text of the last fetch; empty if that succeeded. */
  apiErrorReason = "";
  currentSort: AttackSortType = "dateDes";
  /** Text that must be part of an opponent's name. */
  filterText = "";
  /** Whether opponents who are already in the target list are hidden. */
  isHidingExistingTargets = false;
  #runningFetch: Promise<boolean> | null = null;

  constructor() {
    makeAutoObservable(this, { latestFightPerOpponent: observableRef }, { autoBind: true });
  }

  /**
   * The attacks that pass the search and filter. An opponent who becomes a target stays until the attacks, their order
   * or the filters change, so that the user can undo a mistaken tap on their card.
   */
  get filteredAttacks(): readonly Attack[] {
    const { targetList } = the("TargetsProvider");
    const targetIds =
      this.isHidingExistingTargets && targetList.isLoaded
        ? new Set(untracked(() => targetList.players).map(({ playerId }) => String(playerId)))
        : null;
    const text = this.filterText.trim().toUpperCase();
    return this.latestFightPerOpponent.filter(
      ({ targetId, targetName }) => !targetIds?.has(targetId) && targetName.toUpperCase().includes(text),
    );
  }

  /**
   * Fetches the attacks. Simultaneous calls share one request. Resolves to false if that fails, and the old attacks
   * stay.
   */
  refreshAttackList(): Promise<boolean> {
    this.#runningFetch ??= this._fetchAndSetAttacks().finally(() => {
      this.#runningFetch = null;
    });
    return this.#runningFetch;
  }

  sortAttacks(sort: AttackSortType) {
    this.currentSort = sort;
    this.latestFightPerOpponent = this.latestFightPerOpponent.toSorted(attackComparers[sort]);
    unawaited(prefs.setAttackSort(sort), "order of the attacks");
  }
  setFilterText(text: string) {
    this.filterText = text;
  }
  setHidingExistingTargets(isHiding: boolean) {
    this.isHidingExistingTargets = isHiding;
  }

  /** Clears the attacks after another player has signed in. */
  clearAttacks() {
    this.latestFightPerOpponent = [];
    this.areAttacksLoaded = false;
    this.apiErrorReason = "";
  }

  private async _fetchAndSetAttacks(): Promise<boolean> {
    const isSamePlayer = createSamePlayerCheck();
    const response = await ApiCallsV1.getAttacks();
    // Loads the stored order only now, because the user may have changed it during the request.
    const storedSort = await prefs.getAttackSort();
    // Discards the response and fetches again if another player has signed in during the request.
    if (!isSamePlayer()) return this._fetchAndSetAttacks();
    runInAction(() => {
      this.currentSort = attackSortOptions.find(([sort]) => sort === storedSort)?.[0] ?? this.currentSort;
      if (response instanceof ApiError) {
        this.apiErrorReason = response.zendraErrorDetails;
        return;
      }
      this.apiErrorReason = "";
      this.areAttacksLoaded = true;
      this.latestFightPerOpponent = mergeFightsByOpponent(response, String(the("UserController").playerId)).sort(
        attackComparers[this.currentSort],
      );
    });
    return !(response instanceof ApiError);
  }
}

const getRespectGain = ({ respectGain }: Attack) => Number(respectGain) || 0;

const attackComparers: Record<AttackSortType, (one: Attack, other: Attack) => number> = {
  levelDes: (one, other) => other.targetLevel - one.targetLevel,
  levelAsc: (one, other) => one.targetLevel - other.targetLevel,
  respectDes: (one, other) => getRespectGain(other) - getRespectGain(one),
  respectAsc: (one, other) => getRespectGain(one) - getRespectGain(other),
  dateDes: (one, other) => (other.timestampEnded ?? 0) - (one.timestampEnded ?? 0),
  dateAsc: (one, other) => (one.timestampEnded ?? 0) - (other.timestampEnded ?? 0),
};

/** Calculates the opponent's level from the respect gained. Returns -1 if that isn't possible. */
function calculateOpponentLevel({ result, modifiers, respectGain }: Attack): number {
  const bonusFactor = Object.values(modifiers ?? {}).reduce((product, bonus) => product * bonus, 1);
  const baseRespect = Number(respectGain) / (result === "MUGGED" ? bonusFactor * 0.75 : bonusFactor);
  const level = Math.round(198 * baseRespect - 197);
  // Returns -1 for a fight without respect gain, which says nothing about the level.
  return Number.isFinite(level) && level >= 1 ? level : -1;
}

/** Adds the opponent's name, id and level, and the attack's result from the user's point of view. */
function addOpponentAndUserResult(attack: Attack, userId: string): Attack {
  const attackInitiated = String(attack.attackerId) === userId;
  const attackWon = attack.result !== "LOST" && attack.result !== "STALEMATE";
  const hasRespectGain = attackInitiated && attackWon;
  return {
    ...attack,
    targetName: (attackInitiated ? attack.defenderName : attack.attackerName) ?? "",
    targetId: String((attackInitiated ? attack.defenderId : attack.attackerId) ?? ""),
    attackInitiated,
    attackWon,
    targetLevel: hasRespectGain ? calculateOpponentLevel(attack) : -1,
    respectGain: hasRespectGain ? getRespectGain(attack) : 0,
    seriesResults: [attackInitiated === attackWon],
  };
}

/** Groups the attacks by opponent. Each attack by an anonymous player stays on its own. */
export function mergeFightsByOpponent({ attacks }: AttackModel, userId: string): Attack[] {
  const groups: Attack[] = [];
  for (const rawAttack of attacks?.values() ?? []) {
    if (rawAttack.attackerName === null) continue;
    const attack = addOpponentAndUserResult(rawAttack, userId);
    const group = attack.targetId !== "" && groups.find(({ targetId }) => targetId === attack.targetId);
    if (group) group.seriesResults.push(...attack.seriesResults);
    else groups.push(attack);
  }
  return groups;
}

registerImportedProviderFactory("AttacksProvider", () => new AttacksProvider());
