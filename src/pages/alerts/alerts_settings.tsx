/*
 * Builds the page on which the user switches alerts on and off. The page component keeps one
 * `AlertsSettingsState`, calls its `onShown` when the page becomes visible, and chooses between
 * the sections without a cloud, the full list, an error and a loading message. Switch values come
 * from `user` in the `FirestoreHelper` instead of local state: a tap calls a method there, and the
 * observing rows redraw once the document changes. Most rows need just the name of their field,
 * while loot, retaliation and discreet alerts bring their own handling.
 */
import {
  mdiAccountGroup,
  mdiAirplane,
  mdiArrowRight,
  mdiBottleTonicPlus,
  mdiBrain,
  mdiCached,
  mdiCalendarText,
  mdiChartLine,
  mdiEmailOutline,
  mdiFlagCheckered,
  mdiFlash,
  mdiForum,
  mdiHandshake,
  mdiHeart,
  mdiHospitalBox,
  mdiIncognito,
  mdiInformationOutline,
  mdiKnifeMilitary,
  mdiMapClock,
  mdiMedicalBag,
  mdiPackageVariantClosed,
  mdiPill,
  mdiSwordCross,
  mdiWrench,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type ComponentProps, type ReactNode, useEffect, useRef, useState } from "react";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { showDialog } from "../../providers/navigation.ts";
import { switchAlertWithActivationToast } from "../../providers/notifications/alert_switch.ts";
import { requestNotificationPermissionOnce } from "../../providers/notifications/alert_toasts.ts";
import { analytics } from "../../services/analytics.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormSection, NavigationRow, SelectRow, SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { TextWithMoreButton } from "../../widgets/common/long_text.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { ErrorMessage, LoadingMessage, StaleNotice, TryAgainButton } from "../../widgets/common/status_messages.tsx";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useRetryEvery30Seconds } from "../../widgets/common/use_retries.ts";
import { DeviceNotificationsRow } from "../../widgets/notifications/device_notifications_row.tsx";
import { LocalGameLacksAlertWarning } from "../../widgets/notifications/unsupported_alert_warning.tsx";
import { AlertRow } from "./alert_row.tsx";
import { switchMethodNameByAlert } from "./switch_method_names.ts";
import "./alerts.css";
import { AlertsSettingsState, warnUserGetsNoRetalAlerts } from "./alerts_settings_state.ts";
import { ChatAlertSettings } from "./chat_alerts.tsx";
import { LiveUpdatesSection } from "./live_updates_section.tsx";
import { FlightTapActionRow, TapActionRow } from "./tap_action_row.tsx";

/** The alerts page: switches for the alert server's alerts, for chat notifications and for live updates. */
const AlertsSettings = observer(() => {
  // The initializer function runs once per mounted page. Creating the object directly in the
  // component would lose the known faction access and push address at each redraw.
  const [state] = useState(() => new AlertsSettingsState());
  const isVisible = useIsPageVisible();
  const { hasCloud } = platform().config;
  // Runs at the first display and again whenever the page becomes visible, so access rights and
  // the push address are checked anew after the user has been elsewhere. Without a cloud, just the
  // screen view is logged. `onShown` is handed over as a bare function here, to the retries and to
  // the buttons, so it must keep working when called without its object.
  useEffect(() => {
    if (!isVisible) return;
    analytics.logScreenView("alerts");
    if (hasCloud) unawaited(state.onShown, "alerts");
  }, [isVisible, state, hasCloud]);
  // Together these two values decide what the page shows. A known `user` wins even if the cloud is
  // unreachable, so the last known alerts stay visible below a notice. The full error message
  // appears if there is no `user` to show, and the loading message if neither is set yet.
  const { user, isCloudUnreachable } = the("FirestoreHelper");
  // Repeats the same request as the effect above, but stops as soon as the page is hidden or the
  // cloud answers again.
  useRetryEvery30Seconds(isVisible && isCloudUnreachable, state.onShown);
  return (
    <PageFrame
      title="Alerts"
      appBarButtons={
        <>
          <IconButton
            icon={mdiWrench}
            label="Troubleshooting"
            captionIfRoom
            onTap={() => unawaited(the("Navigation").openPage("AlertsTroubleshootingPage", {}), "troubleshooting")}
          />
          {hasCloud && (
            <IconButton
              icon={mdiInformationOutline}
              label="About alerts"
              captionIfRoom="About"
              onTap={() => showDialog("AlertsExpiryExplanation", {})}
            />
          )}
        </>
      }
      fixedContent={user && <AlertsProblemNotice state={state} />}
    >
      {!hasCloud ? (
        <SectionsWithoutCloud />
      ) : user ? (
        <AlertSections state={state} />
      ) : isCloudUnreachable ? (
        <ErrorMessage title="There was an error contacting the server!" text="Please try again later.">
          <p>
            If this problem reoccurs, please log out from Zendra API (remove you API Key in the Settings section and
            insert it again). Sorry for the inconvenience!
          </p>
          <TryAgainButton sendRequest={state.onShown} requestLogName="alerts" />
        </ErrorMessage>
      ) : (
        <LoadingMessage />
      )}
    </PageFrame>
  );
});
export default AlertsSettings;

