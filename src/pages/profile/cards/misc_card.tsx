/*
 * Renders the profile page's collapsible card of slowly changing personal data. The card reads the
 * page's fetched misc value and picks between the detail lines and a loading or error state. The
 * organized crime line and the stats chart come from polled queries of their own, so they can show
 * while that value is missing. The bank, course and virus lines read the page again and compare an
 * end time with its server time to choose their text or hide. The rental lines and the expanded
 * part get the loaded value as a prop, so they need it to exist first.
 */
import { mdiAlert, mdiClose, mdiFingerprint } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../../config/registry.ts";
import type { ZendraEducationModel } from "../../../models/education/zendra_education_model.ts";
import type { OwnProfileMisc } from "../../../models/profile/own_profile_misc.ts";
import { ApiCallsV1 } from "../../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { msToClampedDate } from "../../../utils/days.ts";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { formatDollars, formatInteger } from "../../../utils/numbers.ts";
import { TitledCard } from "../../../widgets/common/card.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { CardErrorMessage } from "../../../widgets/common/status_messages.tsx";
import { fetchAddictionPenalty } from "../company_addiction.ts";
import { disregardCrime, fetchUserCrime, isCrimeDisregarded } from "../organized_crimes.ts";
import type { CardQueryFunction, ProfilePageState } from "../profile_page_state.ts";
import { fetchStatsHistoryForCards } from "../stats_chart_download.ts";
import { isUnemployed } from "./job_points_dialog.tsx";
import { LabeledNumber, LabeledNumberGroup, LabeledRow } from "./labeled_rows.tsx";
import { MiscLoadingOrError, MissingOrStaleDataError } from "./missing_or_stale_data.tsx";
import { DisregardCrimeDialog, OrganizedCrimeWidget } from "./organized_crime.tsx";
import { StatsChart } from "./stats_chart.tsx";
import { getTextColorClassIfEnabled } from "./timeline.tsx";

/**
 * Returns the earlier response unchanged when there is one, so a request is made only while no
 * course list is at hand. An ApiError becomes undefined, so that an error is not passed on as if
 * it were a course list.
 */
const fetchCourses: CardQueryFunction<ZendraEducationModel> = async (_, lastResponse) => {
  const coursesResponse = lastResponse ?? (await ApiCallsV1.getEducation());
  return coursesResponse instanceof ApiError ? undefined : coursesResponse;
};

/**
 * Shows the organized crime, bank investment, education, virus and rentals. When open, it also shows money, working
 * stats, skills and properties.
 */
export const MiscCard = observer(({ page }: { page: ProfilePageState }) => {
  const [isCardOpen, setIsCardOpen] = useState(false);
  const settings = the("SettingsProvider");
  const { profile } = page;
  const miscProfile = page.miscProfile.value;
  // Both null and 0 hide the addiction row below; another number is shown as it is, with its sign.
  const companyAddiction = page.pollQueryAndGetLastResult(fetchAddictionPenalty);
  // Polled even while the chart is hidden, because the call does not depend on the settings
  // checked next.
  const statsHistory = page.pollQueryAndGetLastResult(fetchStatsHistoryForCards);
  // The chart's own setting must be on in either state of the card. With the setting for the
  // collapsed card off, the chart appears only when the card is opened; with it on, toggling the
  // card makes no difference to the chart.
  const isChartShown = settings.zendraStatsChartEnabled && (isCardOpen || settings.zendraStatsChartInCollapsedMiscCard);
  // A stale value still counts as loaded: its details stay visible below the error line, and the
  // placeholder is used only when there is no value at all.
  return (
    <TitledCard title="Misc" isOpen={isCardOpen} onToggle={() => setIsCardOpen(!isCardOpen)}>
      {settings.joblessWarningEnabled && profile?.job && isUnemployed(profile.job) && (
        <p className="k-line k-orange">
          <Icon path={mdiAlert} />
          You have no job!
        </p>
      )}
      <OrganizedCrimeLine page={page} />
      {miscProfile ? (
        <>
          <MissingOrStaleDataError data={page.miscProfile} />
          <BankInvestmentLine page={page} />
          <CourseLine page={page} />
          <VirusLine page={page} />
          {companyAddiction !== null && companyAddiction !== 0 && (
            <LabeledRow label="Addiction:">
              <span className={getTextColorClassIfEnabled("red")}>{formatInteger(companyAddiction)}</span>{" "}
              <span className="k-quiet">effectiveness at work</span>
            </LabeledRow>
          )}
          <RentalLines misc={miscProfile} playerId={profile?.playerId ?? 0} />
          {isCardOpen && <ExpandedMiscDetails misc={miscProfile} />}
        </>
      ) : (
        <MiscLoadingOrError page={page} rows={2} />
      )}
      {isChartShown && statsHistory?.chart && <StatsChart page={page} />}
      {isChartShown && statsHistory?.errorMessage && <CardErrorMessage text={statsHistory.errorMessage} />}
    </TitledCard>
  );
});

