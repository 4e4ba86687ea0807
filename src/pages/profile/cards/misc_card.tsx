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
import { dollars, grouped } from "../../../utils/numbers.ts";
import { Card } from "../../../widgets/common/card.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { CardProblem } from "../../../widgets/common/states.tsx";
import { companyAddiction } from "../company_addiction.ts";
import { disregard, isDisregarded, ownCrime } from "../organized_crimes.ts";
import type { ProfilePageState, Question } from "../profile_page_state.ts";
import { statsHistory } from "../stats_chart_download.ts";
import { Fact, Figure, Figures } from "./facts.tsx";
import { isUnemployed } from "./job_points_dialog.tsx";
import { MiscAge, MiscPending } from "./misc_age.tsx";
import { DisregardCrimeDialog, OrganizedCrimeWidget } from "./organized_crime.tsx";
import { StatsChart } from "./stats_chart.tsx";
import { textTone } from "./timeline.tsx";

const courses: Question<ZendraEducationModel> = async (_, last) => {
  const reply = last ?? (await ApiCallsV1.getEducation());
  return reply instanceof ApiError ? undefined : reply;
};

/** Money, courses, work and crime: folded, what runs out; open, all of it. */
export const MiscCard = observer(({ page }: { page: ProfilePageState }) => {
  const [open, setOpen] = useState(false);
  const settings = the("SettingsProvider");
  const { misc, profile } = page;
  const addiction = page.answer(companyAddiction);
  const history = page.answer(statsHistory);
  const showsChart = settings.zendraStatsChartEnabled && (open || settings.zendraStatsChartInCollapsedMiscCard);
  return (
    <Card title="Misc" open={open} onToggle={() => setOpen(!open)}>
      {settings.joblessWarningEnabled && profile?.job && isUnemployed(profile.job) && (
        <p className="k-line k-orange">
          <Icon path={mdiAlert} />
          You have no job!
        </p>
      )}
      <Crime page={page} />
      {misc ? (
        <>
          <MiscAge page={page} />
          <Bank page={page} />
          <Course page={page} />
          <Virus page={page} />
          {addiction !== null && addiction !== 0 && (
            <Fact label="Addiction:">
              <span className={textTone("red")}>{grouped(addiction)}</span>{" "}
              <span className="k-quiet">effectiveness at work</span>
            </Fact>
          )}
          <Rentals misc={misc} playerId={profile?.playerId ?? 0} />
          {open && <Possessions misc={misc} />}
        </>
      ) : (
        <MiscPending page={page} rows={2} />
      )}
      {showsChart && history?.chart && <StatsChart page={page} />}
      {showsChart && history?.error && <CardProblem text={history.error} />}
    </Card>
  );
});

const Crime = observer(({ page }: { page: ProfilePageState }) => {
  const [asking, setAsking] = useState(false);
  const settings = the("SettingsProvider");
  const { organizedCrime, advisory } = page.answer(ownCrime) ?? {};
  if (!settings.oCrimesEnabled) return null;
  if (organizedCrime) {
    return <OrganizedCrimeWidget crimeResponse={organizedCrime} playerId={the("UserController").playerId} />;
  }
  if (!advisory || isDisregarded(advisory)) return null;
  const { ocTime, ocNamedStatusText, ocEventsKnown, ocEventsText, ocReady, ocEventsReady } = advisory;
  const text = ocNamedStatusText || (ocEventsKnown && ocEventsText);
  if (!text) return null;
  return (
    <div className="k-line">
      <Icon path={mdiFingerprint} />
      <span className={`k-grow ${ocReady || ocEventsReady ? "k-orange" : ""}`}>{text}</span>
      {!ocNamedStatusText && (
        <IconButton path={mdiClose} size="s" label="Disregard this crime" onTap={() => setAsking(true)} />
      )}
      {asking && <DisregardCrimeDialog disregardCallback={() => disregard(ocTime)} onClose={() => setAsking(false)} />}
    </div>
  );
});

const Bank = observer(({ page }: { page: ProfilePageState }) => {
  const bank = page.misc?.money.cityBank;
  if (!bank?.amount) return null;
  // The older reply tells the seconds left in place of the end.
  const end = dateAt(bank.until * 1000 + (bank.until < 1e9 ? page.miscAt : 0));
  return (
    <Fact label="Bank:">
      {dollars(bank.amount)}{" "}
      {bank.until > 0 && end > page.serverTime ? (
        <span className="k-quiet">until {page.timeText(end)}</span>
      ) : (
        <b className={textTone("green")}>ready to collect</b>
      )}
    </Fact>
  );
});

const Course = observer(({ page }: { page: ProfilePageState }) => {
  const current = page.misc?.education.current;
  const end = current && dateAt(current.until * 1000);
  return (
    <Fact label="Education:">
      {end && end > page.serverTime ? (
        <>
          {HtmlParser.fix(page.answer(courses)?.education.get(String(current.id))?.name ?? "In progress")}{" "}
          <span className="k-quiet">until {page.timeText(end)}</span>
        </>
      ) : (
        "No course in progress"
      )}
    </Fact>
  );
});

/** Also for players who don't want it among their cooldowns. */
const Virus = observer(({ page: { virus, serverTime, timeText } }: { page: ProfilePageState }) => {
  const end = virus && dateAt(virus.until * 1000);
  if (!end || end <= serverTime) return null;
  return (
    <Fact label="Virus:">
      {HtmlParser.fix(virus.item.name)} <span className="k-quiet">until {timeText(end)}</span>
    </Fact>
  );
});

/** Homes that the player pays rent for and, if they like, those that they let. */
const Rentals = observer(({ misc, playerId }: { misc: OwnProfileMisc; playerId: number }) => {
  const all = the("SettingsProvider").showAllRentedOutProperties;
  const rented = misc.properties.filter(
    ({ status, rentedBy }) => status?.includes("rented") && (all || rentedBy?.id === playerId),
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

function Possessions({ misc }: { misc: OwnProfileMisc }) {
  const { money, workstats, skills, properties } = misc;
  const purse: [string, number | null | undefined][] = [
    ["Wallet", money.wallet],
    ["Vault", money.vault],
    ["Cayman bank", money.caymanBank],
    ["Faction", money.faction?.money],
    ["Company", money.company],
  ];
  const work: [string, number | null][] = [
    ["Manual labor", workstats.manualLabor],
    ["Intelligence", workstats.intelligence],
    ["Endurance", workstats.endurance],
  ];
  const homes = properties.flatMap(({ property }) => property?.name ?? []);
  return (
    <>
      <Figures title="Money">
        {purse.map(
          ([name, amount]) =>
            amount != null &&
            (amount !== 0 || name === "Wallet") && (
              <Figure key={name} label={name}>
                {dollars(amount)}
              </Figure>
            ),
        )}
        <Figure label="Points">{grouped(money.points ?? 0)}</Figure>
      </Figures>
      <Figures title="Working stats">
        {work.map(([name, value]) => (
          <Figure key={name} label={name}>
            {grouped(value ?? 0)}
          </Figure>
        ))}
      </Figures>
      {skills && skills.length > 0 && (
        <Figures title="Skills">
          <div className="k-pairs">
            {skills.map(({ slug, name, level }) => (
              <Figure key={slug} label={name}>
                {level.toFixed(2)}
              </Figure>
            ))}
          </div>
        </Figures>
      )}
      {homes.length > 0 && <Figures title="Properties">{homes.join(", ")}</Figures>}
    </>
  );
}
