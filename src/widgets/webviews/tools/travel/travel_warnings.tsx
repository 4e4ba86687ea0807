import "./travel_warnings.css";
import { when } from "mobx";
import { the } from "../../../../config/registry.ts";
import { getGameUrl } from "../../../../services/open_link.ts";
import { showBrowserToast } from "../../../../utils/toasts.ts";
import { Icon } from "../../../common/icon.tsx";
import type { TabPage } from "../../page/page_module.ts";
import { createPageWarningModule } from "../../page/page_warning_module.ts";
import { type FlightWarning, flightWarningSettingNames, getFlightWarningGroups } from "./flight_warnings.ts";
import { readTravelPageType } from "./travel_page_type.ts";

const toastSeconds = 8;
const isAnyWarningOn = () => flightWarningSettingNames.some((field) => the("SettingsProvider")[field]);

/** Shows in the travel agency what the user should use up before a flight. */
export function travelWarningsModule(page: TabPage) {
  const pageTypeQuery = page.watchPageValueAsObservable({
    gamePages: ["travel"],
    readValue: readTravelPageType,
    isEnabled: isAnyWarningOn,
  });
  const isInTravelAgency = () => pageTypeQuery.value === "agency" && isAnyWarningOn();
  return createPageWarningModule(page, {
    logName: "travel warning",
    isPageWithWarning: isInTravelAgency,
    getWarning(status) {
      // Warns no more if the user has departed meanwhile.
      const groups = status.travel?.timeLeft ? [] : getFlightWarningGroups(status).filter((rows) => rows.length > 0);
      const show = () => {
        const hasLeftAgency = () => !page.isVisible || !isInTravelAgency();
        const stopWaiting = when(hasLeftAgency, showWarningsAndGetCloseFunction(page, groups));
        setTimeout(stopWaiting, toastSeconds * 1000);
      };
      return { subjects: groups.flat().map(({ settingName }) => settingName), show };
    },
    minRepeatMs: 30_000,
  });
}

function showWarningsAndGetCloseFunction(page: TabPage, groups: FlightWarning[][]) {
  const text = `This could be a waste! ${groups.flatMap((rows) => rows.map((row) => row.text)).join(" ")}`;
  const closeToast = showBrowserToast({
    text,
    seconds: toastSeconds,
    elementInsteadOfText: (
      <FlightWarningList
        groups={groups}
        onOpenPath={(path) => page.loadUrl(getGameUrl(path))}
        onClose={() => closeToast()}
      />
    ),
  });
  return closeToast;
}

interface Props {
  groups: FlightWarning[][];
  onOpenPath(path: string): void;
  onClose(): void;
}

function FlightWarningList({ groups, onOpenPath, onClose }: Props) {
  const disableWarnings = () => {
    const settings = the("SettingsProvider");
    const enabledSettings = flightWarningSettingNames.filter((field) => settings[field]);
    const setAllWarnings = (on: boolean) => {
      for (const field of enabledSettings) settings.setBooleanSetting(field, on);
    };
    setAllWarnings(false);
    onClose();
    const undoAction = { text: "Undo", run: () => setAllWarnings(true) };
    showBrowserToast({ text: "All travel warnings are off.", seconds: 5, action: undoAction });
  };
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the "Close" button does the same
    <div className="t-waste" role="status" onClick={onClose}>
      <b>This could be a waste!</b>
      {groups.map((rows) => (
        <ul key={rows[0]!.text}>
          {rows.map(({ icon, text, links }) => (
            <li key={text}>
              <Icon path={icon} size="s" />
              <span>{text}</span>
              {links.map(({ name, path }) => (
                <button key={name} type="button" className="k-tap" onClick={() => onOpenPath(path)}>
                  {name}
                </button>
              ))}
            </li>
          ))}
        </ul>
      ))}
      <footer>
        <button type="button" className="k-tap" onClick={disableWarnings}>
          Disable
        </button>
        <button type="button" className="k-tap" onClick={onClose}>
          Close
        </button>
      </footer>
    </div>
  );
}
