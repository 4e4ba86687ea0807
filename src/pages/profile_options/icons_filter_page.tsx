/*
 * Shows one row for each allowed status icon, with a switch that decides whether the icon is
 * shown. The setting stores the hidden icons, not the shown ones, so an icon that isn't in the
 * list counts as shown. Each row is an observer that reads this list itself, and the page around
 * the rows doesn't depend on it.
 */
import { mdiOpenInNew } from "@mdi/js";
import Switch from "@mui/material/Switch";
import { observer } from "mobx-react-lite";
import { useEffect, useId } from "react";
import { the } from "../../config/registry.ts";
import { allowedIconIds, allowedIcons } from "../../models/profile/allowed_icons.ts";
import type { IconKey } from "../../models/profile/zendra_icons.ts";
import { analytics } from "../../services/analytics.ts";
import { showToast } from "../../utils/toasts.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { StatusIcon } from "../../widgets/profile/status_icon.tsx";

/** Selects which of the game's status icons appear above the dashboard's cards. */
export default function IconsFilterPage() {
  useEffect(() => analytics.logScreenView("icons_filter"), []);
  return (
    <PageFrame title="Filter icons">
      <div className="k-form">
        <p style={{ padding: "4px 0 12px" }}>
          Select which icons you would like to include as part of the Profile section's header
        </p>
        {allowedIconIds.map((id) => (
          <StatusIconRow key={id} id={id} />
        ))}
      </div>
    </PageFrame>
  );
}

const showIconLinkHint = () =>
  showToast({
    text: "This icon will open a browser (on double or long tap) to the appropriate section in game",
    seconds: 5,
  });

const StatusIconRow = observer(({ id }: { id: IconKey }) => {
  const settings = the("SettingsProvider");
  const hiddenIconIds = settings.iconsFiltered;
  const { name, url } = allowedIcons[id];
  // Passes a new array instead of changing the current one. With "a" and "b" hidden, switching "a"
  // on leaves "b", and switching "c" off gives "a", "b", "c".
  const setIconShown = (on: boolean) =>
    settings.changeIconsFiltered(on ? hiddenIconIds.filter((hiddenId) => hiddenId !== id) : [...hiddenIconIds, id]);
  // Links the switch to the visible name, so that screen readers announce which icon it belongs
  // to.
  const nameId = useId();
  return (
    <div className="k-opt">
      <span>
        <StatusIcon id={id} />
        <span id={nameId}>{name}</span>
      </span>
      {url && (
        <IconButton icon={mdiOpenInNew} label={`${name} has a link`} className="k-quiet" onTap={showIconLinkHint} />
      )}
      <Switch
        checked={!hiddenIconIds.includes(id)}
        onChange={(_, on) => setIconShown(on)}
        slotProps={{ input: { "aria-labelledby": nameId } }}
      />
    </div>
  );
});
