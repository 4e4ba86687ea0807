import type { Feature } from "../../config/features.ts";
import { find, the } from "../../config/registry.ts";
import { isOn } from "../../utils/is_on.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SendbirdController } from "./sendbird_controller.ts";

declare module "../../config/registry.ts" {
  interface Known {
    SendbirdController: SendbirdController;
  }
}

/** The game's chat, as far as the app takes part in it. */
export const chat: Feature = {
  controllers: { SendbirdController: () => new SendbirdController() },
  async started() {
    const controller = the("SendbirdController");
    if (the("UserController").playerId !== 0) await controller.register();
    // A browser may get its address only once it may show notifications.
    find("DeviceNotices")?.state.listen(() => unawaited(controller.resumed, "chat"));
  },
  resumed: () => the("SendbirdController").resumed(),
  configured(values) {
    const canPush = isOn(values.sendbird_android_notifications_enabled, true);
    the("SendbirdController").sendBirdPushAndroidRemoteConfigEnabled = canPush;
  },
  playerChanged: (id) => the("SendbirdController").playerChanged(id),
  keyRemoved: () => the("SendbirdController").keyRemoved(),
  anotherPlayer: () => the("SendbirdController").anotherPlayer(),
  anotherFaction: () => the("SendbirdController").updatePushPreferencesAfterFactionChange(),
  anotherCompany: () => the("SendbirdController").updatePushPreferencesAfterCompanyChange(),
};
