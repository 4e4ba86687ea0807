/*
 * Renders the chat section of the alerts page straight from the chat controller, without local
 * state. If the chat is configured and push is enabled, the section offers a working switch, and
 * the further rows appear once notifications are on. Otherwise it shows a disabled row that gives
 * the reason. Changes go back to the controller, and the observer renders the section again from
 * there.
 */
import { mdiChatOutline, mdiClockOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { switchAlertWithActivationToast } from "../../providers/notifications/alert_switch.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormSection, NavigationRow, SwitchRow } from "../../widgets/common/form.tsx";
import { AlertRow } from "./alert_row.tsx";

const chatAlertTitle = "Zendra chat messages";
const chatAlertHelp = "Enable notifications for ZENDRA chat messages";
// Replaces `chatAlertHelp` while the app retries to connect to the chat. Equally short, so that the rows below stay
// put.
const helpWhileRetryingConnection = <span className="k-orange">Can't receive messages yet. Retrying…</span>;

/**
 * Each entry holds the controller's property, the label and the help text. `as const` keeps the
 * property names as literal types, so that `chat[field]` below can be type-checked for both
 * reading and writing.
 */
const channelExclusionSettings = [
  ["excludeFactionMessages", "Exclude faction messages", "Faction messages won't be shown"],
  ["excludeCompanyMessages", "Exclude company messages", "Company messages won't be shown"],
  ["excludeEliminationMessages", "Exclude Elimination event messages", "Elimination event messages won't be shown"],
] as const;

/** Settings for notifications about messages in the game's chat: on or off, quiet hours, and excluded channels. */
export const ChatAlertSettings = observer(() => {
  const chat = the("SendbirdController");
  const { isConfigured, sendBirdPushAndroidRemoteConfigEnabled: canPush, sendBirdNotificationsEnabled: isOn } = chat;
  const chatAlert = {
    name: chatAlertTitle,
    // Reads the controller at the time of the call. The constant `isOn` would keep the value from
    // this render, even after the switch has changed it.
    isAlertOn: () => chat.sendBirdNotificationsEnabled,
    setAlertOn: chat.sendBirdNotificationsToggle,
  };
  const toggleChatAlerts = (on: boolean) => unawaited(switchAlertWithActivationToast(chatAlert, on), chatAlertTitle);
  // Matters only if the chat is unavailable. A missing configuration takes precedence: with
  // `isConfigured` false, the second text appears whatever `canPush` is; the first needs a
  // configured chat whose push is disabled.
  const unavailableText = isConfigured
    ? "NOTE: notifications for Zendra chat messages are temporarily disabled. You can find more information in the forums or Discord. Apologies for the inconvenience."
    : "This app's configuration names no chat service.";
  return (
    <FormSection title="CHAT">
      {isConfigured && canPush ? (
        <AlertRow
          icon={mdiChatOutline}
          title={chatAlertTitle}
          help={isOn && chat.isRetryingRegistration ? helpWhileRetryingConnection : chatAlertHelp}
          value={isOn}
          isTogglePending={chat.isSwitchingNotifications}
          onChange={toggleChatAlerts}
        >
          {isOn && (
            <>
              <NavigationRow
                label="Do not disturb"
                icon={mdiClockOutline}
                openPage={() => the("Navigation").openDialog("SendbirdDoNotDisturbDialog", {})}
              />
              {channelExclusionSettings.map(([field, label, help]) => (
                <SwitchRow
                  key={field}
                  label={label}
                  help={chat[field] ? <AffectsAllDevicesHelpText text={help} /> : help}
                  isRedWhenOn
                  value={chat[field]}
                  onChange={(exclude) => {
                    // Writes to the controller's property, which also supplies the row's value and
                    // decides whether the help text carries the warning about other devices.
                    chat[field] = exclude;
                  }}
                />
              ))}
            </>
          )}
        </AlertRow>
      ) : (
        <AlertRow
          icon={mdiChatOutline}
          title={chatAlertTitle}
          help={<span className="k-orange">{unavailableText}</span>}
          value={false}
          disabled
          onChange={toggleChatAlerts}
        />
      )}
    </FormSection>
  );
});

/**
 * Adds the warning beneath the normal help text. The rows use it only while their exclusion is on,
 * so it appears as a consequence of the choice.
 */
const AffectsAllDevicesHelpText = ({ text }: { text: string }) => (
  <>
    {text}
    <br />
    <span className="k-orange">
      NOTE: this will affect all installations of Zendra Kuvo & Vesk in other devices that you use with this player
      account
    </span>
  </>
);
