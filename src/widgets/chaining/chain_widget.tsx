/*
 * Draws the chain bar with its timer, hits and energy, and switches the watcher and panic mode.
 * The components keep no chain state of their own: they read the shared controllers and, as
 * observers, render again when these change. The chain is kept updated only while the app is in
 * front, the tab is selected and the bar is in sight. Taps go to the functions at the end, which
 * change `ChainStatusController` and then confirm with a toast.
 */
import { showDialog } from "../../providers/navigation.ts";
import "./chaining.css";
import { mdiAlphaPCircle, mdiCogOutline, mdiEye } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type CSSProperties, useContext, useEffect, useRef } from "react";
import { the } from "../../config/registry.ts";
import { panicArmedColor } from "../../providers/chain/alert_level_signals.ts";
import { watcherToastSubject } from "../../providers/chain/follow_watcher_state.ts";
import { requestNotificationPermissionOnce } from "../../providers/notifications/alert_toasts.ts";
import { isHostConnected } from "../../services/is_host_connected.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FillBar } from "../common/fill_bar.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { useClockValue } from "../common/use_clock_value.ts";
import { useIsAppHidden } from "../common/use_is_page_visible.ts";
import { IsSelectedTabContext } from "./chaining_tab.ts";

/** Shows the chain's timer and hits and the user's energy, with the buttons for the chain watcher and panic mode. */
export const ChainWidget = observer(() => {
  const chainStatus = the("ChainStatusController");
  const widgetRef = useRef<HTMLElement>(null);
  // Whether the user has selected this tab. The `IntersectionObserver` alone would also report hidden tabs as visible,
  // because all tabs lie in the same place.
  const isSelectedTab = useContext(IsSelectedTabContext);
  // The hook has to stand before `&&`. The other way round it would be skipped on unselected tabs,
  // and React needs the same hooks in every render.
  const canBeVisible = !useIsAppHidden() && isSelectedTab;
  // When `canBeVisible` turns false, the cleanup ends the updates. When it turns true, a new
  // observer reports the current state and so starts them again. `keepChainUpdated` is handed over
  // without its object, so it must not rely on being called as a method.
  useEffect(
    () => (canBeVisible ? startAndStopWithVisibility(widgetRef.current!, chainStatus.keepChainUpdated) : undefined),
    [chainStatus, canBeVisible],
  );
  // After an API failure, the watcher button stays as long as the watcher is active, so that it
  // can still be switched off. The panic button goes away.
  const { apiFailed, watcherActive, panicModeActive, watchDefcon, pulseColor } = chainStatus;
  // Falls back to black if the pulse already has the armed colour, since the two colours would
  // otherwise be the same.
  const secondPulseColor = pulseColor === panicArmedColor ? "#000" : panicArmedColor;
  return (
    <section
      ref={widgetRef}
      className={`c-bar ${watchDefcon === "panic" ? "c-panic" : ""}`}
      aria-label="Chain"
      style={{ "--pulse": pulseColor, "--other": secondPulseColor } as CSSProperties}
    >
      <span>
        {(!apiFailed || watcherActive) && (
          <IconButton
            icon={mdiEye}
            label="Chain watcher"
            isPressed={watcherActive}
            className={watcherActive ? "k-orange" : ""}
            onTap={() => (watcherActive ? stopWatcher() : unawaited(startWatcher, "chain watcher"))}
          />
        )}
        {chainStatus.watcherSettings.panicModeEnabled && !apiFailed && (
          <IconButton
            icon={mdiAlphaPCircle}
            label="Panic mode"
            isPressed={panicModeActive}
            className={panicModeActive ? "k-orange" : ""}
            onTap={() => (panicModeActive ? stopPanicMode() : unawaited(startPanicModeAndWatcher, "panic mode"))}
          />
        )}
      </span>
      <div>
        <ChainTimerAndHits />
        <EnergyAndRegenerationBars />
      </div>
      <IconButton
        icon={mdiCogOutline}
        label="Chain watcher options"
        onTap={() => showDialog("ChainWidgetOptions", {})}
      />
    </section>
  );
});

/**
 * Calls `onVisible` when the element becomes visible, and the function that it returns when the element is hidden
 * again. Hidden sections and pages stay mounted, but must not send requests to the game.
 */
function startAndStopWithVisibility(element: HTMLElement, onVisible: () => () => void): () => void {
  // Set only while a run of `onVisible` is going on. Calling it ends that run.
  let onHidden: (() => void) | undefined;
  const visibilityObserver = new IntersectionObserver((entries) => {
    // Ends the run before a new one may begin, because the observer can report a visible element
    // twice in a row. Otherwise the first run could no longer be stopped.
    onHidden?.();
    // One call can bring several changes, oldest first, and only the last one still holds. If the
    // element came into sight and left again, nothing starts.
    onHidden = entries.at(-1)?.isIntersecting ? onVisible() : undefined;
  });
  visibilityObserver.observe(element);
  return () => {
    // Disconnecting reports no change, so a run that is still going has to be ended by hand
    // afterwards.
    visibilityObserver.disconnect();
    onHidden?.();
  };
}

