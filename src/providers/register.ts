import type { Feature } from "../config/features.ts";
import { findCreatedInstance, the } from "../config/registry.ts";
import type { HostConnection } from "../platform/host_connection.ts";
import { forgetTextsToCopy } from "../services/texts_to_copy.ts";
import { taskTicker } from "../utils/clock.ts";
import { unawaited } from "../utils/unawaited.ts";
import { ApiCallerController } from "./api/api_caller_controller.ts";
import { ApiCallsV2 } from "./api/api_calls_v2.ts";
import { AudioController } from "./audio_controller.ts";
import { type AuthService, firebaseAuth } from "./cloud/auth_service.ts";
import { deleteCloudDataAndSignOut } from "./cloud/delete_cloud_data.ts";
import { FirestoreHelper } from "./cloud/firestore_helper.ts";
import { ProfileUpload } from "./cloud/profile_upload.ts";
import { AuthRecoveryWidgetState } from "./cloud/recovery/auth_recovery_widget_state.ts";
import { GameCalendar } from "./game_calendar.ts";
import { ItemCatalogue } from "./items/item_catalogue.ts";
import { deleteCachedNerveReplies } from "./natural_nerve/nerve_reply_cache.ts";
import { Navigation } from "./navigation.ts";
import { PeriodicExecutionController } from "./periodic_execution_controller.ts";
import { SettingsProvider } from "./settings_provider.ts";
import { ThemeProvider } from "./theme_provider.ts";
import { UserController } from "./user_controller.ts";

declare module "../config/registry.ts" {
  interface SharedInstances {
    ApiCallerController: ApiCallerController;
    ApiCallsV2: typeof ApiCallsV2;
    AudioController: AudioController;
    AuthRecovery: AuthRecoveryWidgetState;
    AuthService: AuthService;
    FirestoreHelper: FirestoreHelper;
    GameCalendar: GameCalendar;
    HostConnection: HostConnection;
    ItemCatalogue: ItemCatalogue;
    Navigation: Navigation;
    PeriodicExecutionController: PeriodicExecutionController;
    ProfileUpload: ProfileUpload;
    SettingsProvider: SettingsProvider;
    ThemeProvider: ThemeProvider;
    UserController: UserController;
  }
}

/** The providers and controllers that all other features depend on. */
export const coreFeature = {
  lazyProviderFactories: {
    ApiCallsV2: () => ApiCallsV2,
    AuthRecovery: () => new AuthRecoveryWidgetState(),
    AuthService: () => firebaseAuth,
    FirestoreHelper: () => new FirestoreHelper(),
    GameCalendar: () => new GameCalendar(),
    ItemCatalogue: () => new ItemCatalogue(),
    Navigation: () => new Navigation(),
    ProfileUpload: () => new ProfileUpload(),
    SettingsProvider: () => new SettingsProvider(),
    ThemeProvider: () => new ThemeProvider(),
  },
  controllerFactories: {
    ApiCallerController: () => new ApiCallerController(),
    AudioController: () => new AudioController(),
    PeriodicExecutionController: () => new PeriodicExecutionController(),
    UserController: () => new UserController(),
  },
  onAppStarted() {
    unawaited(() => the("FirestoreHelper").repeatUnsentChanges(), "alerts");
    const { loadThenUpdateOutdatedCalendar } = the("GameCalendar");
    // Repeats this regularly, as the app may stay visible on a desktop for weeks.
    taskTicker.runEverySeconds(3600, loadThenUpdateOutdatedCalendar);
    return loadThenUpdateOutdatedCalendar();
  },
  onAppResumed() {
    // Doesn't wait for the calendar: without an API key, its load waits until the user enters one, and would block
    // the other features.
    unawaited(the("GameCalendar").loadThenUpdateOutdatedCalendar(), "calendar");
  },
  onSignInOrOut: () => findCreatedInstance("FirestoreHelper")?.forgetDocumentAndChanges(),
  onPreviousPlayerSignedOut: deleteCloudDataAndSignOut,
  onDifferentPlayerSignedIn() {
    the("SettingsProvider").resetPlayerSettingsInMemory();
    // The texts may be the previous player's chat replies.
    forgetTextsToCopy();
    // Doesn't wait for the calendar: the new player's sign-in waits for this function, and the game may respond slowly.
    unawaited(the("GameCalendar").reloadForNewPlayer(), "calendar");
  },
  onFactionChanged: deleteCachedNerveReplies,
} satisfies Feature;
