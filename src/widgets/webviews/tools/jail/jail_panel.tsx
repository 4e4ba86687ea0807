import { mdiAccountEdit } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import type { JailModel } from "../../../../models/page_tools/jail_model.ts";
import { formatInteger } from "../../../../utils/numbers.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import { IconButton } from "../../../common/icon_button.tsx";
import { FoldingPanel } from "../panels/folding_panel.tsx";
import { PanelSlider, PanelSwitch } from "../panels/panel_rows.tsx";
import { positionToScore, scoreToPosition } from "./score_scale.ts";

function updateJailFilterSettings(changes: Partial<JailModel>) {
  const settings = the("SettingsProvider");
  const excludeName = the("UserController").playerName.toUpperCase();
  settings.jailFilter = { ...settings.jailFilter, ...changes, excludeName };
}

async function letUserSetMaxScore() {
  const { scoreMin, scoreMax } = the("SettingsProvider").jailFilter;
  const enteredScore = await the("Navigation").openDialog("JailRecordDialog", {
    currentMinScore: scoreMin,
    currentMaxScore: scoreMax,
  });
  if (enteredScore !== undefined) updateJailFilterSettings({ scoreMax: enteredScore });
}

/** The filters for the jail's list, and the switches for quick bail and bust. */
export const JailPanel = observer(() => {
  const filter = the("SettingsProvider").jailFilter;
  const { enabled, excludeSelf, bailTicked, bustTicked } = filter;
  const { timeMin, timeMax, levelMin, levelMax, scoreMin, scoreMax } = filter;
  const formatOnOff = (on: boolean) => <b>{on ? "ON" : "OFF"}</b>;
  return (
    <FoldingPanel
      title="JAIL"
      noteBelowTitle={!enabled && <small className="k-red">FILTERS DISABLED</small>}
      leftSummaryWhenClosed={
        <>
          Quick bail: {formatOnOff(bailTicked)}
          <br />
          Quick bust: {formatOnOff(bustTicked)}
          <br />
          Show oneself: <b>{excludeSelf ? "YES" : "NO"}</b>
        </>
      }
      rightSummaryWhenClosed={
        <>
          Time (h): <b>{`${timeMin}-${timeMax}`}</b>
          <br />
          Level: <b>{`${levelMin}-${levelMax}`}</b>
          <br />
          Score: <b>{`${formatInteger(scoreMin)} - ${formatInteger(scoreMax)}`}</b>
        </>
      }
    >
      <div className="pp-pairs">
        <PanelSwitch
          label="Filters enabled"
          value={enabled}
          onChange={(on) => updateJailFilterSettings({ enabled: on })}
        />
        <PanelSwitch
          label="Quick bail"
          value={bailTicked}
          onChange={(on) => updateJailFilterSettings({ bailTicked: on })}
        />
        <PanelSwitch
          label="Always show self"
          value={excludeSelf}
          onChange={(on) => updateJailFilterSettings({ excludeSelf: on })}
        />
        <PanelSwitch
          label="Quick bust"
          value={bustTicked}
          onChange={(on) => updateJailFilterSettings({ bustTicked: on })}
        />
      </div>
      <PanelSlider
        label="Time (h)"
        value={[timeMin, timeMax]}
        min={0}
        max={100}
        onChange={([from, to]) => updateJailFilterSettings({ timeMin: from, timeMax: to })}
      />
      <PanelSlider
        label="Level"
        value={[levelMin, levelMax]}
        min={1}
        max={100}
        onChange={([from, to]) => updateJailFilterSettings({ levelMin: from, levelMax: to })}
      />
      <PanelSlider
        label="Score"
        value={[scoreToPosition(scoreMin), scoreToPosition(scoreMax)]}
        min={0}
        max={1}
        step={0.01}
        formatValue={(position) => formatInteger(positionToScore(position))}
        customValueContent={
          <>
            <span className="pp-score">
              Min <b>{formatInteger(scoreMin)}</b>
              <br />
              Max <b>{formatInteger(scoreMax)}</b>
            </span>
            <IconButton
              icon={mdiAccountEdit}
              label="Type the highest score"
              onTap={() => unawaited(letUserSetMaxScore, "jail")}
            />
          </>
        }
        onChange={([from, to]) =>
          from < to && updateJailFilterSettings({ scoreMin: positionToScore(from), scoreMax: positionToScore(to) })
        }
      />
    </FoldingPanel>
  );
});
