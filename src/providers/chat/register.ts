import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { isOn } from "../../utils/is_on.ts";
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
    if (the("UserController").playerId !== 0) await the("SendbirdController").register();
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