const OrganizedCrimeLine = observer(({ page }: { page: ProfilePageState }) => {
  // React needs the same hooks in each render, so this state must stay above the early returns.
  const [isDialogOpen, setIsDialogOpen] = useState(false);
  const settings = the("SettingsProvider");
  // The empty object stands in until the query has a result. Both fields are then undefined, and
  // the line renders nothing.
  const { newSystemCrimeResponse, oldSystemStatus } = page.pollQueryAndGetLastResult(fetchUserCrime) ?? {};
  if (!settings.oCrimesEnabled) return null;
  // A response of the new system takes precedence, so the old status is not looked at when both
  // are present.
  if (newSystemCrimeResponse) {
    return <OrganizedCrimeWidget crimeResponse={newSystemCrimeResponse} playerId={the("UserController").playerId} />;
  }
  if (!oldSystemStatus || isCrimeDisregarded(oldSystemStatus)) return null;
  const { ocTime, ocNameAndStatusText, ocEventsKnown, ocEventsText, ocReadyInCrimeList, ocReadyAccordingToEvents } =
    oldSystemStatus;
  // The crime's name and status win over the text from events, which is used only if ocEventsKnown
  // is set. The close button below tests the same field, so a crime can be disregarded only when
  // its text comes from events.
  const text = ocNameAndStatusText || (ocEventsKnown && ocEventsText);
  if (!text) return null;
  return (
    <div className="k-line">
      <Icon path={mdiFingerprint} />
      <span className={`k-grow ${ocReadyInCrimeList || ocReadyAccordingToEvents ? "k-orange" : ""}`}>{text}</span>
      {!ocNameAndStatusText && (
        <IconButton icon={mdiClose} iconSize="s" label="Disregard this crime" onTap={() => setIsDialogOpen(true)} />
      )}
      {isDialogOpen && (
        <DisregardCrimeDialog disregardCallback={() => disregardCrime(ocTime)} onClose={() => setIsDialogOpen(false)} />
      )}
    </div>
  );
});

/**
 * Renders nothing for a missing or zero amount. Example for the end time: an `until` of 86,400 is
 * below 1e9, so it counts as seconds left and gives the fetch time plus one day. An `until` of
 * 1,700,000,000 is already a point in time and is only multiplied by 1000.
 */
const BankInvestmentLine = observer(({ page }: { page: ProfilePageState }) => {
  const cityBankInvestment = page.miscProfile.value?.money.cityBank;
  if (!cityBankInvestment?.amount) return null;
  // Converts `until` to a time if it holds the seconds left, as in responses of the older API version.
  const investmentEnd = msToClampedDate(
    cityBankInvestment.until * 1000 + (cityBankInvestment.until < 1e9 ? page.miscProfile.fetchedAt : 0),
  );
  // The test for `until` above 0 is needed because the conversion turns 0 into the fetch time
  // itself. Without the test, a finished investment would depend on how that time compares with
  // the server time.
  return (
    <LabeledRow label="Bank:">
      {formatDollars(cityBankInvestment.amount)}{" "}
      {cityBankInvestment.until > 0 && investmentEnd > page.serverTime ? (
        <span className="k-quiet">until {page.formatTime(investmentEnd)}</span>
      ) : (
        <b className={getTextColorClassIfEnabled("green")}>ready to collect</b>
      )}
    </LabeledRow>
  );
});

const CourseLine = observer(({ page }: { page: ProfilePageState }) => {
  const currentCourse = page.miscProfile.value?.education.current;
  // The API value is in seconds and the date needs milliseconds. Without a current course the
  // result stays falsy, which leads to the same text as a course that has ended.
  const courseEnd = currentCourse && msToClampedDate(currentCourse.until * 1000);
  // The course list is polled only in the branch for a running course, so no request for it starts
  // here otherwise. Its keys are strings, hence the conversion of the id. While the list or the
  // name is missing, "In progress" takes its place.
  return (
    <LabeledRow label="Education:">
      {courseEnd && courseEnd > page.serverTime ? (
        <>
          {HtmlParser.fix(
            page.pollQueryAndGetLastResult(fetchCourses)?.education.get(String(currentCourse.id))?.name ??
              "In progress",
          )}{" "}
          <span className="k-quiet">until {page.formatTime(courseEnd)}</span>
        </>
      ) : (
        "No course in progress"
      )}
    </LabeledRow>
  );
});

