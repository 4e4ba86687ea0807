/** What start-up finds out and the whole app reads, for this run only. */
export const runFlags = {
  /** The stored build number differs from the running one. */
  appUpdatedThisRun: false,
  firstRunThisInstall: false,
  /** 0 until known. */
  androidApiLevel: 0,
  justImportedFromLocalBackup: false,
  cloudServicesReady: false,
  exactAlarmsAllowed: false,
  /** Shows debug messages as toasts. */
  debugMessagesEnabled: false,
  /** Sent with every version 2 request, so that the game keeps an old form of some selections. */
  apiV2LegacyRequests: "",
};
