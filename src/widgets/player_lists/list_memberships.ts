/*
 * Answers for one player which of the user's lists they can be in, whether they are in them, and
 * how to change that. Each factory looks up its provider and returns undefined if the list isn't
 * available, and `getMembershipAndActionsPerList` drops those results. A membership is a snapshot:
 * `isListed` and the entry kept for "Undo" are read when it is created, so callers create new ones
 * after a change. Components that do so while rendering as MobX observers follow the lists. The
 * actions report expected failures as toasts instead of throwing.
 */
import { find } from "../../config/registry.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { maxPanicTargets } from "../../providers/chain/watcher_settings.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { type ToastRequest, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { isPanicTarget } from "../player_card/panic_target_actions.ts";

/** A player who can be in the user's lists. */
export interface PlayerReference {
  playerId: number;
  playerName: string;
  /** 0, null or undefined if the player has no faction or it isn't needed. */
  factionId?: number | null;
}

/** Whether a player is in one of the user's lists, and actions to change that. They return a toast with the result. */
export interface ListMembership {
  /** Name of an entry in the list, such as "target". */
  singularListName: string;
  /**
   * Keeps its value after an add or remove; only a newly created membership shows the change.
   */
  isListed: boolean;
  /**
   * Callers may detach both actions from the object, as the dialog does, so implementations must
   * not use `this`.
   */
  addPlayerAndGetToast(): Promise<ToastRequest>;
  removePlayerAndGetToast(): Promise<ToastRequest>;
}

const createAddedToast = (text: string): ToastRequest => ({ text, color: toastPalette.green });
const createOrangeToast = (text: string): ToastRequest => ({ text, color: toastPalette.orange });
/** Creates the toast after a removal. Its "Undo" button calls `undo`, which has to restore the entry. */
const createRemovedToastWithUndo = (text: string, undo: () => Promise<void>): ToastRequest => ({
  ...createOrangeToast(text),
  seconds: 5,
  action: { text: "Undo", run: () => unawaited(undo, "undo") },
});
const createErrorToast = (text: string): ToastRequest => ({ text, color: toastPalette.red, seconds: 4 });

/**
 * The target found here is also what "Undo" restores later, because the provider no longer has it
 * after the removal.
 */
function createTargetMembership({ playerId }: PlayerReference): ListMembership | undefined {
  const list = find("TargetsProvider");
  if (!list) return undefined;
  const target = list.findTarget(playerId);
  return {
    singularListName: "target",
    isListed: target !== undefined,
    async addPlayerAndGetToast() {
      // The attacks are loaded first, since `addTarget` takes them as an argument.
      const addResult = await list.addTarget(await list.getAttacks(), String(playerId));
      return addResult.success
        ? createAddedToast(`Added ${addResult.name} [${playerId}] to your main targets list in Zendra Kuvo!`)
        : createErrorToast(`Error adding ${playerId}. ${addResult.errorReason}`);
    },
    // If the player wasn't a target when the membership was created, there is no entry to restore
    // and "Undo" does nothing.
    async removePlayerAndGetToast() {
      await list.deleteTargetById(String(playerId));
      return createRemovedToastWithUndo(
        "Removed from Zendra Kuvo targets!",
        async () => target && list.restoreTarget(target),
      );
    },
  };
}

/**
 * Works like the target membership, but "Undo" also needs the entry's position in the list.
 */
function createStakeoutMembership({ playerId, playerName }: PlayerReference): ListMembership | undefined {
  const stakeouts = find("StakeoutsController");
  if (!stakeouts) return undefined;
  const { stakeoutList } = stakeouts;
  const stakeout = stakeoutList.getPlayer(playerId);
  return {
    singularListName: "stakeout",
    isListed: stakeout !== undefined,
    async addPlayerAndGetToast() {
      const addResult = await stakeouts.addStakeout(String(playerId));
      return addResult.success
        ? {
            ...createAddedToast(
              `Added ${playerName}, remember to activate the desired options in the Stakeouts section!`,
            ),
            seconds: 4,
          }
        : createErrorToast(`Error adding ${playerName}: ${addResult.errorReason}`);
    },
    async removePlayerAndGetToast() {
      // Has to be read before the removal, because afterwards the search would give -1. A stakeout
      // that was third has index 2 and is restored with that index. The index is looked up at the
      // time of the tap, as the list may have changed since the membership was created.
      const formerIndex = stakeoutList.players.findIndex((one) => stakeoutList.getId(one) === playerId);
      await stakeoutList.removePlayer(playerId);
      return createRemovedToastWithUndo(
        "Removed from stakeouts!",
        async () => stakeout && stakeoutList.restorePlayer(stakeout, formerIndex),
      );
    },
  };
}

/**
 * Unlike the other factories, it keeps no entry, as its removal offers no "Undo".
 */
function createPanicTargetMembership({ playerId }: PlayerReference): ListMembership | undefined {
  const chain = find("ChainStatusController");
  if (!chain) return undefined;
  return {
    singularListName: "panic target",
    isListed: isPanicTarget(playerId),
    async addPlayerAndGetToast() {
      // Checked before the request, so that a full list costs no API call. Reaching the limit
      // exactly already counts as full.
      if (chain.panicTargets.length >= maxPanicTargets)
        return createErrorToast(`There are already ${maxPanicTargets} targets in the Panic Mode list, remove some!`);
      // Name, level and faction come from the game, because `PlayerReference` lacks the level and
      // the faction's name.
      const target = await ApiCallsV1.getTarget(String(playerId));
      if (target instanceof ApiError)
        return createErrorToast(`Can't locate the given target: ${target.zendraErrorDetails}`);
      const { name, level, faction } = target;
      // A player without a faction is stored with null as the faction name.
      chain.addPanicTarget({ id: playerId, name, level, factionName: faction?.factionName ?? null });
      return createAddedToast(`Added ${name} to panic!`);
    },
    async removePlayerAndGetToast() {
      chain.removePanicTargetById(playerId);
      return createOrangeToast("Removed panic target!");
    },
  };
}

/**
 * The entry is the player's faction, not the player. So `isListed` is also true if the faction was
 * added by another way, and removing it affects all its members. An id of 0, null or undefined
 * gives no membership.
 */
function createWarFactionMembership({ playerName, factionId }: PlayerReference): ListMembership | undefined {
  const war = find("WarController");
  if (!war || !factionId) return undefined;
  return {
    singularListName: "war faction",
    isListed: war.isFactionAdded(factionId),
    async addPlayerAndGetToast() {
      // The result has three cases: success, failure with an `error`, and failure without one,
      // which is reported in orange as a faction that is in the list already.
      const addResult = await war.addFaction(String(factionId));
      if (addResult.success) return createAddedToast(`Added ${HtmlParser.fix(addResult.name)} to war factions!`);
      return addResult.error
        ? createErrorToast(`There was an error adding ${playerName}'s faction to War!`)
        : createOrangeToast(`${playerName}'s faction is in War already!`);
    },
    async removePlayerAndGetToast() {
      // The removal resolves to the function that reverses it, which becomes the action of "Undo".
      const restoreFaction = await war.removeFaction(factionId);
      return createRemovedToastWithUndo(`Removed ${playerName}'s faction from War!`, restoreFaction);
    },
  };
}

/** Functions that create a player's memberships, in the order of the dialog's buttons. */
const membershipFactories = [
  createTargetMembership,
  createStakeoutMembership,
  createPanicTargetMembership,
  createWarFactionMembership,
];

/** Returns a membership for each list that this player can be in, whether or not they are in it. */
export const getMembershipAndActionsPerList = (player: PlayerReference): ListMembership[] =>
  membershipFactories.flatMap((createMembership) => createMembership(player) ?? []);