/** Shows the virus in progress, even if the setting for its line in the Cooldowns card is off. */
const VirusLine = observer(({ page: { virus, serverTime, formatTime } }: { page: ProfilePageState }) => {
  // Seconds are turned into milliseconds here too; without a virus the value stays falsy and the
  // next check hides the line.
  const virusEnd = virus && msToClampedDate(virus.until * 1000);
  if (!virusEnd || virusEnd <= serverTime) return null;
  return (
    <LabeledRow label="Virus:">
      {HtmlParser.fix(virus.item.name)} <span className="k-quiet">until {formatTime(virusEnd)}</span>
    </LabeledRow>
  );
});

/** Lists properties that the user rents and, if the setting is on, those that they rent out. */
const RentalLines = observer(({ misc, playerId }: { misc: OwnProfileMisc; playerId: number }) => {
  const showRentedOut = the("SettingsProvider").showAllRentedOutProperties;
  // With the setting off, the renter must be the player. With it on, rented properties pass
  // whoever rents them, even if the renter is unknown; such a property is labeled "Let:" and
  // described as let to "another player".
  const rentedProperties = misc.properties.filter(
    ({ status, rentedBy }) => status?.includes("rented") && (showRentedOut || rentedBy?.id === playerId),
  );
  // A missing remaining period is shown as "0 days left", and exactly 1 gets the singular.
  return rentedProperties.map(({ id, property, rentedBy, rentalPeriodRemaining }) => (
    <LabeledRow key={id} label={rentedBy?.id === playerId ? "Rented:" : "Let:"}>
      {property?.name}{" "}
      <span className="k-quiet">
        {rentedBy?.id !== playerId && `to ${rentedBy?.name ?? "another player"}, `}
        {rentalPeriodRemaining === 1 ? "1 day" : `${rentalPeriodRemaining ?? 0} days`} left
      </span>
    </LabeledRow>
  ));
});

/**
 * Expects loaded data and is mounted only while the card is open.
 */
function ExpandedMiscDetails({ misc }: { misc: OwnProfileMisc }) {
  const { money, workstats, skills, properties } = misc;
  // Amounts that are null or undefined are left out below, and so are zeros except for the wallet.
  // Example: a wallet of 0 and a vault of 0 give one row, for the wallet. The names serve as React
  // keys and must stay unique; "Wallet" is also compared as text, so renaming it here alone would
  // hide an empty wallet.
  const moneyRows: [string, number | null | undefined][] = [
    ["Wallet", money.wallet],
    ["Vault", money.vault],
    ["Cayman bank", money.caymanBank],
    ["Faction", money.faction?.money],
    ["Company", money.company],
  ];
  const workStatRows: [string, number | null][] = [
    ["Manual labor", workstats.manualLabor],
    ["Intelligence", workstats.intelligence],
    ["Endurance", workstats.endurance],
  ];
  // An empty array adds nothing to the result of flatMap, so properties without a name are dropped
  // instead of leaving gaps between the commas.
  const propertyNames = properties.flatMap(({ property }) => property?.name ?? []);
  return (
    <>
      <LabeledNumberGroup title="Money">
        {moneyRows.map(
          ([name, amount]) =>
            amount != null &&
            (amount !== 0 || name === "Wallet") && (
              <LabeledNumber key={name} label={name}>
                {formatDollars(amount)}
              </LabeledNumber>
            ),
        )}
        <LabeledNumber label="Points">{formatInteger(money.points ?? 0)}</LabeledNumber>
      </LabeledNumberGroup>
      <LabeledNumberGroup title="Working stats">
        {workStatRows.map(([name, value]) => (
          <LabeledNumber key={name} label={name}>
            {formatInteger(value ?? 0)}
          </LabeledNumber>
        ))}
      </LabeledNumberGroup>
      {skills && skills.length > 0 && (
        <LabeledNumberGroup title="Skills">
          <div className="k-pairs">
            {skills.map(({ slug, name, level }) => (
              <LabeledNumber key={slug} label={name}>
                {level.toFixed(2)}
              </LabeledNumber>
            ))}
          </div>
        </LabeledNumberGroup>
      )}
      {propertyNames.length > 0 && (
        <LabeledNumberGroup title="Properties">{propertyNames.join(", ")}</LabeledNumberGroup>
      )}
    </>
  );
}
