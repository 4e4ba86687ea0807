/**
 * What others call of providers and controllers whose class is still to come. When it lands, its line in the registry
 * names the class and its interface here goes.
 */
import type { BrowserTapType } from "../models/browser/browser_tap_type.ts";
import type { OwnProfileBasic } from "../models/profile/own_profile_basic.ts";
import type { RecordKind } from "../models/record.ts";

export interface WebViewProviderLike {
  browserShowInForeground: boolean;
  webViewSplitActive: boolean;
  splitScreenPosition: "off" | "left" | "right";
  splitScreenRevertsToApp: boolean;
  /** What the browser's screen was made with; null until it is first brought forward. */
  stackView: object | null;
  restorePreferences(): Promise<void>;
  browserForegroundWithSplitTransition(): void;
  kuvoIconActivation(tryAutomaticLogins: boolean, shortTap: boolean): void;
  openBrowserPreference(
    tap: BrowserTapType,
    url: string,
    options?: { isChainingBrowser?: boolean; chainingPayload?: object; recallLastSession?: boolean },
  ): Promise<void>;
  setCurrentUiMode(mode: "window" | "fullScreen"): void;
  resumeAllWebviews(): void;
  tryGoBack(): Promise<boolean>;
}

export interface NativeProviderLike {
  loadPreferences(): Promise<void>;
}

export interface ChainStatusControllerLike {
  watcherActive: boolean;
  statusColorWidgetEnabled: boolean;
  /** A CSS colour. */
  borderColor: string;
}

export interface SendbirdControllerLike {
  /** While the browser is in front, chat messages raise no notification. */
  browserInFront: boolean;
  sendBirdPushAndroidRemoteConfigEnabled: boolean;
  init(): Promise<void>;
  register(): Promise<void>;
  sendMessage(channelUrl: string, text: string): Promise<void>;
  updatePushPreferencesAfterFactionChange(): Promise<void>;
  updatePushPreferencesAfterCompanyChange(): Promise<void>;
}

/** The war roster's settings record. */
export type WarSettingsLike = Pick<RecordKind<object>, "empty" | "fromJson" | "toJson">;

export interface UserScriptsProviderLike {
  loadPreferencesAndScripts(): Promise<void>;
  checkForUpdates(): Promise<unknown>;
}

export interface StakeoutsControllerLike {
  startTimer(): void;
  stopTimer(): void;
}

/** The player's document in the cloud: alerts, profile fields, push token. */
export interface FirestoreHelperLike {
  setUID(uid: string): Promise<unknown>;
  uploadUsersProfileDetail(profile: OwnProfileBasic): Promise<unknown>;
  uploadLastActiveTimeAndTokensToFirebase(ms: number): Promise<unknown>;
  setVibrationPattern(name: string): Promise<unknown>;
  deleteUserProfile(): Promise<unknown>;
}
