/**
 * What others call of providers and controllers whose class is still to come. When it lands, its line in the registry
 * names the class and its interface here goes.
 */
import type { JsonObject } from "../utils/exact_json.ts";

export interface ApiCallsV2Like {
  getUserOC2Crime_v2(): Promise<{ organizedCrime: JsonObject | null } | null>;
}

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
  tryGoBack(): Promise<boolean>;
}

export interface NativeProviderLike {
  loadPreferences(): Promise<void>;
}

export interface ChainStatusControllerLike {
  watcherActive: boolean;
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