/** Explains why the shown alerts may be out of date or can't arrive. */
const AlertsProblemNotice = observer(({ state }: { state: AlertsSettingsState }) => {
  // Comes before the check of the push address, because there is room for one notice and an
  // unreachable server is the more general problem. This notice also offers a new attempt, which
  // the other one doesn't.
  if (the("FirestoreHelper").isCloudUnreachable) {
    return (
      <StaleNotice text="The server doesn't respond. These are your alerts as last known.">
        <TryAgainButton sendRequest={state.onShown} requestLogName="alerts" />
      </StaleNotice>
    );
  }
  if (state.hasPushAddress) return null;
  // Tells a temporary state from a lasting one. With a local cloud or with `cloudPush` configured,
  // an address can still arrive, so the text says "yet". Otherwise the notice names the entry that
  // the configuration lacks.
  const { usesLocalCloud, cloudPush } = platform().config;
  const reason =
    usesLocalCloud || cloudPush
      ? "this app has no address for them yet"
      : 'the "cloud" in this app\'s configuration has no "appId"';
  return <StaleNotice text={`Alerts can't arrive: ${reason}.`} />;
});

/** What the page offers if no cloud is configured, which would send the alerts. */
const SectionsWithoutCloud = () => (
  <div className="al-page">
    <div className="al-lanes">
      <div>
        <LiveUpdatesSection />
      </div>
      <div>
        <FormSection title="ALERTS">
          <p className="al-note">
            Alerts need a server that this app doesn't have. Reminders, stakeouts and Live Updates work without it.
          </p>
          <div className="al-device">
            <DeviceNotificationsRow isHiddenWhenOn />
          </div>
        </FormSection>
        <FormSection title="STOCK MARKET">
          <StockMarketRow label="Share prices" help="Prices of all traded companies, and the value of your shares" />
        </FormSection>
      </div>
    </div>
  </div>
);

/**
 * Rendered by the page once `user` exists. The rows still read `alerts.user?.`, because the user
 * can disappear while the page is open, and a missing one then simply counts as "off". The three
 * inner divs are the lanes of the layout, so a section moves to another lane by moving its
 * element.
 */
