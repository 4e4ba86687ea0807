import { reaction } from "mobx";
import { the } from "../../../config/registry.ts";
import type { BarsStatusCooldownsModel } from "../../../models/chaining/bars_status_cooldowns_model.ts";
import { clock } from "../../../utils/clock.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { isAppHidden } from "../../common/use_is_page_visible.ts";
import type { PageModule, TabPage } from "./page_module.ts";

interface PageWarningOptions {
  logName: string;
  /** Whether the user's next tap on the open page may waste something. */
  isPageWithWarning(): boolean;
  /** Returns what to warn about, by names that stay the same while the text changes, and how to show the warning. */
  getWarning(status: BarsStatusCooldownsModel): { subjects: readonly string[]; show(): void };
  /** Minimum time until a warning with the same subjects is shown again when the user returns to the page. */
  minRepeatMs: number;
}

/**
 * Minimum time between requests when the page comes to the screen. It does so after each training, and the game limits
 * the requests per minute.
 */
const minRequestIntervalMs = 4000;

/**
 * Creates a module that warns on certain pages of the game before the user's next tap wastes something: when they open
 * the page or return to it, and while they see it, as soon as the app receives a status with something new to warn
 * about. Keeps the status up to date meanwhile.
 */
export function createPageWarningModule(
  page: TabPage,
  { logName, isPageWithWarning, getWarning, minRepeatMs }: PageWarningOptions,
): PageModule {
  const ownStatus = the("OwnStatusController");
  /** What the user has been warned about and still applies. */
  let knownSubjects: readonly string[] = [];
  let lastWarningTime = Number.NEGATIVE_INFINITY;
  let lastRequestTime = Number.NEGATIVE_INFINITY;
  let stopStatusUpdates: (() => void) | undefined;
  // False while another page is requested, so that a reload counts as opening the page.
  const isOnScreen = () => page.isVisible && !isAppHidden() && page.loadPhase !== "requested" && isPageWithWarning();

  const warnIfNeeded = (status: BarsStatusCooldownsModel | null) => {
    if (!status || !isOnScreen()) return;
    const { subjects, show } = getWarning(status);
    const hasNewSubject = subjects.some((subject) => !knownSubjects.includes(subject));
    knownSubjects = subjects;
    if (!hasNewSubject) return;
    lastWarningTime = clock.now();
    show();
  };
  const onScreenChange = (isNowOnScreen: boolean) => {
    stopStatusUpdates?.();
    stopStatusUpdates = isNowOnScreen ? ownStatus.keepStatusUpdated() : undefined;
    if (!isNowOnScreen) return;
    if (clock.getMsSince(lastRequestTime) < minRequestIntervalMs) {
      warnIfNeeded(ownStatus.statusModel);
      return;
    }
    lastRequestTime = clock.now();
    if (clock.getMsSince(lastWarningTime) >= minRepeatMs) knownSubjects = [];
    unawaited(ownStatus.fetchStatus(), logName);
  };

  const reactionDisposers = [reaction(isOnScreen, onScreenChange), reaction(() => ownStatus.statusModel, warnIfNeeded)];
  return {
    dispose() {
      for (const stop of reactionDisposers) stop();
      stopStatusUpdates?.();
    },
  };
}
