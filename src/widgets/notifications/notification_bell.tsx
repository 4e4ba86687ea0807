import { mdiBellOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { find, the } from "../../config/registry.ts";
import { IconButton } from "../common/icon_button.tsx";
import "./notifications.css";

/**
 * Button that opens the notifications and shows the number of new ones. With `isHiddenWithoutNews`, it is hidden if
 * there are neither new ones nor drafts of replies.
 */
export const NotificationBell = observer(({ isHiddenWithoutNews = false }: { isHiddenWithoutNews?: boolean }) => {
  const tray = find("NotificationTray");
  if (!tray || (isHiddenWithoutNews && tray.unseenCount + the("ChatReplies").waitingDrafts.length === 0)) return null;
  const { unseenCount } = tray;
  return (
    <span className="k-bell">
      <IconButton
        icon={mdiBellOutline}
        label={unseenCount > 0 ? `Notifications, ${unseenCount} new` : "Notifications"}
        onTap={() => tray.openTray()}
      />
      {unseenCount > 0 && <b aria-hidden="true">{unseenCount}</b>}
    </span>
  );
});