const AlertSections = observer(({ state }: { state: AlertsSettingsState }) => {
  const alerts = the("FirestoreHelper");
  return (
    <div className="al-page">
      <div className="al-lanes">
        <div>
          <LiveUpdatesSection />
          <FormSection title="ALERTS">
            <p className="al-note">
              <TextWithMoreButton text="Alerts are automatic notifications that you only need to activate once. However, you will normally be notified earlier than with manual notifications; also, notifications might be delayed due to network status or device throttling." />
            </p>
            <div className="al-device">
              <DeviceNotificationsRow isHiddenWhenOn />
            </div>
            <AlertRow
              icon={mdiIncognito}
              title="Discreet alerts"
              onInfoTap={() => showDialog("DiscreetInfo", {})}
              value={alerts.user?.discrete === true}
              onChange={(on) => unawaited(alerts.toggleDiscreet(on), "discreet alerts")}
            />
          </FormSection>
          <FormSection title="BARS">
            <CloudAlertRow
              icon={mdiFlash}
              title="Energy full"
              help="Get notified once you reach full energy"
              field="energyNotification"
            />
            <CloudAlertRow
              icon={mdiBrain}
              title="Nerve full"
              help="Get notified once you reach full nerve"
              field="nerveNotification"
            />
            <CloudAlertRow
              icon={mdiHeart}
              title="Life full"
              help="Get notified once you reach full life"
              field="lifeNotification"
            >
              <TapActionRow
                field="lifeNotificationTapAction"
                options={[...notificationTapOptions, ["factionMain", "Faction page"]]}
              />
            </CloudAlertRow>
          </FormSection>
          <TravelAlerts />
        </div>
        <div>
          <FormSection title="HOSPITAL AND COOLDOWNS">
            <CloudAlertRow
              icon={mdiHospitalBox}
              title="Hospital admission and release"
              help="If you are offline, you'll be notified if you are hospitalized, revived or out of hospital"
              field="hospitalNotification"
            />
            <CloudAlertRow
              icon={mdiPill}
              title="Drugs cooldown"
              help="Get notified when your drugs cooldown has expired"
              field="drugsNotification"
            >
              <TapActionRow field="drugsNotificationTapAction" options={notificationTapOptions} />
            </CloudAlertRow>
            <CloudAlertRow
              icon={mdiMedicalBag}
              title="Medical cooldown"
              help="Get notified when your medical cooldown has expired"
              field="medicalNotification"
            >
              <TapActionRow field="medicalNotificationTapAction" options={notificationTapOptions} />
            </CloudAlertRow>
            <CloudAlertRow
              icon={mdiBottleTonicPlus}
              title="Booster cooldown"
              help="Get notified when your booster cooldown has expired"
              field="boosterNotification"
            >
              <TapActionRow field="boosterNotificationTapAction" options={notificationTapOptions} />
            </CloudAlertRow>
          </FormSection>
          <LootAlerts />
          <EventsSection />
        </div>
        <div>
          <FormSection title="FACTION">
            <CloudAlertRow
              icon={mdiHandshake}
              title="Faction assist messages"
              help="Receive attack assist messages manually triggered by your faction mates"
              field="factionAssistMessage"
            />
            <RetaliationAlertRow state={state} />
          </FormSection>
          <ChatAlertSettings />
          <FormSection title="FORUMS">
            <CloudAlertRow
              icon={mdiForum}
              title="Forums subscribed threads"
              help="Get notifications for new posts in threads you are subscribed to. NOTE: checks will be performed every 15 minutes to avoid excessive API load"
              needsRealCloud
              field="forumsSubscriptionsNotification"
            />
          </FormSection>
        </div>
      </div>
    </div>
  );
});

/**
 * Leaves out `value` and `onChange`, because the row derives both from `field`. A new alert
 * therefore needs an entry in `switchMethodNameByAlert` before its name is accepted here.
 */
interface CloudAlertRowProps extends Omit<ComponentProps<typeof AlertRow>, "value" | "onChange"> {
  /** The field of the user's cloud document that switches the alert on. */
  field: keyof typeof switchMethodNameByAlert;
  /** Whether no alert is sent yet because the user must first choose something below the switch, e.g. the refills. */
  isRequiredChoiceMissing?: boolean;
  /** Further settings, shown while the alert is on. */
  children?: ReactNode;
}

/**
 * Connects a field of the cloud document with the method that switches it. The method is looked up
 * by name and called directly on `alerts`, which keeps `this` intact; storing it in a variable
 * first would lose it. The remaining props go to the row as well as to the toast function, so
 * `needsRealCloud` reaches both.
 */
const CloudAlertRow = observer(({ field, isRequiredChoiceMissing, children, ...row }: CloudAlertRowProps) => {
  const alerts = the("FirestoreHelper");
  // A function instead of a value, so that `switchAlertWithActivationToast` can read the state at
  // the time it needs it. The comparison with `true` turns a missing user or field into "off".
  const isAlertOn = () => alerts.user?.[field] === true;
  // Returns false if a required choice is missing, so that `switchAlertWithActivationToast` doesn't confirm that the
  // alert is set.
  const setAlertOn = async (on: boolean) =>
    (await alerts[switchMethodNameByAlert[field]](on)) && !isRequiredChoiceMissing;
  // The title serves three purposes: as the row's text, as the alert's name in the toast and as
  // the name passed to `unawaited`. The toast function gets no separate name from the caller.
  const toggleAlert = (on: boolean) =>
    unawaited(switchAlertWithActivationToast({ ...row, name: row.title, isAlertOn, setAlertOn }, on), row.title);
  // The switch shows what the document says and not what was tapped, so it stays as it was if the
  // change fails. The children are hidden while the alert is off, but their stored settings aren't
  // touched by that.
  return (
    <AlertRow {...row} value={isAlertOn()} onChange={toggleAlert}>
      {isAlertOn() && children}
    </AlertRow>
  );
});

/**
 * Shared by the alerts for life and the cooldowns. The first entry of each pair is the value of
 * the option, the second its label. The row for life adds the faction page to a copy and leaves
 * this list unchanged.
 */
