import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { provideWithPages, the } from "../../config/registry.ts";
import type { Attack, AttackModel } from "../../models/chaining/attack_model.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";

export const attackSorts = [
  ["levelDes", "Sort by level (des)"],
  ["levelAsc", "Sort by level (asc)"],
  ["respectDes", "Sort by respect (des)"],
  ["respectAsc", "Sort by respect (asc)"],
  ["dateDes", "Date (des)"],
  ["dateAsc", "Date (asc)"],
] as const;
export type AttackSortType = (typeof attackSorts)[number][0];

/** The player's recent attacks, one entry for each opponent. */
export class AttacksProvider {
  /** Each is the latest attack between the two; `seriesResults` tells of the others. */
  attacks: readonly Attack[] = [];
  /** The game has answered at least once. */
  isLoaded = false;
  /** Why the last load failed; empty: it didn't. */
  apiErrorReason = "";
  currentSort: AttackSortType = "dateDes";
  /** Part of a name. */
  filterText = "";
  /** Whoever is in the target list already is hidden. */
  hidesTargets = false;
  private _loading: Promise<boolean> | null = null;

  constructor() {
    makeAutoObservable<this, "_loading">(this, { attacks: observableRef, _loading: false }, { autoBind: true });
  }

  get shown(): readonly Attack[] {
    const known = this.hidesTargets
      ? new Set(the("TargetsProvider").targets.map(({ playerId }) => String(playerId)))
      : null;
    const text = this.filterText.trim().toUpperCase();
    return this.attacks.filter(
      ({ targetId, targetName }) => !known?.has(targetId) && targetName.toUpperCase().includes(text),
    );
  }

  /** Asks the game; whoever asks meanwhile waits for the same answer. False: it failed, and what is there stays. */
  load(): Promise<boolean> {
    this._loading ??= this._load().finally(() => {
      this._loading = null;
    });
    return this._loading;
  }

  sortAttacks(sort: AttackSortType) {
    this.currentSort = sort;
    this.attacks = this.attacks.toSorted(orders[sort]);
    unawaited(prefs.setAttackSort(sort), "order of the attacks");
  }
  setFilterText(text: string) {
    this.filterText = text;
  }
  setHidesTargets(hides: boolean) {
    this.hidesTargets = hides;
  }

  /** They are each player's own. */
  forget() {
    this.attacks = [];
    this.isLoaded = false;
    this.apiErrorReason = "";
  }

  private async _load(): Promise<boolean> {
    const { playerId } = the("UserController");
    const answer = await ApiCallsV1.getAttacks();
    // Not sooner: meanwhile the player may have chosen another.
    const stored = await prefs.getAttackSort();
    // Another player has signed in meanwhile.
    if (playerId !== the("UserController").playerId) return this._load();
    runInAction(() => {
      this.currentSort = attackSorts.find(([sort]) => sort === stored)?.[0] ?? this.currentSort;
      if (answer instanceof ApiError) {
        this.apiErrorReason = answer.zendraErrorDetails;
        return;
      }
      this.apiErrorReason = "";
      this.isLoaded = true;
      this.attacks = groupByOpponent(answer, String(playerId)).sort(orders[this.currentSort]);
    });
    return !(answer instanceof ApiError);
  }
}

const respectOf = ({ respectGain }: Attack) => Number(respectGain) || 0;

const orders: Record<AttackSortType, (one: Attack, other: Attack) => number> = {
  levelDes: (one, other) => other.targetLevel - one.targetLevel,
  levelAsc: (one, other) => one.targetLevel - other.targetLevel,
  respectDes: (one, other) => respectOf(other) - respectOf(one),
  respectAsc: (one, other) => respectOf(one) - respectOf(other),
  dateDes: (one, other) => (other.timestampEnded ?? 0) - (one.timestampEnded ?? 0),
  dateAsc: (one, other) => (one.timestampEnded ?? 0) - (other.timestampEnded ?? 0),
};

/** What the game pays for an attack grows with the opponent's level, times its bonuses. */
function levelOf({ result, modifiers, respectGain }: Attack): number {
  const all = Object.values(modifiers ?? {}).reduce((product, one) => product * one, 1);
  const base = Number(respectGain) / (result === "MUGGED" ? all * 0.75 : all);
  const level = Math.round(198 * base - 197);
  // A fight that paid nothing tells nothing.
  return Number.isFinite(level) && level >= 1 ? level : -1;
}

function judged(attack: Attack, playerId: string): Attack {
  const attackInitiated = String(attack.attackerId) === playerId;
  const attackWon = attack.result !== "LOST" && attack.result !== "STALEMATE";
  const isGain = attackInitiated && attackWon;
  return {
    ...attack,
    targetName: (attackInitiated ? attack.defenderName : attack.attackerName) ?? "",
    targetId: String((attackInitiated ? attack.defenderId : attack.attackerId) ?? ""),
    attackInitiated,
    attackWon,
    targetLevel: isGain ? levelOf(attack) : -1,
    respectGain: isGain ? respectOf(attack) : 0,
    seriesResults: [attackInitiated === attackWon],
  };
}

/** Attacks by nobody knows whom stay apart. */
export function groupByOpponent({ attacks }: AttackModel, playerId: string): Attack[] {
  const series: Attack[] = [];
  for (const one of attacks?.values() ?? []) {
    if (one.attackerName === null) continue;
    const attack = judged(one, playerId);
    const head = attack.targetId !== "" && series.find(({ targetId }) => targetId === attack.targetId);
    if (head) head.seriesResults.push(...attack.seriesResults);
    else series.push(attack);
  }
  return series;
}

provideWithPages("AttacksProvider", () => new AttacksProvider());
