import type { Feature } from "../../config/features.ts";
import { find, the } from "../../config/registry.ts";
import { parseBoolean } from "../../utils/parse_boolean.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ChatReplies } from "./chat_replies.ts";
import { SendbirdController } from "./sendbird_controller.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    SendbirdController: SendbirdController;
    ChatReplies: ChatReplies;
  }
}

/** The game's chat in the app: notifications for messages, and the sign-in to the chat service. */
export const chatFeature = {
  controllerFactories: { SendbirdController: () => new SendbirdController() },
  lazyProviderFactories: { ChatReplies: () => new ChatReplies() },
  async onAppStarted() {
    unawaited(the("ChatReplies").showInterruptedReplies(), "replies");
    const controller = the("SendbirdController");
    if (the("UserController").playerId !== 0) await controller.register();
    // Registers this device after the user has allowed notifications, as some browsers provide a push token only
    // then.
    find("DeviceNotifications")?.availabilityStream.listenWithCurrentValue(() =>
      unawaited(controller.registerAgainIfNeeded, "chat"),
    );
  },
  onAppResumed: () => the("SendbirdController").registerAgainIfNeeded(),
  onRemoteConfigLoaded(values) {
    const canPush = parseBoolean(values.sendbird_android_notifications_enabled, true);
    the("SendbirdController").sendBirdPushAndroidRemoteConfigEnabled = canPush;
  },
  onSignInOrOut(id) {
    unawaited(the("ChatReplies").showInterruptedReplies(), "replies");
    the("SendbirdController").onSignInOrOut(id);
  },
  onPreviousPlayerSignedOut: () => the("SendbirdController").clearNotificationsAndDisconnect(),
  onDifferentPlayerSignedIn() {
    the("ChatReplies").forgetAll();
    return the("SendbirdController").resetExclusionsForNewPlayer();
  },
  onFactionChanged: () => the("SendbirdController").updatePushPreferencesAfterFactionChange(),
  onCompanyChanged: () => the("SendbirdController").updatePushPreferencesAfterCompanyChange(),
} satisfies Feature;