const notificationTapOptions = [
  ["app", "App"],
  ["itemsOwn", "Own items"],
  ["itemsFaction", "Faction items"],
] as const;

/** Minutes after the landing, of which the user can choose several, with their labels. */
const minutesAfterLandingOptions = [
  [5, "5 min"],
  [15, "15 min"],
  [30, "30 min"],
  [60, "1 h"],
  [360, "6 h"],
  [720, "12 h"],
  [1440, "24 h"],
] as const;

/**
 * The three alerts of this section show their extra settings just while they are on. For foreign
 * stocks, the switch below limits the alert to one country, but the items themselves are chosen on
 * the stocks page, as the help text says.
 */
const TravelAlerts = observer(() => {
  const alerts = the("FirestoreHelper");
  return (
    <FormSection title="TRAVEL">
      <CloudAlertRow
        icon={mdiAirplane}
        title="Travel"
        help="Get notified just before you arrive"
        field="travelNotification"
      >
        <FlightTapActionRow field="travelNotificationTapAction" />
      </CloudAlertRow>
      <CloudAlertRow
        icon={mdiPackageVariantClosed}
        title="Foreign stocks"
        help="Get notified whenever new stocks are put in the market abroad. NOTE: in order to activate specific stock alerts, you need to go to the stocks page (Travel section) to activate the ones you are interested in!"
        field="foreignRestockNotification"
      >
        <SwitchRow
          label="Limit to current country"
          help="If enabled, limit foreign restock alerts to the items that get restocked in the country you are currently flying to or staying in"
          value={alerts.user?.foreignRestockNotificationOnlyCurrentCountry === true}
          onChange={(on) => unawaited(alerts.changeForeignRestockNotificationOnlyCurrentCountry(on), "restocks")}
        />
      </CloudAlertRow>
      <CloudAlertRow
        icon={mdiMapClock}
        title="Abroad stay reminders"
        help="Get reminded at the intervals you choose after landing in a foreign country, so you don't forget you are sitting abroad. Reminders restart on every new trip and stop automatically once you return to Zendra"
        needsRealCloud
        field="abroadStayNotification"
      >
        <AbroadStayOptions />
      </CloudAlertRow>
    </FormSection>
  );
});

/**
 * Several intervals can be chosen at once, so these are toggle buttons and not a select row. A tap
 * sends the opposite of the current choice together with the minutes. With 15 and 60 chosen, a tap
 * on "1 h" sends false and 60, and a tap on "30 min" sends true and 30. The document then decides
 * which buttons look pressed.
 */
const AbroadStayOptions = observer(() => {
  const alerts = the("FirestoreHelper");
  // If the user or the list is missing, no button is pressed.
  const selectedMinutes = alerts.user?.abroadStayIntervals ?? [];
  return (
    <>
      <p className="al-note">Pick the intervals you want to be reminded at:</p>
      <p className="al-picks">
        {minutesAfterLandingOptions.map(([minutes, text]) => (
          <button
            key={minutes}
            type="button"
            className="k-tap"
            aria-pressed={selectedMinutes.includes(minutes)}
            onClick={() =>
              unawaited(alerts.setAbroadStayIntervals(!selectedMinutes.includes(minutes), minutes), "abroad stay")
            }
          >
            {text}
          </button>
        ))}
      </p>
      <SwitchRow
        label="Include hospital stays"
        help="If enabled, reminders keep firing while you are hospitalised abroad. If disabled, reminders pause during hospital stays and resume once you are out"
        value={alerts.user?.abroadStayIncludeHospital === true}
        onChange={(on) => unawaited(alerts.setAbroadStayIncludeHospital(on), "abroad stay")}
      />
    </>
  );
});

/** Seconds between the alert and the loot level or attack that it announces, with their labels. */
const lootLeadTimeOptions = [
  [180, "3 minutes"],
  [360, "6 minutes"],
  [600, "10 minutes"],
] as const;

/**
 * Returns the lead time stored in the cloud document, or the default if it is missing or not among the options. Both
 * are in seconds.
 */
const getLeadTimeSecondsOrDefault = (seconds: number | null | undefined, defaultSeconds: number) =>
  lootLeadTimeOptions.find(([choice]) => choice === seconds)?.[0] ?? defaultSeconds;

/**
 * The loot alert has no field that is on or off: it counts as on while at least one entry is in
 * `lootAlerts`. That is why it uses `AlertRow` directly, while the Loot Rangers alert has a field
 * and uses `CloudAlertRow`.
 */
