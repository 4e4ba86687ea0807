/**
 * Every provider and controller of the app, by name. Modules find each other here instead of importing each other, so
 * that imports run one way. Until a class exists, its line says what others call; such calls do nothing until then.
 */

import type { WebViewPages } from "../models/browser/web_view_page.ts";
import type { DeviceNotices } from "../platform/device_notices.ts";
import type { ApiCallerController } from "../providers/api/api_caller_controller.ts";
import type { ApiCallsV2 } from "../providers/api/api_calls_v2.ts";
import type { AudioController } from "../providers/audio_controller.ts";
import type { AuthService } from "../providers/cloud/auth_service.ts";
import type { DrawerPageState } from "../providers/drawer_page_state.ts";
import type { GameCalendar } from "../providers/game_calendar.ts";
import type { Navigation } from "../providers/navigation.ts";
import type { NotificationTray } from "../providers/notifications/notification_tray.ts";
import type { RingingAlarms } from "../providers/notifications/ringing_alarms.ts";
import type { PeriodicExecutionController } from "../providers/periodic_execution_controller.ts";
import type { SettingsProvider } from "../providers/settings_provider.ts";
import type { ShortcutsProvider } from "../providers/shortcuts_provider.ts";
import type { ThemeProvider } from "../providers/theme_provider.ts";
import type { UserController } from "../providers/user_controller.ts";
import type { UserScriptsProvider } from "../providers/userscripts/user_scripts_provider.ts";
import type { WebViewProvider } from "../providers/web_view/web_view_provider.ts";
import type { StatsController } from "../zendra-kuvo-native/stats/stats_controller.ts";
import type {
  ChainStatusControllerLike,
  FirestoreHelperLike,
  NativeAuthProviderLike,
  NativeUserProviderLike,
  SendbirdControllerLike,
  StakeoutsControllerLike,
  WarSettingsLike,
} from "./still_to_come.ts";

export interface Known {
  ApiCallerController: ApiCallerController;
  ApiCallsV2: typeof ApiCallsV2;
  AudioController: AudioController;
  AuthService: AuthService;
  ChainStatusController: ChainStatusControllerLike;
  DeviceNotices: DeviceNotices;
  DrawerPageState: DrawerPageState;
  FirestoreHelper: FirestoreHelperLike;
  GameCalendar: GameCalendar;
  NativeAuthProvider: NativeAuthProviderLike;
  NativeUserProvider: NativeUserProviderLike;
  Navigation: Navigation;
  NotificationTray: NotificationTray;
  PeriodicExecutionController: PeriodicExecutionController;
  RingingAlarms: RingingAlarms;
  SendbirdController: SendbirdControllerLike;
  SettingsProvider: SettingsProvider;
  ShortcutsProvider: ShortcutsProvider;
  StakeoutsController: StakeoutsControllerLike;
  StatsController: StatsController;
  ThemeProvider: ThemeProvider;
  UserController: UserController;
  UserScriptsProvider: UserScriptsProvider;
  WarSettings: WarSettingsLike;
  WebViewPages: WebViewPages;
  WebViewProvider: WebViewProvider;
}

type Name = keyof Known;

const made = new Map<string, unknown>();
const makers = new Map<string, () => unknown>();

/** Announces a provider; it is created at its first lookup. */
export function provide<N extends Name>(name: N, make: () => Known[N]) {
  makers.set(name, make);
}

/** Registers a controller, then starts it: its `onInit` runs at once and nobody waits for it. */
export function register<N extends Name>(name: N, controller: Known[N]): Known[N] {
  made.set(name, controller);
  (controller as { onInit?: () => void }).onInit?.();
  return controller;
}

/** The provider or controller, or nothing when this build or this start has none: `find("X")?.call()`. */
export function find<N extends Name>(name: N): Known[N] | undefined {
  const there = made.get(name);
  if (there !== undefined) return there as Known[N];
  const make = makers.get(name);
  if (!make) return undefined;
  makers.delete(name);
  const fresh = make();
  made.set(name, fresh);
  return fresh as Known[N];
}

/** The same for what every start has. */
export function the<N extends Name>(name: N): Known[N] {
  const there = find(name);
  if (there === undefined) throw new Error(`${name} is not registered`);
  return there;
}

/** Tests: forgets all, so that each test starts anew. */
export function clearRegistry() {
  made.clear();
  makers.clear();
}
