/** Values that are found out at start-up and apply until the app is closed. */
export const runFlags = {
  /** Whether the app was updated since the last run. */
  appUpdatedThisRun: false,
  firstRunThisInstall: false,
  /** The Android version's API level; 0 until known. */
  androidApiLevel: 0,
  justImportedFromLocalBackup: false,
  cloudServicesReady: false,
  exactAlarmsAllowed: false,
  /** Whether debug messages are shown as toasts. */
  debugMessagesEnabled: false,
  /**
   * The selections for which the game's API version 2 should return the old format. Sent with every request to that
   * version.
   */
  apiV2LegacyRequests: "",
};
