import { mdiAlert, mdiClose, mdiFingerprint } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../../config/registry.ts";
import type { ZendraEducationModel } from "../../../models/education/zendra_education_model.ts";
import type { OwnProfileMisc } from "../../../models/profile/own_profile_misc.ts";
import { ApiCallsV1 } from "../../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { dateAt } from "../../../utils/days.ts";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { formatDollars, formatInteger } from "../../../utils/numbers.ts";
import { Card } from "../../../widgets/common/card.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { CardErrorMessage } from "../../../widgets/common/states.tsx";
import { fetchCompanyAddiction } from "../company_addiction.ts";
import { disregardCrime, fetchUserCrime, isCrimeDisregarded } from "../organized_crimes.ts";
import type { CardQuery, ProfilePageState } from "../profile_page_state.ts";
import { fetchStatsHistory } from "../stats_chart_download.ts";
import { Fact, Figure, FigureGroup } from "./facts.tsx";
import { isUnemployed } from "./job_points_dialog.tsx";
import { MiscPlaceholder, StaleMiscWarning } from "./misc_states.tsx";
import { DisregardCrimeDialog, OrganizedCrimeWidget } from "./organized_crime.tsx";
import { StatsChart } from "./stats_chart.tsx";
import { getTextColorClass } from "./timeline.tsx";

const fetchCourses: CardQuery<ZendraEducationModel> = async (_, last) => {
  const reply = last ?? (await ApiCallsV1.getEducation());
  return reply instanceof ApiError ? undefined : reply;
};

/** Shows money, education, work and organized crime. While collapsed, shows only what ends soon. */
export const MiscCard = observer(({ page }: { page: ProfilePageState }) => {
  const [open, setOpen] = useState(false);
  const settings = the("SettingsProvider");
  const { misc, profile } = page;
  const addiction = page.getQueryResult(fetchCompanyAddiction);
  const history = page.getQueryResult(fetchStatsHistory);
  const isChartShown = settings.zendraStatsChartEnabled && (open || settings.zendraStatsChartInCollapsedMiscCard);
  return (
    <Card title="Misc" isOpen={open} onToggle={() => setOpen(!open)}>
      {settings.joblessWarningEnabled && profile?.job && isUnemployed(profile.job) && (
        <p className="k-line k-orange">
          <Icon path={mdiAlert} />
          You have no job!
        </p>
      )}
      <OrganizedCrimeLine page={page} />
      {misc ? (
        <>
          <StaleMiscWarning page={page} />
          <InvestmentLine page={page} />
          <CourseLine page={page} />
          <VirusLine page={page} />
          {addiction !== null && addiction !== 0 && (
            <Fact label="Addiction:">
              <span className={getTextColorClass("red")}>{formatInteger(addiction)}</span>{" "}
              <span className="k-quiet">effectiveness at work</span>
            </Fact>
          )}
          <Rentals misc={misc} playerId={profile?.playerId ?? 0} />
          {open && <MiscDetails misc={misc} />}
        </>
      ) : (
        <MiscPlaceholder page={page} rows={2} />
      )}
      {isChartShown && history?.chart && <StatsChart page={page} />}
      {isChartShown && history?.error && <CardErrorMessage text={history.error} />}
    </Card>
  );
});

const OrganizedCrimeLine = observer(({ page }: { page: ProfilePageState }) => {
  const [isDialogOpen, setIsDialogOpen] = useState(false);
  const settings = the("SettingsProvider");
  const { organizedCrime, advisory } = page.getQueryResult(fetchUserCrime) ?? {};
  if (!settings.oCrimesEnabled) return null;
  if (organizedCrime) {
    return <OrganizedCrimeWidget crimeResponse={organizedCrime} playerId={the("UserController").playerId} />;
  }
  if (!advisory || isCrimeDisregarded(advisory)) return null;
  const { ocTime, ocNamedStatusText, ocEventsKnown, ocEventsText, ocReady, ocEventsReady } = advisory;
  const text = ocNamedStatusText || (ocEventsKnown && ocEventsText);
  if (!text) return null;
  return (
    <div className="k-line">
      <Icon path={mdiFingerprint} />
      <span className={`k-grow ${ocReady || ocEventsReady ? "k-orange" : ""}`}>{text}</span>
      {!ocNamedStatusText && (
        <IconButton path={mdiClose} size="s" label="Disregard this crime" onTap={() => setIsDialogOpen(true)} />
      )}
      {isDialogOpen && (
        <DisregardCrimeDialog disregardCallback={() => disregardCrime(ocTime)} onClose={() => setIsDialogOpen(false)} />
      )}
    </div>
  );
});