const LootAlerts = observer(() => {
  const alerts = the("FirestoreHelper");
  // The empty object lets the destructuring work without a user. A lead time that isn't among the
  // options falls back to the default of its row: a stored 600 is shown as "10 minutes", but 200
  // becomes 360 for loot and 180 for Loot Rangers. This affects just the display, and the document
  // keeps its value until the user selects another.
  const { lootAlerts = [], lootAlertAheadSeconds, lootRangersAheadSeconds } = alerts.user ?? {};
  // Ignores the new position of the switch, because a tap opens the dialog in both directions. The
  // switch moves when the choice made there fills or empties the list, so closing the dialog
  // without a change leaves it as it was.
  const openLootDialog = () => {
    requestNotificationPermissionOnce();
    showDialog("LootAlertsDialog", {});
  };
  return (
    <FormSection title="LOOT">
      <AlertRow
        icon={mdiKnifeMilitary}
        title="Loot"
        help="Get notified when an NPC is about to reach level 4 or 5"
        needsRealCloud
        value={lootAlerts.length > 0}
        onChange={openLootDialog}
      >
        {lootAlerts.length > 0 && (
          <SelectRow
            label="Loot alert lead time"
            value={getLeadTimeSecondsOrDefault(lootAlertAheadSeconds, 360)}
            options={lootLeadTimeOptions}
            onChange={(seconds) => unawaited(alerts.setLootAlertAheadSeconds(seconds), "loot")}
          />
        )}
      </AlertRow>
      <CloudAlertRow
        icon={mdiAccountGroup}
        title="Loot Rangers attack"
        help="Get notified shortly before a Loot Ranger attack is about to take place, including attack order"
        needsRealCloud
        onInfoTap={() => showDialog("LootRangersExplanationDialog", {})}
        field="lootRangersNotification"
      >
        <SelectRow
          label="Loot Rangers lead time"
          value={getLeadTimeSecondsOrDefault(lootRangersAheadSeconds, 180)}
          options={lootLeadTimeOptions}
          onChange={(seconds) => unawaited(alerts.setLootRangersAheadSeconds(seconds), "loot")}
        />
      </CloudAlertRow>
    </FormSection>
  );
});

/**
 * Eight full hours, from 16 + 0 = 16 to 16 + 7 = 23, labelled "16:00 ZCT" to "23:00 ZCT". The
 * select row below falls back to 22 if no hour is stored, so 22 has to remain in this range.
 */
const refillHourOptions = Array.from({ length: 8 }, (_, n) => [16 + n, `${16 + n}:00 ZCT`] as const);

/** Alerts for races, messages, the game's events, refills and the stock market. */
const EventsSection = observer(() => {
  const alerts = the("FirestoreHelper");
  // True for a loaded user with an empty list. Without a user the comparison is `undefined === 0`,
  // so no warning appears before the choice is known. While it is true, switching the alert on
  // still changes the document, but the confirming toast is held back and the row for choosing
  // refills shows a hint. Choosing "Energy" makes the length 1 and ends both.
  const hasNoRefillsChosen = alerts.user?.refillsRequested.length === 0;
  return (
    <FormSection title="EVENTS">
      <CloudAlertRow
        icon={mdiFlagCheckered}
        title="Racing"
        help="Get notified when you cross the finish line"
        field="racingNotification"
      />
      <CloudAlertRow
        icon={mdiEmailOutline}
        title="Messages"
        help="Get notified when you receive new messages"
        field="messagesNotification"
      />
      <CloudAlertRow
        icon={mdiCalendarText}
        title="Events"
        help="Get notified when you receive new events"
        field="eventsNotification"
      >
        <NavigationRow
          label="Filter out events"
          openPage={() => the("Navigation").openDialog("EventsFilterDialog", {})}
        />
      </CloudAlertRow>
      <CloudAlertRow
        icon={mdiCached}
        title="Refills"
        help="Get notified if you still have unused refills"
        needsRealCloud
        field="refillsNotification"
        isRequiredChoiceMissing={hasNoRefillsChosen}
      >
        <SelectRow
          label="Time"
          value={alerts.user?.refillsTime ?? 22}
          options={refillHourOptions}
          onChange={(hour) => unawaited(alerts.setRefillTime(hour), "refills")}
        />
        <NavigationRow
          label="Choose refills"
          help={hasNoRefillsChosen && <span className="k-orange">Nothing chosen yet, so no alert will be sent.</span>}
          openPage={() => the("Navigation").openDialog("RefillsRequestedDialog", {})}
        />
      </CloudAlertRow>
      <StockMarketRow
        label="Stock market gain/loss"
        help={
          <>
            Configure price gain/loss alerts for any traded company
            <LocalGameLacksAlertWarning />
          </>
        }
      />
    </FormSection>
  );
});

