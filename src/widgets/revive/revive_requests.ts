import { observable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import {
  callMedic,
  getNoResponseText,
  type Patient,
  type ReviveServiceName,
} from "../../services/external/revive_services.ts";
import { countryCheck } from "../../services/player_location.ts";
import { showToastIfInterrupted } from "../../services/reload_client.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

const createOutcomeToast = (text: string, done: boolean) => ({
  text,
  color: done ? 0xff2e7d32 : 0xffc62828,
  seconds: 5,
});
const showOutcome = (text: string, done: boolean) => showToast(createOutcomeToast(text, done));

/**
 * Unanswered requests, each with the user's id and the service's name. A second request is blocked meanwhile, because
 * each revive may cost the user money.
 */
const unansweredRequests = observable.set<string>();
const getRequestId = (name: ReviveServiceName) => `${the("UserController").playerId} ${name}`;

export const isAwaitingAnswer = (name: ReviveServiceName): boolean => unansweredRequests.has(getRequestId(name));

interface ReviveRequest {
  name: ReviveServiceName;
  /** Null: the user's status is loaded from the game first. */
  profile: Patient | null;
  /** The price as shown to the user. */
  price: string;
  /** Called right before the request is sent. Returns false if the user has closed the dialog. */
  isWanted(): boolean;
}

/**
 * Requests a revive from a service. Resolves once the request has been sent or can't be sent. A toast shows the
 * service's answer when it arrives.
 */
export async function requestRevive({ name, profile: givenProfile, price, isWanted }: ReviveRequest): Promise<void> {
  if (isAwaitingAnswer(name)) return;
  const requestId = getRequestId(name);
  const isSamePlayer = createSamePlayerCheck();
  runInAction(() => unansweredRequests.add(requestId));
  const end = () => runInAction(() => void unansweredRequests.delete(requestId));
  const profile = givenProfile ?? (await fetchPatient());
  if (!isWanted()) return end();
  if (!profile) {
    showOutcome(
      "There was an error contacting Zendra API to get your current status, please try again after a while!",
      false,
    );
    return end();
  }
  // The user may have been released since they opened the dialog.
  const status = the("OwnStatusController").statusModel?.status ?? profile.status;
  const { color = null, state = null, description = null } = status ?? {};
  if (color !== "red" && state !== "Hospital") {
    showOutcome(
      "According to Zendra you are not currently hospitalized, please wait a few seconds and try again!",
      false,
    );
    return end();
  }
  const request = { profile, price, place: countryCheck(description, state) };
  unawaited(async () => {
    const { text, isDone: done } = await showToastIfInterrupted(
      callMedic(name, request),
      createOutcomeToast(getNoResponseText(name), false),
    );
    end();
    // If another user has signed in meanwhile, they would take the message for an answer to a request of their own, and
    // wait for a reviver in vain.
    if (isSamePlayer()) showOutcome(text, done);
  }, "revive");
}

async function fetchPatient(): Promise<Patient | null> {
  const state = await the("OwnStatusController").fetchStatus();
  const { playerId, playerName: name } = the("UserController");
  return state && { playerId, name, faction: state.faction, travel: state.travel, status: state.status };
}

const priceSettings = {
  nuke: "reviveNukePrice",
  uhc: "reviveUhcPrice",
  wtf: "reviveWtfPrice",
  midnight: "reviveMidnightPrice",
  wolverines: "reviveWolverinesPrice",
  combat_ready: "reviveCombatReadyPrice",
} as const;

export const getRevivePrice = (name: ReviveServiceName): string => the("SettingsProvider")[priceSettings[name]];
