import {
  mdiAccount,
  mdiAccountGroupOutline,
  mdiCalendar,
  mdiHeart,
  mdiIncognito,
  mdiLock,
  mdiPill,
  mdiPoll,
  mdiScaleBalance,
  mdiSend,
  mdiSpeedometer,
} from "@mdi/js";
import Button from "@mui/material/Button";
import Checkbox from "@mui/material/Checkbox";
import { useEffect, useState } from "react";
import type { AttackAssistRequest } from "../../../providers/cloud/firebase_functions.ts";
import { prefs } from "../../../services/prefs.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { Icon } from "../../common/icon.tsx";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { usePageHandle } from "../../common/page_handle.ts";
import { LoadingSkeleton } from "../../common/status_messages.tsx";
import {
  fetchFactsForAssistRequest,
  getFactText,
  type OptionalFactName,
  optionalFactNames,
  removeDeselectedFacts,
} from "./opponent_facts.ts";

const factLabelsAndIcons: readonly (readonly [OptionalFactName, label: string, icon: string])[] = [
  ["life", "Life", mdiHeart],
  ["age", "Age", mdiCalendar],
  ["exactStats", "Spied stats", mdiIncognito],
  ["ffsStats", "FFS battle score", mdiSpeedometer],
  ["fairFight", "Fair Fight", mdiScaleBalance],
  ["estimatedStats", "Estimated stats", mdiPoll],
  ["xanax", "Xanax / Refills / Drinks", mdiPill],
];

/**
 * Lets the user choose what the request for help says about their opponent. Closes with that data, or without a result.
 */
export default function FactionAssistDialog({ playerId }: { playerId: number }) {
  const { close } = usePageHandle<"FactionAssistDialog">();
  const [facts, setFacts] = useState<AttackAssistRequest | null>(null);
  const [selectionByFact, setSelectionByFact] = useState<ReadonlyMap<string, boolean>>(new Map());
  const isFactChosen = (choice: OptionalFactName) => selectionByFact.get(choice) ?? true;

  useEffect(() => {
    const loadFacts = async () => {
      const factsRequest = fetchFactsForAssistRequest(playerId);
      setSelectionByFact(await prefs.getFactionAssistPrefs());
      setFacts(await factsRequest);
    };
    unawaited(loadFacts, "faction assistance");
  }, [playerId]);

  const sendFacts = async (loadedFacts: AttackAssistRequest) => {
    const factSelection = new Map(optionalFactNames.map((choice) => [choice, isFactChosen(choice)]));
    unawaited(prefs.setFactionAssistPrefs(factSelection), "faction assistance");
    close(removeDeselectedFacts(loadedFacts, isFactChosen));
  };
  return (
    <KuvoDialog
      badge={{ icon: mdiAccountGroupOutline }}
      title="Faction assistance"
      closesOnOutsideTap={false}
      onClose={() => close()}
      actions={
        <>
          <Button onClick={() => close()}>Cancel</Button>
          <Button
            variant="contained"
            color="error"
            startIcon={<Icon path={mdiSend} size="s" />}
            disabled={facts === null}
            onClick={() => facts && unawaited(sendFacts(facts), "faction assistance")}
          >
            Send
          </Button>
        </>
      }
    >
      {facts === null ? (
        <LoadingSkeleton rows={4} />
      ) : (
        <>
          <p className="k-t12">
            <i>Select what to include in the assist notification:</i>
          </p>
          <div className="k-line" style={{ minHeight: 44, gap: 12 }}>
            <Icon path={mdiAccount} className="k-quiet" />
            <FactText label="Name & Level" text={formatNameAndLevel(facts)} />
            <Icon path={mdiLock} size="s" className="k-quiet" accessibleName="Always told" />
          </div>
          {factLabelsAndIcons.map(([choice, label, icon]) => {
            const text = getFactText(facts, choice);
            return (
              text && (
                <label key={choice} htmlFor={`assist-${choice}`} className="k-line" style={{ minHeight: 44, gap: 12 }}>
                  <Icon path={icon} className="k-quiet" />
                  <FactText label={label} text={text} />
                  <Checkbox
                    id={`assist-${choice}`}
                    size="small"
                    checked={isFactChosen(choice)}
                    onChange={(_, on) => setSelectionByFact(new Map(selectionByFact).set(choice, on))}
                  />
                </label>
              )
            );
          })}
        </>
      )}
    </KuvoDialog>
  );
}

const formatNameAndLevel = ({ attackId, attackName, attackLevel }: AttackAssistRequest) =>
  `${attackName || `ID ${attackId}`}${attackLevel && ` (Lv ${attackLevel})`}`;

const FactText = ({ label, text }: { label: string; text: string }) => (
  <span className="k-grow" style={{ minWidth: 0 }}>
    <b className="k-t12">{label}</b>
    <br />
    <span className="k-t11 k-quiet">{text}</span>
  </span>
);