/** Row that opens the page with the prices of all shares and their alerts. */
const StockMarketRow = ({ label, help }: { label: string; help: ReactNode }) => (
  <div className="al-row">
    <div className="al-line k-whole">
      <Icon path={mdiChartLine} />
      <span>
        {label}
        <small>{help}</small>
      </span>
      <IconButton
        icon={mdiArrowRight}
        label={label}
        onTap={() => unawaited(the("Navigation").openPage("StockMarketAlertsPage", {}), "stock market")}
      />
    </div>
  </div>
);

/**
 * Handled apart from the other alerts, because switching it depends on the user's faction access,
 * which `state` checks and which may lead to a toast. Both further settings appear just if the
 * alert is on and the access is "granted", since they concern the target list and the use of the
 * user's key for the faction.
 */
const RetaliationAlertRow = observer(({ state }: { state: AlertsSettingsState }) => {
  const alerts = the("FirestoreHelper");
  // The two options are kept in different places. Whether a single target opens the browser is a
  // setting of the app, while the donor option is a field of the cloud document. The setter is
  // bound where it is passed on, because it would otherwise be called without its object.
  const settings = the("SettingsProvider");
  // Stays null while the options aren't rendered, so every use has to allow for that.
  const optionsRef = useRef<HTMLDivElement>(null);
  const { factionAccess } = state;
  // Has the same form as the object that `CloudAlertRow` builds, so both kinds of rows share the
  // switching and its toast. The setter is passed without its object and must therefore be bound
  // to `state`.
  const retaliationAlert = {
    name: "Retaliation",
    needsRealCloud: true,
    isAlertOn: () => alerts.user?.retalsNotification === true,
    setAlertOn: state.setRetaliationAlertOrShowToast,
  };
  const isRetaliationAlertOn = retaliationAlert.isAlertOn();
  // Scrolls to the new options after a successful change, as they may open below the visible part
  // of the page. With "nearest", nothing moves if they are already in view. After switching off,
  // or without faction access, there is no element to scroll to and the optional call does
  // nothing.
  const toggleRetaliation = async (on: boolean) => {
    if (await switchAlertWithActivationToast(retaliationAlert, on))
      optionsRef.current?.scrollIntoView({ behavior: "smooth", block: "nearest" });
  };
  const toggleDonor = (on: boolean) => {
    // Shown just when the option is switched on, since from then on the user's key serves the
    // faction while the user gets no retaliation alerts. It doesn't ask for consent: the change is
    // sent right after it.
    if (on) warnUserGetsNoRetalAlerts();
    unawaited(alerts.toggleRetaliationDonor(on), "retaliation");
  };
  // During the check, the switch is disabled just while the alert is off, because switching it on
  // needs the result. An alert that is already on can be switched off at any time. The info button
  // is green for "granted" and orange for everything else, including a check that is still
  // running.
  return (
    <AlertRow
      icon={mdiSwordCross}
      title="Retaliation"
      help="Get notified whenever it is possible to initiate a retaliation attack."
      needsRealCloud
      infoButtonColorClass={factionAccess === "granted" ? "k-green" : "k-orange"}
      onInfoTap={() => showDialog("RetalsGeneralExplanation", { factionAccess })}
      value={isRetaliationAlertOn}
      disabled={!isRetaliationAlertOn && factionAccess === "checking"}
      onChange={(on) => unawaited(toggleRetaliation(on), "retaliation")}
    >
      {isRetaliationAlertOn && factionAccess === "granted" && (
        <div ref={optionsRef}>
          <SwitchRow
            label="Single target opens browser"
            onInfoTap={() => showDialog("RetalsNotificationTapExplanation", {})}
            value={settings.singleRetaliationOpensBrowser}
            onChange={settings.setSingleRetaliationOpensBrowser.bind(settings)}
          />
          <SwitchRow
            label="Only as API permission donor"
            onInfoTap={() => showDialog("ShareKeyWithoutRetalAlertsExplanation", {})}
            value={alerts.user?.retalsNotificationDonor === true}
            onChange={toggleDonor}
          />
        </div>
      )}
    </AlertRow>
  );
});
