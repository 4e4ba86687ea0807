import { observable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import {
  callMedic,
  getNoResponseText,
  type Patient,
  type ReviveServiceId,
} from "../../services/external/revive_services.ts";
import { countryCheck } from "../../services/player_location.ts";
import { showToastAfterReloadIfInterrupted, showToastSurvivingReload } from "../../services/reload_client.ts";
import { unawaited } from "../../utils/unawaited.ts";

const createOutcomeToast = (text: string, isSuccess: boolean) => ({
  text,
  color: isSuccess ? 0xff2e7d32 : 0xffc62828,
  seconds: 5,
});
const showReviveOutcome = (text: string, isSuccess: boolean) =>
  showToastSurvivingReload(createOutcomeToast(text, isSuccess));

/**
 * Unanswered requests, each with the user's id and the service's name. A second request is blocked meanwhile, because
 * each revive may cost the user money.
 */
const pendingReviveRequestIds = observable.set<string>();
const getRequestId = (name: ReviveServiceId) => `${the("UserController").playerId} ${name}`;

export const isReviveRequestPending = (name: ReviveServiceId): boolean =>
  pendingReviveRequestIds.has(getRequestId(name));

interface ReviveRequest {
  serviceId: ReviveServiceId;
  /** Null: the user's status is loaded from the game first. */
  profile: Patient | null;
  /** The price as shown to the user. */
  price: string;
  /** Checked right before sending: if the user has cancelled by then, no request is sent. */
  isCancelled(): boolean;
}

/**
 * Requests a revive from a service. Resolves once the request has been sent or can't be sent. A toast shows the
 * service's answer when it arrives.
 */
export async function requestReviveAndShowOutcome({
  serviceId,
  profile: givenProfile,
  price,
  isCancelled,
}: ReviveRequest): Promise<void> {
  if (isReviveRequestPending(serviceId)) return;
  const requestId = getRequestId(serviceId);
  const isSamePlayer = createSamePlayerCheck();
  runInAction(() => pendingReviveRequestIds.add(requestId));
  const endRequest = () => runInAction(() => void pendingReviveRequestIds.delete(requestId));
  const profile = givenProfile ?? (await fetchUserAsPatient());
  if (isCancelled()) return endRequest();
  if (!profile) {
    showReviveOutcome(
      "There was an error contacting Zendra API to get your current status, please try again after a while!",
      false,
    );
    return endRequest();
  }
  // Checks the current status, because the user may have been released since they opened the dialog.
  const status = the("OwnStatusController").statusModel?.status ?? profile.status;
  const { color = null, state = null, description = null } = status ?? {};
  if (color !== "red" && state !== "Hospital") {
    showReviveOutcome(
      "According to Zendra you are not currently hospitalized, please wait a few seconds and try again!",
      false,
    );
    return endRequest();
  }
  const request = { profile, price, hospitalCountry: countryCheck(description, state) };
  unawaited(async () => {
    const { text, isAccepted: isSuccess } = await showToastAfterReloadIfInterrupted(
      callMedic(serviceId, request),
      createOutcomeToast(getNoResponseText(serviceId), false),
    );
    endRequest();
    // Shows the answer only to the user who sent the request. Another user would take the message for an answer to a
    // request of their own, and wait for a reviver in vain.
    if (isSamePlayer()) showReviveOutcome(text, isSuccess);
  }, "revive");
}

async function fetchUserAsPatient(): Promise<Patient | null> {
  const state = await the("OwnStatusController").fetchStatus();
  const { playerId, playerName: name } = the("UserController");
  return state && { playerId, name, faction: state.faction, travel: state.travel, status: state.status };
}

const priceSettingByReviveService = {
  nuke: "reviveNukePrice",
  uhc: "reviveUhcPrice",
  wtf: "reviveWtfPrice",
  midnight: "reviveMidnightPrice",
  wolverines: "reviveWolverinesPrice",
  combat_ready: "reviveCombatReadyPrice",
} as const;

export const getRevivePrice = (name: ReviveServiceId): string =>
  the("SettingsProvider")[priceSettingByReviveService[name]];
