import { showDialog } from "../../../../providers/navigation.ts";
import "./crimes.css";
import { mdiCog, mdiFingerprint } from "@mdi/js";
import { observer } from "mobx-react-lite";
import {
  type Crime,
  crimesCategories,
  getShortCrimeNameUnlessAmbiguous,
} from "../../../../models/page_tools/crimes.ts";
import { showBrowserToast } from "../../../../utils/toasts.ts";
import { Icon } from "../../../common/icon.tsx";
import { IconButton } from "../../../common/icon_button.tsx";
import type { PageModule, TabPage } from "../../page/page_module.ts";
import { runScriptUnlessConnectionSlow } from "../../page/run_without_queueing.ts";
import { ChipButton } from "../panels/chip.tsx";
import { createScriptWithItemTools } from "../quick_items/item_scripts.ts";
import { commitCrime } from "./commit_crime.ts";
import { getQuickCrimes } from "./quick_crimes.ts";

const openCrimesOptions = () => showDialog("CrimesOptions", {});

/** Shows the user's chosen crimes as buttons above or below the crimes page. */
export const quickCrimesModule = (page: TabPage): PageModule => ({
  gamePagesWithPanelAndButton: ["crimes"],
  panel: { position: "bar", View: observer(() => <CrimesPanel page={page} />) },
  BarButton: CrimesOptionsButton,
});

const CrimesOptionsButton = () => (
  <IconButton icon={mdiFingerprint} label="Choose quick crimes" onTap={openCrimesOptions} />
);

const CrimesPanel = observer(({ page }: { page: TabPage }) => {
  const chosenCrimes = getQuickCrimes();
  return (
    <section className="pp-chips" aria-label="Quick crimes">
      {chosenCrimes.length === 0 && (
        <button type="button" className="k-tap pp-ask" onClick={openCrimesOptions}>
          Configure your preferred quick crimes
          <Icon path={mdiCog} size="s" />
        </button>
      )}
      {chosenCrimes.map((crime) => (
        <CrimeChip
          key={crime.action}
          crime={crime}
          label={getShortCrimeNameUnlessAmbiguous(chosenCrimes, crime)}
          pageToCommitCrimeIn={page}
        />
      ))}
    </section>
  );
});

interface ChipProps {
  crime: Crime;
  label: string;
  pageToCommitCrimeIn: TabPage;
}

function CrimeChip({ crime: { nerve, fullName, action }, label, pageToCommitCrimeIn }: ChipProps) {
  const title = `${crimesCategories[nerve]}: ${fullName}`;
  const nerveColor = nerve <= 10 ? "green" : nerve < 15 ? "orange" : "red";
  const commitThisCrime = () =>
    runScriptUnlessConnectionSlow(pageToCommitCrimeIn, createScriptWithItemTools(commitCrime, action, nerve));
  return (
    <ChipButton tooltip={title} onTap={commitThisCrime} onLongPress={() => showBrowserToast({ text: title })}>
      <b className={`pp-nerve k-${nerveColor}`}>{nerve}</b>
      {label}
    </ChipButton>
  );
}
