import { mdiChatOutline, mdiClockOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { turnAlert } from "../../providers/notifications/alert_places.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormSection, OpenRow, SwitchRow } from "../../widgets/common/form.tsx";
import { AlertRow } from "./alert_row.tsx";

const title = "Zendra chat messages";
const help = "Enable notifications for ZENDRA chat messages";
// As short as the help text: rows below mustn't move when the connection is back.
const retrying = <span className="k-orange">Can't receive messages yet. Retrying…</span>;

const exclusions = [
  ["excludeFactionMessages", "Exclude faction messages", "Faction messages won't be shown"],
  ["excludeCompanyMessages", "Exclude company messages", "Company messages won't be shown"],
  ["excludeEliminationMessages", "Exclude Elimination event messages", "Elimination event messages won't be shown"],
] as const;

/** Messages of the game's chat, and which of them the player wants to hear of. */
export const ChatAlerts = observer(() => {
  const chat = the("SendbirdController");
  const { isConfigured, sendBirdPushAndroidRemoteConfigEnabled: canPush, sendBirdNotificationsEnabled: isOn } = chat;
  const messages = {
    name: title,
    isOn: () => chat.sendBirdNotificationsEnabled,
    change: chat.sendBirdNotificationsToggle,
  };
  const turn = (on: boolean) => unawaited(turnAlert(messages, on), title);
  const why = isConfigured
    ? "NOTE: notifications for Zendra chat messages are temporarily disabled. You can find more information in the forums or Discord. Apologies for the inconvenience."
    : "This app's configuration names no chat service.";
  return (
    <FormSection title="CHAT">
      {isConfigured && canPush ? (
        <AlertRow
          icon={mdiChatOutline}
          title={title}
          help={isOn && chat.isRetrying ? retrying : help}
          value={isOn}
          isSwitching={chat.isSwitching}
          onChange={turn}
        >
          {isOn && (
            <>
              <OpenRow
                label="Do not disturb"
                icon={mdiClockOutline}
                open={() => the("Navigation").ask("SendbirdDoNotDisturbDialog", {})}
              />
              {exclusions.map(([field, label, help]) => (
                <SwitchRow
                  key={field}
                  label={label}
                  help={chat[field] ? <Everywhere text={help} /> : help}
                  hides
                  value={chat[field]}
                  onChange={(exclude) => {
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
          title={title}
          help={<span className="k-orange">{why}</span>}
          value={false}
          disabled
          onChange={turn}
        />
      )}
    </FormSection>
  );
});

const Everywhere = ({ text }: { text: string }) => (
  <>
    {text}
    <br />
    <span className="k-orange">
      NOTE: this will affect all installations of Zendra Kuvo & Vesk in other devices that you use with this player
      account
    </span>
  </>
);
