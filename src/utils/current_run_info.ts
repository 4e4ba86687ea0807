/** Facts about the current run of the app, most of them determined at start-up. Kept in memory only. */
export const currentRunInfo = {
  /** Whether this is the first run after an update of the app. */
  appUpdatedThisRun: false,
  firstRunThisInstall: false,
  /** Android API level of the phone that the host simulates; 0 until known. */
  androidApiLevel: 0,
  justImportedFromLocalBackup: false,
  cloudServicesReady: false,
  exactAlarmsAllowed: false,
  /** Whether debug messages are shown as toasts. */
  debugMessagesEnabled: false,
  /**
   * The selections for which version 2 of the game's API should return the old format, separated by commas. Sent with
   * every request to version 2.
   */
  apiV2LegacyRequests: "",
};
