import { mdiBellOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { find } from "../../config/registry.ts";
import { IconButton } from "../common/icon_button.tsx";
import "./notifications.css";

/**
 * Button that opens the notifications and shows the number of new ones. With `onlyNews`, it is hidden if there are
 * none.
 */
export const NotificationBell = observer(({ onlyNews = false }: { onlyNews?: boolean }) => {
  const tray = find("NotificationTray");
  if (!tray || (onlyNews && tray.unseenCount === 0)) return null;
  const { unseenCount: news } = tray;
  const open = () => {
    find("DrawerPageState")?.setDrawerOpen(false);
    tray.open();
  };
  return (
    <span className="k-bell">
      <IconButton
        path={mdiBellOutline}
        label={news > 0 ? `Notifications, ${news} new` : "Notifications"}
        onTap={open}
      />
      {news > 0 && <b aria-hidden="true">{news}</b>}
    </span>
  );
});
