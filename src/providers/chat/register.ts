import type { Feature } from "../../config/features.ts";
import { find, the } from "../../config/registry.ts";
import { parseBoolean } from "../../utils/parse_boolean.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SendbirdController } from "./sendbird_controller.ts";

declare module "../../config/registry.ts" {
  interface Known {
    SendbirdController: SendbirdController;
  }
}

/** The game's chat in the app: notifications for messages, and the sign-in to the chat service. */
export const chat: Feature = {
  controllers: { SendbirdController: () => new SendbirdController() },
  async onStarted() {
    const controller = the("SendbirdController");
    if (the("UserController").playerId !== 0) await controller.register();
    // Some browsers provide a push token only after the player has allowed notifications.
    find("DeviceNotifications")?.state.listen(() => unawaited(controller.resumed, "chat"));
  },
  onResumed: () => the("SendbirdController").resumed(),
  onConfigured(values) {
    const canPush = parseBoolean(values.sendbird_android_notifications_enabled, true);
    the("SendbirdController").sendBirdPushAndroidRemoteConfigEnabled = canPush;
  },
  onPlayerChanged: (id) => the("SendbirdController").playerChanged(id),
  onKeyRemoved: () => the("SendbirdController").keyRemoved(),
  onAnotherPlayer: () => the("SendbirdController").anotherPlayer(),
  onAnotherFaction: () => the("SendbirdController").updatePushPreferencesAfterFactionChange(),
  onAnotherCompany: () => the("SendbirdController").updatePushPreferencesAfterCompanyChange(),
};