const InvestmentLine = observer(({ page }: { page: ProfilePageState }) => {
  const bank = page.misc?.money.cityBank;
  if (!bank?.amount) return null;
  // The older API version sends the seconds left instead of the end time.
  const end = dateAt(bank.until * 1000 + (bank.until < 1e9 ? page.miscFetchedAt : 0));
  return (
    <Fact label="Bank:">
      {formatDollars(bank.amount)}{" "}
      {bank.until > 0 && end > page.serverTime ? (
        <span className="k-quiet">until {page.formatTime(end)}</span>
      ) : (
        <b className={getTextColorClass("green")}>ready to collect</b>
      )}
    </Fact>
  );
});

const CourseLine = observer(({ page }: { page: ProfilePageState }) => {
  const current = page.misc?.education.current;
  const end = current && dateAt(current.until * 1000);
  return (
    <Fact label="Education:">
      {end && end > page.serverTime ? (
        <>
          {HtmlParser.fix(page.getQueryResult(fetchCourses)?.education.get(String(current.id))?.name ?? "In progress")}{" "}
          <span className="k-quiet">until {page.formatTime(end)}</span>
        </>
      ) : (
        "No course in progress"
      )}
    </Fact>
  );
});

/** Shows the virus in progress, also for players who have switched off its cooldown line. */
const VirusLine = observer(({ page: { virus, serverTime, formatTime } }: { page: ProfilePageState }) => {
  const end = virus && dateAt(virus.until * 1000);
  if (!end || end <= serverTime) return null;
  return (
    <Fact label="Virus:">
      {HtmlParser.fix(virus.item.name)} <span className="k-quiet">until {formatTime(end)}</span>
    </Fact>
  );
});

/** Lists properties that the player rents and, if the setting is on, those that they rent out. */
const Rentals = observer(({ misc, playerId }: { misc: OwnProfileMisc; playerId: number }) => {
  const showRentedOut = the("SettingsProvider").showAllRentedOutProperties;
  const rented = misc.properties.filter(
    ({ status, rentedBy }) => status?.includes("rented") && (showRentedOut || rentedBy?.id === playerId),
  );
  return rented.map(({ id, property, rentedBy, rentalPeriodRemaining }) => (
    <Fact key={id} label={rentedBy?.id === playerId ? "Rented:" : "Let:"}>
      {property?.name}{" "}
      <span className="k-quiet">
        {rentedBy?.id !== playerId && `to ${rentedBy?.name ?? "another player"}, `}
        {rentalPeriodRemaining === 1 ? "1 day" : `${rentalPeriodRemaining ?? 0} days`} left
      </span>
    </Fact>
  ));
});

function MiscDetails({ misc }: { misc: OwnProfileMisc }) {
  const { money, workstats, skills, properties } = misc;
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
  const propertyNames = properties.flatMap(({ property }) => property?.name ?? []);
  return (
    <>
      <FigureGroup title="Money">
        {moneyRows.map(
          ([name, amount]) =>
            amount != null &&
            (amount !== 0 || name === "Wallet") && (
              <Figure key={name} label={name}>
                {formatDollars(amount)}
              </Figure>
            ),
        )}
        <Figure label="Points">{formatInteger(money.points ?? 0)}</Figure>
      </FigureGroup>
      <FigureGroup title="Working stats">
        {workStatRows.map(([name, value]) => (
          <Figure key={name} label={name}>
            {formatInteger(value ?? 0)}
          </Figure>
        ))}
      </FigureGroup>
      {skills && skills.length > 0 && (
        <FigureGroup title="Skills">
          <div className="k-pairs">
            {skills.map(({ slug, name, level }) => (
              <Figure key={slug} label={name}>
                {level.toFixed(2)}
              </Figure>
            ))}
          </div>
        </FigureGroup>
      )}
      {propertyNames.length > 0 && <FigureGroup title="Properties">{propertyNames.join(", ")}</FigureGroup>}
    </>
  );
}
