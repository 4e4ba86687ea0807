import "./crimes.css";
import { mdiDeleteOutline, mdiFingerprint } from "@mdi/js";
import { observer } from "mobx-react-lite";
import {
  allCrimes,
  type Crime,
  crimesCategories,
  getShortCrimeNameUnlessAmbiguous,
} from "../../../../models/page_tools/crimes.ts";
import { showBrowserToast } from "../../../../utils/toasts.ts";
import { SwitchRow } from "../../../common/form.tsx";
import { Icon } from "../../../common/icon.tsx";
import { IconButton } from "../../../common/icon_button.tsx";
import { PageDialog } from "../../../common/page_dialog.tsx";
import { getQuickCrimes, saveQuickCrimes } from "./quick_crimes.ts";

/** Lets the user choose the crimes that get a button. */
export default observer(function CrimesOptions() {
  const chosenCrimes = getQuickCrimes();
  const setCrimeActive = (crime: Crime, on: boolean) => {
    saveQuickCrimes(allCrimes.filter((one) => (one === crime ? on : chosenCrimes.includes(one))));
  };
  const crimeLabels = chosenCrimes.map(
    (crime) => `${getShortCrimeNameUnlessAmbiguous(chosenCrimes, crime)} (-${crime.nerve})`,
  );
  const deactivateAll = () => {
    saveQuickCrimes([]);
    // Also keeps the crimes that the user has activated since.
    const run = () => saveQuickCrimes(allCrimes.filter((one) => [...chosenCrimes, ...getQuickCrimes()].includes(one)));
    showBrowserToast({ text: "All crimes deactivated!", seconds: 5, action: { text: "Undo", run } });
  };
  return (
    <PageDialog
      title="Quick Crimes"
      appBarButtons={
        <IconButton
          icon={mdiDeleteOutline}
          label="Deactivate all crimes"
          // Disabled without active crimes: a second tap would show a new "Undo" that restores nothing.
          disabled={chosenCrimes.length === 0}
          onTap={deactivateAll}
        />
      }
    >
      <div className="crimes">
        {Object.entries(crimesCategories).map(([nerve, category]) => (
          <details key={nerve} className="k-card">
            <summary>
              <Icon path={mdiFingerprint} className="k-quiet" />
              {category} (-{nerve} nerve)
            </summary>
            {allCrimes
              .filter((crime) => String(crime.nerve) === nerve)
              .map((crime) => {
                const isCrimeActive = chosenCrimes.includes(crime);
                return (
                  <SwitchRow
                    key={crime.action}
                    label={isCrimeActive ? <b className="k-green">{crime.fullName}</b> : crime.fullName}
                    value={isCrimeActive}
                    onChange={(on) => setCrimeActive(crime, on)}
                  />
                );
              })}
          </details>
        ))}
        {/* Below the list, so that the rows don't move when this text grows. */}
        <p>{crimeLabels.length > 0 ? `Active crimes: ${crimeLabels.join(", ")}` : "No active crimes"}</p>
      </div>
    </PageDialog>
  );
});
