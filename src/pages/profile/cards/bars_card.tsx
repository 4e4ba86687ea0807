import { mdiAccount, mdiAccountGroup, mdiHospital, mdiHospitalBox, mdiLinkVariant } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../../config/registry.ts";
import type { PersonalBars } from "../../../models/profile/shared_blocks.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { msToClampedDate } from "../../../utils/days.ts";
import { ReminderColumnHeading, TitledCard } from "../../../widgets/common/card.tsx";
import { FillBar } from "../../../widgets/common/fill_bar.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../../widgets/common/kuvo_dialog.tsx";
import { useLongPress } from "../../../widgets/common/use_long_press.ts";
import type { CardProps } from "./card_props.ts";
import { DashboardReminderButton } from "./dashboard_reminder_button.tsx";

const barNames = ["energy", "nerve", "happy", "life"] as const;
type BarName = (typeof barNames)[number];

const inventoryMedicalItemsPath = "item.php#medical-items";
const armouryMedicalItemsPath = "factions.php?step=your#/tab=armoury&start=0&sub=medical";
const barPagePathsExceptLife: Record<Exclude<BarName, "life">, string> = {
  energy: "gym.php",
  nerve: "crimes.php#/step=main",
  happy: "item.php#candy-items",
};

/** Shows energy, nerve, happy and life. A tap on a bar opens the game's page where the user spends or refills it. */
export const BarsCard = observer(({ page }: CardProps) => {
  const { profile, chainModel } = page;
  const { warnAboutChains } = the("SettingsProvider");
  /** Set while the dialog asks where to open medical items; holds the kind of tap that opened it. */
  const [pendingTap, setPendingTap] = useState<{ shortTap: boolean } | null>(null);
  if (!profile) return null;
  const chain = chainModel?.chain;
  const isChaining = warnAboutChains && (chain?.current ?? 0) > 10 && chain?.cooldown === 0;

  const openBarPage = (bar: BarName, shortTap: boolean) => {
    const { lifeBarOption } = the("SettingsProvider");
    if (bar !== "life") page.launchBrowser({ url: getGameUrl(barPagePathsExceptLife[bar]), shortTap });
    else if (lifeBarOption === "ask") setPendingTap({ shortTap });
    else if (lifeBarOption === "inventory")
      page.launchBrowser({ url: getGameUrl(inventoryMedicalItemsPath), shortTap });
    else if (lifeBarOption === "faction") page.launchBrowser({ url: getGameUrl(armouryMedicalItemsPath), shortTap });
  };

  return (
    <TitledCard title="Bars" actions={<ReminderColumnHeading />}>
      {isChaining && (
        <p className="k-blue k-t12">
          <b>{`CHAINING (${chain?.current}/${chain?.max})`}</b>
        </p>
      )}
      <div className="p-bars">
        {barNames
          .map((bar) => ({ bar, fullTimeText: formatBarFullTime(page, profile[bar]) }))
          .map(({ bar, fullTimeText }) => (
            <div key={bar} className={fullTimeText ? "p-bar p-filling" : "p-bar"}>
              <span>{bar.charAt(0).toUpperCase() + bar.slice(1)}</span>
              <TappableBar barName={bar} barState={profile[bar]} fullTimeText={fullTimeText} onOpen={openBarPage} />
              {bar === "energy" && isChaining && (
                <IconButton
                  isSmall
                  icon={mdiLinkVariant}
                  label="Open the chain"
                  className="k-blue p-mark"
                  onTap={() => the("DrawerPageState").callSectionFromOutside("chaining")}
                />
              )}
              {bar === "life" && profile.status?.state === "Hospital" && (
                <Icon path={mdiHospitalBox} accessibleName="In hospital" className="k-red p-mark" />
              )}
              {bar !== "happy" && <DashboardReminderButton event={bar} />}
            </div>
          ))}
      </div>
      {pendingTap && (
        <MedicalItemsSourceDialog
          onClose={() => setPendingTap(null)}
          onChoose={(path) => page.launchBrowser({ url: getGameUrl(path), ...pendingTap })}
        />
      )}
    </TitledCard>
  );
});

/**
 * Returns e.g. "Full at 14:05 LT", or "" for a full bar. Counts from the time of the last response, so that the text
 * doesn't change between responses.
 */
function formatBarFullTime(page: CardProps["page"], bar: PersonalBars | null): string {
  if (!bar?.fulltime || (bar.current ?? 0) > (bar.maximum ?? 0)) return "";
  return `Full at ${page.formatTime(msToClampedDate(page.serverTime.getTime() + bar.fulltime * 1000))}`;
}

interface TappableBarProps {
  barName: BarName;
  barState: PersonalBars | null;
  fullTimeText: string;
  onOpen(bar: BarName, shortTap: boolean): void;
}

function TappableBar({ barName, barState, fullTimeText, onOpen }: TappableBarProps) {
  const longPressHandlers = useLongPress(() => onOpen(barName, false));
  const { current, maximum } = barState ?? {};
  return (
    <button
      type="button"
      className="k-tap"
      id={barName === "energy" ? "profile-bars" : undefined}
      aria-label={`${barName} ${current}/${maximum}${fullTimeText && `, ${fullTimeText}`}`}
      onClick={() => onOpen(barName, true)}
      {...longPressHandlers}
    >
      <FillBar fraction={maximum ? (current ?? 0) / maximum : 0} color={`var(--mui-fill-${barName})`} size="l">
        {current}/{maximum}
      </FillBar>
      {fullTimeText && <small>{fullTimeText}</small>}
    </button>
  );
}

function MedicalItemsSourceDialog({ onClose, onChoose }: { onClose(): void; onChoose(path: string): void }) {
  const createChoiceHandler = (path: string) => () => {
    onClose();
    onChoose(path);
  };
  return (
    <KuvoDialog
      name="Medical items"
      onClose={onClose}
      badge={{ icon: mdiHospital, color: "var(--red)" }}
      maxWidth={300}
      actions={<Button onClick={onClose}>Cancel</Button>}
    >
      <div style={{ display: "grid", gap: 12 }}>
        <Button
          variant="contained"
          startIcon={<Icon path={mdiAccount} />}
          onClick={createChoiceHandler(inventoryMedicalItemsPath)}
        >
          Inventory
        </Button>
        <Button
          variant="contained"
          startIcon={<Icon path={mdiAccountGroup} />}
          onClick={createChoiceHandler(armouryMedicalItemsPath)}
        >
          Faction
        </Button>
      </div>
    </KuvoDialog>
  );
}
