import { showDialog } from "../../providers/navigation.ts";
import "../../widgets/chaining/chaining.css";
import { mdiAlarm, mdiAlphaPCircle, mdiArrowRight, mdiCrosshairs, mdiRestore, mdiVolumeHigh } from "@mdi/js";
import Button from "@mui/material/Button";
import Slider from "@mui/material/Slider";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { maxBandEndSeconds } from "../../providers/chain/alert_bands.ts";
import { colorsAndAlarmByAlertLevel } from "../../providers/chain/alert_level_signals.ts";
import { FormRow, FormSection, SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { PageDialog } from "../../widgets/common/page_dialog.tsx";
import { AlertBandRows, formatMinutesAndSeconds } from "./alert_band_rows.tsx";

/** Settings of the chain watcher: alarms, panic mode and alert levels. */
const ChainWidgetOptions = observer(() => {
  const { watcherSettings } = the("ChainStatusController");
  const { sound, vibration, notifications, changeSettings } = watcherSettings;
  const [isResetDialogOpen, setIsResetDialogOpen] = useState(false);
  const closeResetDialog = () => setIsResetDialogOpen(false);
  return (
    <PageDialog
      title="Chain Watcher"
      appBarButtons={
        <IconButton icon={mdiRestore} label="Reset the alert levels" onTap={() => setIsResetDialogOpen(true)} />
      }
    >
      <div className="k-form">
        <FormSection title="GENERAL SETTINGS">
          <SwitchRow label="Sound alerts" value={sound} onChange={(on) => changeSettings({ sound: on })} />
          <SwitchRow label="Vibration" value={vibration} onChange={(on) => changeSettings({ vibration: on })} />
          <SwitchRow
            label="Notification"
            value={notifications}
            onChange={(on) => changeSettings({ notifications: on })}
          />
        </FormSection>
        <hr />
        <PanicModeSection />
        <hr />
        <ApiFailureSection />
        <hr />
        <FormSection title="ALERT LEVELS">
          <AlertBandRows />
        </FormSection>
      </div>
      {isResetDialogOpen && (
        <KuvoDialog
          title="Reset"
          badge={{ icon: mdiRestore }}
          onClose={closeResetDialog}
          actions={
            <>
              <Button
                color="error"
                onClick={() => {
                  watcherSettings.resetBandsAndPanicValue();
                  closeResetDialog();
                }}
              >
                Reset
              </Button>
              <Button onClick={closeResetDialog}>Close</Button>
            </>
          }
        >
          This will reactivate and reset all warning levels to their default values.
        </KuvoDialog>
      )}
    </PageDialog>
  );
});

const PanicModeSection = observer(() => {
  const { watcherSettings, enablePanicMode } = the("ChainStatusController");
  const { panicModeEnabled, panicValue, changeSettings } = watcherSettings;
  const [isInfoOpen, setIsInfoOpen] = useState(false);
  const closeInfoDialog = () => setIsInfoOpen(false);
  return (
    <FormSection title="PANIC MODE">
      <SwitchRow
        label="Enable Panic Mode"
        value={panicModeEnabled}
        onChange={enablePanicMode}
        onInfoTap={() => setIsInfoOpen(true)}
      />
      {panicModeEnabled && (
        <>
          <div className="c-range">
            <Icon path={mdiAlarm} className="k-quiet" />
            <b>00:00</b>
            <Slider
              aria-label="Panic threshold"
              getAriaValueText={formatMinutesAndSeconds}
              style={{ color: "#fbc02d" }}
              value={panicValue}
              max={maxBandEndSeconds}
              step={10}
              onChange={(_, value) => changeSettings({ panicValue: value as number })}
            />
            <b>{formatMinutesAndSeconds(panicValue)}</b>
          </div>
          <FormRow
            label={
              <span className="k-line">
                <Icon path={mdiCrosshairs} />
                Targets
              </span>
            }
            help="You can also add targets to this list by swiping a target's card left in the Targets or War sections."
            isRowTappable
          >
            <IconButton
              icon={mdiArrowRight}
              label="Panic mode targets"
              onTap={() => showDialog("AddChainTargetDialog", {})}
            />
          </FormRow>
        </>
      )}
      {isInfoOpen && (
        <KuvoDialog
          title="Panic Mode"
          badge={{ icon: mdiAlphaPCircle }}
          onClose={closeInfoDialog}
          actions={<Button onClick={closeInfoDialog}>Panic!</Button>}
        >
          <div className="c-explanation">
            <p>
              By enabling Panic Mode, a new 'P' icon will appear in the chain widget, which in turn will allow you to
              toggle the Panic Mode on/off when you desire.
            </p>
            <p>
              When Panic Mode is active, regardless of your alerts' configuration below, only the panic alert will
              sound. If you have targets configured, the browser will automatically open to the first available (non
              blue/red) one. Think about using easy/quick targets.
            </p>
            <p>This can be specially useful when chain watching while asleep, working, etc.</p>
            <p>
              Remember you need to leave Zendra Kuvo open, with the screen active, for the Panic Mode to work as well.
            </p>
            <p>
              NOTE: the browser used by Panic Mode contains only a few of the features (widgets, etc.) of the standard
              browser, as it is designed to load as quickly as possible.
            </p>
          </div>
        </KuvoDialog>
      )}
    </FormSection>
  );
});

const ApiFailureSection = observer(() => {
  const { sound, apiFailureAlert, apiFailurePanic, changeSettings } = the("ChainStatusController").watcherSettings;
  return (
    <FormSection title="API FAILURE">
      <SwitchRow
        label="API failure check"
        buttonsAfterLabel={
          <IconButton
            isSmall
            iconSize="s"
            icon={mdiVolumeHigh}
            label="Play the API failure alarm"
            className={apiFailureAlert && sound ? "c-lit" : ""}
            onTap={() => the("AudioController").play(colorsAndAlarmByAlertLevel.apiFail.alarmSoundAndTitle!.soundUrl)}
          />
        }
        value={apiFailureAlert}
        onChange={(on) => changeSettings({ apiFailureAlert: on })}
        help="In case that Zendra API fails and the watcher is active, an alert will trigger"
      />
      {apiFailureAlert && (
        <SwitchRow
          label="Trigger panic attack"
          value={apiFailurePanic}
          onChange={(on) => changeSettings({ apiFailurePanic: on })}
          help="If panic mode is active, dictates if an API failure should trigger an immediate attack"
        />
      )}
    </FormSection>
  );
});

export default ChainWidgetOptions;
