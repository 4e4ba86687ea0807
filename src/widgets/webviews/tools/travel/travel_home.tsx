/*
 * Puts a home icon in the bar while the user is abroad, and flies home after two taps. The first
 * tap arms the button, colours it and shows a hint; the second disarms it and runs `flyHome` in
 * the web page, which clicks the game's own button and its confirmation. `setArmed` is the one
 * place that changes the armed state, so the timer and the hint end together with it.
 */
import { mdiHome } from "@mdi/js";
import { observable, runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import type { MouseEvent } from "react";
import { the } from "../../../../config/registry.ts";
import { createPageScript } from "../../../../utils/page_script.ts";
import { isLateEnoughToAnswer } from "../../../../utils/pause.ts";
import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import { IconButton } from "../../../common/icon_button.tsx";
import type { PageModule, TabPage } from "../../page/page_module.ts";
import { runScriptUnlessConnectionSlow } from "../../page/run_without_queueing.ts";
import { readTravelPageType } from "./travel_page_type.ts";

const maxSecondTapDelayMs = 3000;

/**
 * Runs in the game's pages abroad. Clicks the game's button for travelling home, then confirms its question. Returns
 * false if the page has no such button.
 */
export function flyHome(): boolean {
  const findElement = (selector: string) => document.querySelector<HTMLElement>(selector);
  // Prefers the button in the header and falls back to the link if the page has none.
  const travelHomeButton = findElement(".travel-home-header-button") ?? findElement("a.travel-home");
  if (!travelHomeButton) return false;
  travelHomeButton.click();
  // Confirms only the visible question, as the page may contain two such links, each with its own question.
  const confirmButtonSelector = "#travel-home-panel button.zendra-btn, .travel-back-link button.zendra-btn";
  let attempts = 0;
  // Checks every 100 ms, as the question may appear some time after the click. It stops at the
  // first visible button, or at the 31st check without one, after about three seconds. `flyHome`
  // has returned true by then, so its result doesn't tell whether the flight was confirmed.
  const confirmationTimer = setInterval(() => {
    const confirmButton = [...document.querySelectorAll<HTMLElement>(confirmButtonSelector)].find((button) =>
      button.checkVisibility(),
    );
    if (confirmButton || ++attempts > 30) clearInterval(confirmationTimer);
    confirmButton?.click();
  }, 100);
  return true;
}

/** Adds an icon for travelling home to the game's pages abroad. It needs a second tap within three seconds. */
export function flyHomeButtonModule(page: TabPage): PageModule {
  const isQuickReturnEnabled = () => !the("SettingsProvider").removeTravelQuickReturnButton;
  const pageTypeQuery = page.watchPageValueAsObservable({
    gamePages: ["travel"],
    readValue: readTravelPageType,
    isEnabled: isQuickReturnEnabled,
  });
  const confirmationState = observable({ isArmed: false });
  let confirmationTimer: ReturnType<typeof setTimeout> | undefined;
  let armedAt = 0;
  let closeHint = () => {};
  // Clears the previous timer and hint before each change, so an old timer can't disarm a newly
  // armed button. Only arming starts a timer, which calls back with false.
  const setArmed = (isArmed: boolean) => {
    clearTimeout(confirmationTimer);
    closeHint();
    runInAction(() => Object.assign(confirmationState, { isArmed }));
    if (isArmed) confirmationTimer = setTimeout(() => setArmed(false), maxSecondTapDelayMs);
  };
  const onIconTap = ({ timeStamp }: MouseEvent) => {
    const isSecondTap = confirmationState.isArmed;
    // A tap that comes too early is ignored and leaves the button armed, with its timer still
    // running from the first tap.
    if (isSecondTap && !isLateEnoughToAnswer(armedAt, timeStamp)) return;
    // `performance.now` counts from the same origin as an event's `timeStamp`, so the two can be
    // compared.
    armedAt = performance.now();
    // Must run before the hint is shown, because it calls `closeHint` and would otherwise close
    // the new hint at once.
    setArmed(!isSecondTap);
    if (isSecondTap) unawaited(runScriptUnlessConnectionSlow(page, createPageScript(flyHome)), "flight home");
    else closeHint = showBrowserToast({ text: "Tap again to travel back!", color: toastPalette.orange, seconds: null });
  };
  const BarButton = observer(
    () =>
      (pageTypeQuery.value === "abroad" || page.foreignContent !== null) &&
      isQuickReturnEnabled() && (
        <IconButton
          icon={mdiHome}
          label={confirmationState.isArmed ? "Tap again to travel home" : "Travel home"}
          color={confirmationState.isArmed ? "#ffa726" : undefined}
          onTap={onIconTap}
        />
      ),
  );
  // Disarming on disposal also cancels the timer and removes a hint that is still shown.
  return { BarButton, dispose: () => setArmed(false) };
}