const ChainTimerAndHits = observer(() => {
  const {
    apiFailed,
    isChainLoading: isLoading,
    chainModel,
    clockText,
    secondsLeft,
    watchDefcon,
  } = the("ChainStatusController");
  // Comes before the other checks, so that a failure under watch is shown as an alert and not as
  // one of the quiet messages below.
  if (watchDefcon === "apiFail") {
    return (
      <p className="c-failed k-purple" role="alert">
        <b>
          API FAILED UNDER WATCH!
          <br />
          {clockText ? `Last check @ ${clockText}` : "Time left unknown"}
        </b>
      </p>
    );
  }
  // Only 0 means no faction. A value that isn't known yet goes on to the checks below.
  if (the("UserController").factionId === 0) return <p className="c-failed k-quiet">You are in no faction</p>;
  if (isLoading) return <p className="c-failed k-quiet">Loading the chain...</p>;
  if (apiFailed || !chainModel) return <p className="c-failed k-orange">Cannot retrieve chain details!</p>;
  const { current, max, cooldown } = chainModel.chain;
  const hits = current ?? 0;
  // Red applies above 0 and below 60 seconds: 59 is red, 60 and 0 aren't. During a cooldown the
  // clock never turns red.
  const isChainEndingSoon = !cooldown && secondsLeft > 0 && secondsLeft < 60;
  return (
    <>
      <p className="c-clock">
        {cooldown ? "Cooldown" : "Chain"} <b className={isChainEndingSoon ? "k-red" : ""}>{clockText || "--:--"}</b>
      </p>
      {cooldown ? (
        <FillBar fraction={1} color="#a5d6a7">
          {hits.toLocaleString("en")} hits
        </FillBar>
      ) : (
        <FillBar fraction={max ? hits / max : 0} color="#90caf9" accessibleName="Hits">
          {hits}/{max}
        </FillBar>
      )}
    </>
  );
});

/** Maximum age of the energy data. Older data is shown as unknown. */
const maxEnergyAgeSeconds = 90;

/** Shows the user's energy, and a thin bar that fills until they get more energy. */
const EnergyAndRegenerationBars = observer(() => {
  const { statusModel } = the("OwnStatusController");
  // `now` is in milliseconds and `serverTime` in seconds. With a `serverTime` of 1000, the data
  // still count at 1090 seconds and are outdated at 1091. The hook stands before the early return,
  // so that it runs in every render.
  const isEnergyOutdated = useClockValue((now) => now / 1000 - (statusModel?.serverTime ?? 0) > maxEnergyAgeSeconds);
  if (!statusModel) return null;
  // The empty object leaves all four values undefined, so outdated or missing energy empties both
  // bars.
  const { current, maximum, ticktime, interval } = (!isEnergyOutdated && statusModel.energy) || {};
  // Compares with null because 0 energy is a known value and must show as "E: 0/100", for example.
  const isEnergyKnown = current != null && maximum != null;
  // `ticktime` is what is left of `interval`: with 150 of 600 left, the thin bar stands at 1 -
  // 0.25 = 0.75. A maximum or interval of 0 gives an empty bar instead of a division by zero.
  return (
    <>
      <FillBar
        fraction={isEnergyKnown && maximum ? current / maximum : 0}
        color="#4caf50"
        accessibleName="Energy"
        className="c-energy"
      >
        {isEnergyKnown ? `E: ${current}/${maximum}` : "E: unknown"}
      </FillBar>
      <FillBar
        fraction={interval && ticktime != null ? 1 - ticktime / interval : 0}
        color="#81c784"
        accessibleName="Until more energy"
        className="c-tick"
      />
    </>
  );
});

const showSwitchedOnToast = (text: string) => showWatcherToast(text, toastPalette.green, 7);
const showSwitchedOffToast = (text: string) => showWatcherToast(text, toastPalette.orange, 5);

function showWatcherToast(text: string, color: number, seconds: number) {
  // Added to toasts for switching on and off alike, whenever the host isn't connected at that
  // moment.
  const offlineHint =
    "\n\nWithout a connection, this counts only on this device. Keep the app open until the connection is back.";
  showToast({ text: isHostConnected() ? text : text + offlineHint, color, seconds, subject: watcherToastSubject });
}

const getKeepAppOpenHint = (keepsScreenOn: boolean) =>
  keepsScreenOn
    ? "It warns you only while the app is open. Your phone screen will remain on, consider plugging it in."
    : "It warns you only while this page is open and in sight.";

async function startWatcher() {
  // Asked before the first `await`, while the tap is still being handled, because browsers may
  // ignore a permission request without a user gesture.
  requestNotificationPermissionOnce();
  const chainStatus = the("ChainStatusController");
  const keepsScreenOn = await chainStatus.activateWatcher();
  // The watcher may have been switched off during the wait, so the state is read again. Otherwise
  // this toast could follow the one that says it was deactivated.
  if (chainStatus.watcherActive)
    showSwitchedOnToast(`Chain watcher activated!\n\n${getKeepAppOpenHint(keepsScreenOn)}`);
}

function stopWatcher() {
  the("ChainStatusController").deactivateWatcher();
  showSwitchedOffToast("Chain watcher deactivated!");
}

/** Starts the panic mode, and the chain watcher if it isn't active yet. */
async function startPanicModeAndWatcher() {
  const chainStatus = the("ChainStatusController");
  chainStatus.activatePanicMode();
  // With the watcher already running, neither the permission nor the hint about keeping the app
  // open is needed again.
  if (chainStatus.watcherActive) {
    showSwitchedOnToast("Panic mode activated!");
    return;
  }
  requestNotificationPermissionOnce();
  const keepsScreenOn = await chainStatus.activateWatcher();
  // Panic mode was set before the wait and may have ended since. In that case no toast appears,
  // not even for the watcher.
  if (chainStatus.panicModeActive)
    showSwitchedOnToast(`Chain watcher and panic mode have been activated!\n\n${getKeepAppOpenHint(keepsScreenOn)}`);
}

function stopPanicMode() {
  the("ChainStatusController").deactivatePanicMode();
  showSwitchedOffToast("Panic mode deactivated!");
}
