/*
 * Lays out the switches for chaining, retaliation, Ovik and FFScouter. Each row names its setting
 * through `settingName` and leaves reading and writing it to `SettingSwitchRow`, so there is no
 * save step and no form state on this page. The page reads settings itself just to decide which
 * dependent rows to show. Being an observer, it renders again when one of those changes, and a
 * dependent row appears as soon as the switch above it is turned on.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { FormSection } from "../../widgets/common/form.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { SettingSwitchRow } from "../../widgets/common/setting_switch_row.tsx";
import { AssistRequestAlertSwitch } from "./assist_request_alert_switch.tsx";

/** Options of the chaining section: what a series of attacks shows and skips, and which tabs are visible. */
const TargetsOptionsPage = observer(() => {
  // Keep the provider object and read its fields inside the markup, as below. MobX tracks what is
  // read during rendering, so a value copied once outside the component would leave the dependent
  // rows as they were when the main switch changes.
  const settings = the("SettingsProvider");
  // Indented rows depend on the switch above them: blank notes and the online warning need
  // `showTargetsNotes`, skipping the first target needs `targetSkippingAll`, and the direct way to
  // the browser needs `retaliationSectionEnabled`. Hiding a row resets nothing here, so code that
  // uses a dependent setting shouldn't take a hidden row to mean that it is off. The FFScouter
  // section is different: it depends on the platform's configuration, not on a setting, and is
  // left out together with its divider if no service URL is configured.
  return (
    <PageFrame title="Chaining Options">
      <div className="k-form">
        <FormSection title="Chaining">
          <SettingSwitchRow
            settingName="showTargetsNotes"
            label="Show targets notes"
            help="If enabled, you will be shown the note you have saved for every target and its color as you progress with the chain. Applies only for standard targets."
          />
          {settings.showTargetsNotes && (
            <>
              <SettingSwitchRow
                settingName="showBlankTargetsNotes"
                isIndented
                label="Show blank notes"
                help="If enabled, you will be shown a colored square even if your target's note is empty, so that you are aware of the color even if no details have been entered."
              />
              <SettingSwitchRow
                settingName="showOnlineFactionWarning"
                isIndented
                label="Last online & faction warning"
                help="If enabled, in addition to the target's note (if any) you'll be shown if the target has been online in the last 7 days. If so, a faction check will also be performed. This is to avoid attacking active targets, if desired."
              />
            </>
          )}
          <SettingSwitchRow
            settingName="targetSkippingAll"
            label="Skip red/blue targets"
            help="If enabled, targets that are in hospital, jail or in another country will be skipped (max 3 at a time, to avoid delays). This does NOT affect Panic Mode."
          />
          {settings.targetSkippingAll && (
            <SettingSwitchRow
              settingName="targetSkippingFirst"
              isIndented
              label="Also skip first target"
              help="If enabled, your first, manually selected target will be skipped as well if it's red/blue. This might be useful if your list is not updated and the target you select is not available. This does NOT affect Panic Mode."
            />
          )}
        </FormSection>
        <hr />
        <FormSection title="Retaliation section">
          <SettingSwitchRow settingName="retaliationSectionEnabled" label="Section enabled" />
          {settings.retaliationSectionEnabled && (
            <SettingSwitchRow
              settingName="singleRetaliationOpensBrowser"
              isIndented
              label="Single target opens browser"
              help="A tap on a retaliation notification leads to this section, where you can have a look at the stats and status of the targets. If enabled, notifications with a single target take you straight to the attack page instead. Without Faction API permissions they always do."
            />
          )}
        </FormSection>
        <hr />
        <FormSection title="Ovik">
          <SettingSwitchRow
            settingName="ovikTargetsEnabled"
            label="Show Ovik icon"
            help="If enabled, you'll have access to an icon in the top bar from where you can import and export to Ovik, and import from your list in Zendra. Please note that deletions are not propagated between Ovik and Zendra Kuvo. An export overwrites the notes in Ovik; an import only adds notes on players about whom you have none."
            isHelpShownInFull
          />
        </FormSection>
        {platform().config.serviceUrls.ffscouter !== undefined && (
          <>
            <hr />
            <FormSection title="FFScouter">
              <SettingSwitchRow
                settingName="targetFinderSectionEnabled"
                label="Section enabled"
                help="If enabled, you'll have access to the FFScouter tab in the Chaining section, which allows you to find targets powered by FFScouter."
              />
            </FormSection>
          </>
        )}
        <AssistRequestAlertSwitch />
      </div>
    </PageFrame>
  );
});
export default TargetsOptionsPage;
