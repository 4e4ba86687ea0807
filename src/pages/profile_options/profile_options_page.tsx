/*
 * Lays out the dashboard's settings as a column of sections, most of whose rows are bound to the
 * settings provider by the name of a setting. The sections that show or hide rows are observers of
 * their own, so switching an option redraws its section and not the whole page. Data from the game
 * comes in as props: it decides whether the trigger page can be opened, which limits it gets and
 * which chart ranges are offered. Reordering cards and switching the chart go through helpers of
 * the page state module, because they do more than set one value.
 */
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect } from "react";
import type { Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { analytics } from "../../services/analytics.ts";
import { FormSection, NavigationRow, SelectRow, SwitchRow } from "../../widgets/common/form.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { SettingSwitchRow } from "../../widgets/common/setting_switch_row.tsx";
import { SortableList, useSortableRow } from "../../widgets/common/sortable_list.tsx";
import {
  type ChartRangeOption,
  getAvailableChartRanges,
  moveCardAndSaveOrder,
  setStatsChartEnabled,
} from "./profile_options_page_state.ts";

/**
 * Taken from the page registry, so that whoever opens the page and the page itself agree on the
 * parameters.
 */
type ProfileOptionsPageProps = Pages["ProfileOptionsPage"];

/** Settings of the dashboard. Each change is saved immediately. */
const ProfileOptionsPage = observer((props: ProfileOptionsPageProps) => {
  // Read while rendering, which makes the page follow the order: a moved card assigns a new array
  // and the list is drawn again. The list component gets a plain copy of it as ids, in the same
  // order as the rows.
  const { profileSectionOrder } = the("SettingsProvider");
  // Logs once when the page is opened, although later changes render it again.
  useEffect(() => analytics.logScreenView("profile_options"), []);
  return (
    <PageFrame title="Profile Options">
      <div className="k-form">
        <NotificationsSection {...props} />
        <hr />
        <DashboardHeaderSection />
        <hr />
        <CardSettingsSections />
        <hr />
        <StatsChartSection chart={props.statsChart} />
        <hr />
        <ExpandablePanelsAndMiscSections />
        <hr />
        <FormSection title="CARDS ORDER">
          <SortableList ids={[...profileSectionOrder]} onRowIndexChange={moveCardAndSaveOrder}>
            {profileSectionOrder.map((name) => (
              <SortableCardRow key={name} name={name} />
            ))}
          </SortableList>
          <p className="k-help">Drag card names to sort them accordingly in the Profile section</p>
        </FormSection>
      </div>
    </PageFrame>
  );
});

/**
 * Needs no observer, since what it shows comes from its props and the page renders it again when
 * they change. The maxima are read at the moment of the tap and handed over as plain numbers, so
 * an open trigger page keeps the ones it started with. An unknown maximum becomes 0, which leaves
 * the trigger sliders disabled.
 */
function NotificationsSection({ apiGood, user }: ProfileOptionsPageProps) {
  return (
    <FormSection title="MANUAL NOTIFICATIONS">
      <NavigationRow
        label="Timings and triggers"
        disabled={!apiGood}
        help={
          apiGood ? undefined : "Available once the game has sent your energy and nerve, which the triggers depend on"
        }
        openPage={() =>
          the("Navigation").openPage("ProfileNotificationsAndroid", {
            energyMax: user?.energy?.maximum ?? 0,
            nerveMax: user?.nerve?.maximum ?? 0,
          })
        }
      />
    </FormSection>
  );
}

/**
 * The row for filtering icons exists only while the icons are shown. Switching them off removes
 * the row but doesn't touch the list of hidden icons, so the filter is still there when they are
 * switched on again.
 */
const DashboardHeaderSection = observer(() => {
  const settings = the("SettingsProvider");
  return (
    <FormSection title="HEADER">
      <SettingSwitchRow
        settingName="showHeaderWallet"
        label="Show wallet"
        help="Show your current wallet cash at the top"
      />
      <SettingSwitchRow
        settingName="showHeaderIcons"
        label="Show main icons"
        help="Show main game icons at the top. Bear in mind not all of them are represented and some information will already be shown in other tabs in the Profile section"
      />
      {settings.showHeaderIcons && (
        <NavigationRow
          isIndented
          label="Filter icons"
          openPage={() => the("Navigation").openPage("IconsFilterPage", {})}
        />
      )}
    </FormSection>
  );
});

/**
 * Shared by the education and virus switches, so a change in wording applies to both.
 */
const educationAndVirusHelp =
  "This information is also available in MISC, but you can choose to have it shown in the cool downs section with dedicated manual notifications or alarms.";

/**
 * Most rows here name their setting and leave reading and writing to `SettingSwitchRow`. The life
 * bar and organized crimes rows instead pass a value and call a change method of the provider, so
 * keep those calls if the rows are restyled. The option for total hours depends on the ranked war
 * switch and disappears with it, while its stored value stays as it was.
 */
const CardSettingsSections = observer(() => {
  const settings = the("SettingsProvider");
  return (
    <>
      <FormSection title="COOLDOWNS">
        <SettingSwitchRow settingName="educationBarEnabled" label="Show education" help={educationAndVirusHelp} />
        <SettingSwitchRow settingName="virusBarEnabled" label="Show virus coding" help={educationAndVirusHelp} />
      </FormSection>
      <hr />
      <FormSection title="STATUS CARD">
        <SettingSwitchRow
          settingName="colorCodedStatusCard"
          label="Colored status card"
          help="If active, you'll see a colored shadow under the status card depending on the actual player status color in Zendra"
        />
      </FormSection>
      <hr />
      <FormSection title="TRAVEL">
        <SettingSwitchRow
          settingName="dedicatedTravelCard"
          label="Dedicated Travel card"
          help="If active, you'll get an extra card for travel information, access to foreign stocks and notifications (reduced version of the Travel section). If inactive, you'll still have basic travel information in the Status card"
        />
      </FormSection>
      <hr />
      <FormSection title="RANKED WAR WIDGET">
        <SettingSwitchRow
          settingName="rankedWarsInProfile"
          label="Show next Ranked War"
          help="Show a mini widget in the Status card with information regarding the approaching Ranked War, including notifications. When the Ranked War is active, a scoreboard is shown. It can be clicked to access the war in Zendra."
        />
        {settings.rankedWarsInProfile && (
          <SettingSwitchRow
            settingName="rankedWarsInProfileShowTotalHours"
            isIndented
            label="Show total hours (hide days)"
            help="This will hide the days from the countdown to the ranked war and show total remaining hours instead (e.g.: you will be shown 75 hours instead of 3 days and 2 hours)"
          />
        )}
      </FormSection>
      <hr />
      <FormSection title="BARS BEHAVIOR">
        <SelectRow
          label="Life bar"
          value={settings.lifeBarOption}
          options={[
            ["ask", "Ask"],
            ["inventory", "Inventory"],
            ["faction", "Faction"],
          ]}
          onChange={(option) => settings.changeLifeBarOption(option)}
          help="Choose which medical section to open when tapping on the life bar. If 'ask' is chosen a dialog will appear every time"
        />
      </FormSection>
      <hr />
      <FormSection title="ORGANIZED CRIMES">
        <SwitchRow
          value={settings.oCrimesEnabled}
          onChange={(on) => settings.changeOCrimesEnabled(on)}
          label="Show organized crimes"
          help="Shown in the miscellaneous card and in status when the time approaches. NOTE: if you have faction API access permission, the OC calculation will be exact and include the participants' status. Otherwise, it will be calculated based on received events"
        />
      </FormSection>
      <hr />
      <FormSection title="PROPERTIES RENTAL">
        <SettingSwitchRow
          settingName="showAllRentedOutProperties"
          label="Show also rented out properties"
          help="If active, you will see all the properties you rent out to other players in the Rented Properties section in the Miscellaneous card. If inactive, you will only see the properties you rent (the ones you pay rent for)"
        />
      </FormSection>
    </>
  );
});

/**
 * Has three forms: a note if no service address is configured, the switch alone while the chart is
 * off, and the switch with the chart's options while it is on.
 */
const StatsChartSection = observer(({ chart }: { chart: ProfileOptionsPageProps["statsChart"] }) => {
  const settings = the("SettingsProvider");
  // Checked before anything else, because without an address there is nothing to download and the
  // options would have no effect.
  if (!platform().config.serviceUrls.zendrastats) {
    return (
      <FormSection title="ZENDRASTATS CHART">
        <HelpText>The configuration of this app has no address for Zendra Stats, so there is no chart.</HelpText>
      </FormSection>
    );
  }
  // The switch calls a helper instead of the provider's setter, since switching off also resets
  // the time stored for the chart's data. That reset is what makes switching off and on again work
  // as a manual update, as the help text promises. The ranges are worked out from the chart on
  // each render, and only while the chart is on.
  return (
    <FormSection title="ZENDRASTATS CHART">
      <SwitchRow
        label="Show stats chart"
        value={settings.zendraStatsChartEnabled}
        onChange={setStatsChartEnabled}
        help="Show Zendra Stats's stats chart in the Misc card. Stats are updated every 24 hours, but you can force a manual update request by tapping STATS in the chart legend. If there is an issue, you can try to force a manual update by switching this option off and back to on."
      />
      {settings.zendraStatsChartEnabled && (
        <>
          <SelectRow
            isIndented
            label="Chart type"
            value={settings.zendraStatsChartType}
            options={[
              ["line", "Line"],
              ["pie", "Pie"],
            ]}
            onChange={(type) => settings.setZendraStatsChartType(type)}
          />
          <SettingSwitchRow settingName="zendraStatsChartShowBoth" isIndented label="Show both charts" />
          <ChartRangeRow {...getAvailableChartRanges(chart)} />
          <SettingSwitchRow
            settingName="zendraStatsChartInCollapsedMiscCard"
            isIndented
            label="Show with card collapsed"
            help="Show stats chart also when the Misc card is collapsed (it is always there with the card expanded)"
          />
        </>
      )}
    </FormSection>
  );
});

/**
 * Offers the ranges that fit the data. With a single range left there is nothing to choose, so the
 * select is disabled. The note about the data appears only if there are timestamps, since without
 * them the full list is offered.
 */
const ChartRangeRow = observer(({ options, hasData }: { options: ChartRangeOption[]; hasData: boolean }) => {
  const settings = the("SettingsProvider");
  // May be a range that the present data doesn't cover, for instance one chosen when there was
  // more data.
  const storedRange = settings.zendraStatsChartRange;
  // A stored range that isn't offered is shown as the last option, without being overwritten. With
  // 12 months of data and a stored 24, the options are 3, 6, 12 and 0, so the select shows 0, "All
  // Time". With 2 months just the 3 is left and is shown. The list can't be empty, because the
  // threshold for 3 months is minus infinity.
  return (
    <SelectRow
      isIndented
      label="Chart range"
      value={options.some(([months]) => months === storedRange) ? storedRange : options.at(-1)![0]}
      options={options}
      disabled={options.length === 1}
      onChange={(months) => settings.setZendraStatsChartRange(months)}
      help={hasData && "The available range options depend on the data provided by Zendra Stats"}
    />
  );
});

/**
 * The number is what gets stored and the text is what the select shows, so choosing "100" saves
 * the number 100. Built once, as it doesn't depend on any setting.
 */
const maxShownRowsOptions = [3, 10, 25, 50, 75, 100].map((count) => [count, String(count)] as const);

const ExpandablePanelsAndMiscSections = observer(() => {
  const settings = the("SettingsProvider");
  // A plain function and not a component: it runs during this observer's render, so the setting it
  // reads is tracked and a new choice redraws the row. The union of two names limits it to
  // settings that hold a row count.
  const renderCountRow = (label: string, name: "eventsShowNumber" | "messagesShowNumber") => (
    <SelectRow
      label={label}
      value={settings[name]}
      options={maxShownRowsOptions}
      onChange={(number) => {
        // The assignment is enough to save the number, with no separate call for storing it.
        settings[name] = number;
      }}
    />
  );
  return (
    <>
      <FormSection title="EXPANDABLE PANELS">
        <HelpText>
          Choose whether you want to automatically expand or collapse certain sections. You can always toggle manually
          by tapping
        </HelpText>
        <SettingSwitchRow settingName="expandEvents" label="Expand events" />
        {renderCountRow("Events to show", "eventsShowNumber")}
        <SettingSwitchRow settingName="expandMessages" label="Expand messages" />
        {renderCountRow("Messages to show", "messagesShowNumber")}
        <SettingSwitchRow settingName="expandBasicInfo" label="Expand basic info" />
        <SettingSwitchRow settingName="expandNetworth" label="Expand networth" />
      </FormSection>
      <hr />
      <FormSection title="MISC">
        <SettingSwitchRow
          settingName="joblessWarningEnabled"
          label="Show jobless warning"
          help="If active, a warning will be shown in the Misc card if you don't have a job"
        />
        <SettingSwitchRow
          settingName="hideProfileFab"
          label="Hide navigation button"
          help="Hides the button in the Profile page's bar that provides quick navigation to City, Trades, Items, Crimes, Gym and Home"
        />
      </FormSection>
    </>
  );
});

/**
 * For text that belongs to a whole section. Text about a single row goes into that row's `help`
 * instead.
 */
const HelpText = ({ children }: { children: ReactNode }) => (
  <p className="k-help" style={{ marginTop: 4 }}>
    {children}
  </p>
);

/**
 * Cards are identified by name alone, so the names in the order must be unique. The same name is
 * the React key and the id given to the list, and the three have to match for dragging to find the
 * right row.
 */
function SortableCardRow({ name }: { name: string }) {
  const { row, handle } = useSortableRow(name, name);
  // `style` comes after the spread and would replace the one from the sorting hook, so that one is
  // merged back in. Without it the row would lose the styles that the hook sets, such as its
  // position while dragged.
  return (
    <div {...row} className="k-card k-opt" style={{ ...row.style, marginBottom: 4, paddingLeft: 12 }}>
      <span>{name}</span>
      {handle}
    </div>
  );
}

export default ProfileOptionsPage;
