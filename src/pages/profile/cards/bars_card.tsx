import { mdiAccount, mdiAccountGroup, mdiHospital, mdiHospitalBox, mdiLinkVariant } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../../config/registry.ts";
import type { PersonalBars } from "../../../models/profile/shared_blocks.ts";
import { gameUrl } from "../../../services/open_link.ts";
import { dateAt } from "../../../utils/days.ts";
import { AlertCaption, Card } from "../../../widgets/common/card.tsx";
import { FillBar } from "../../../widgets/common/fill_bar.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../../widgets/common/kuvo_dialog.tsx";
import { useLongPress } from "../../../widgets/common/use_long_press.ts";
import { AlertButton } from "./alert_button.tsx";
import type { CardProps } from "./card_props.ts";

const bars = ["energy", "nerve", "happy", "life"] as const;
type Bar = (typeof bars)[number];

const inventory = "item.php#medical-items";
const factionArmoury = "factions.php?step=your#/tab=armoury&start=0&sub=medical";
const paths: Record<Exclude<Bar, "life">, string> = {
  energy: "gym.php",
  nerve: "crimes.php#/step=main",
  happy: "item.php#candy-items",
};

/** The player's four bars, each a way to where it is spent or filled. */
export const BarsCard = observer(({ page }: CardProps) => {
  const { profile, chainModel } = page;
  const { warnAboutChains } = the("SettingsProvider");
  /** The kind of tap that the question "where to?" answers. */
  const [asking, setAsking] = useState<{ shortTap: boolean } | null>(null);
  if (!profile) return null;
  const chain = chainModel?.chain;
  const isChaining = warnAboutChains && (chain?.current ?? 0) > 10 && chain?.cooldown === 0;

  const open = (bar: Bar, shortTap: boolean) => {
    const { lifeBarOption } = the("SettingsProvider");
    if (bar !== "life") page.launchBrowser({ url: gameUrl(paths[bar]), shortTap });
    else if (lifeBarOption === "ask") setAsking({ shortTap });
    else if (lifeBarOption === "inventory") page.launchBrowser({ url: gameUrl(inventory), shortTap });
    else if (lifeBarOption === "faction") page.launchBrowser({ url: gameUrl(factionArmoury), shortTap });
  };

  return (
    <Card title="Bars" actions={<AlertCaption />}>
      {isChaining && (
        <p className="k-blue k-t12">
          <b>
            CHAINING ({chain?.current}/{chain?.max})
          </b>
        </p>
      )}
      <div className="p-bars">
        {bars
          .map((bar) => ({ bar, full: fullText(page, profile[bar]) }))
          .map(({ bar, full }) => (
            <div key={bar} className={full ? "p-bar p-filling" : "p-bar"}>
              <span>{bar.charAt(0).toUpperCase() + bar.slice(1)}</span>
              <BarButton bar={bar} value={profile[bar]} full={full} onOpen={open} />
              {bar === "energy" && isChaining && (
                <IconButton
                  small
                  path={mdiLinkVariant}
                  label="Open the chain"
                  className="k-blue p-mark"
                  onTap={() => the("DrawerPageState").callSectionFromOutside("chaining")}
                />
              )}
              {bar === "life" && profile.status?.state === "Hospital" && (
                <Icon path={mdiHospitalBox} label="In hospital" className="k-red p-mark" />
              )}
              {bar !== "happy" && <AlertButton event={bar} />}
            </div>
          ))}
      </div>
      {asking && (
        <LifeBarDialog
          onClose={() => setAsking(null)}
          onChoose={(path) => page.launchBrowser({ url: gameUrl(path), ...asking })}
        />
      )}
    </Card>
  );
});

/** "Full at 14:05 LT"; it counts from the last reading, so it stands still between two. */
function fullText(page: CardProps["page"], bar: PersonalBars | null): string {
  if (!bar?.fulltime || (bar.current ?? 0) > (bar.maximum ?? 0)) return "";
  return `Full at ${page.timeText(dateAt(page.serverTime.getTime() + bar.fulltime * 1000))}`;
}

interface BarButtonProps {
  bar: Bar;
  value: PersonalBars | null;
  full: string;
  onOpen(bar: Bar, shortTap: boolean): void;
}

function BarButton({ bar, value, full, onOpen }: BarButtonProps) {
  const hold = useLongPress(() => onOpen(bar, false));
  const { current, maximum } = value ?? {};
  return (
    <button
      type="button"
      className="k-tap"
      id={bar === "energy" ? "profile-bars" : undefined}
      aria-label={`${bar} ${current}/${maximum}${full && `, ${full}`}`}
      onClick={() => onOpen(bar, true)}
      {...hold}
    >
      <FillBar part={maximum ? (current ?? 0) / maximum : 0} color={`var(--mui-fill-${bar})`} size="l">
        {current}/{maximum}
      </FillBar>
      {full && <small>{full}</small>}
    </button>
  );
}

function LifeBarDialog({ onClose, onChoose }: { onClose(): void; onChoose(path: string): void }) {
  const choose = (path: string) => () => {
    onClose();
    onChoose(path);
  };
  return (
    <KuvoDialog
      name="Medical items"
      onClose={onClose}
      badge={{ path: mdiHospital, color: "var(--red)" }}
      maxWidth={300}
      actions={<Button onClick={onClose}>Cancel</Button>}
    >
      <div style={{ display: "grid", gap: 12 }}>
        <Button variant="contained" startIcon={<Icon path={mdiAccount} />} onClick={choose(inventory)}>
          Inventory
        </Button>
        <Button variant="contained" startIcon={<Icon path={mdiAccountGroup} />} onClick={choose(factionArmoury)}>
          Faction
        </Button>
      </div>
    </KuvoDialog>
  );
}
