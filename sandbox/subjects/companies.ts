/*
 * Gives players a company or a starter job and reports their employment in the API's old and new
 * formats, in a status icon and on a company page. The company's id and the job title are stored
 * on the player, while names and kinds are looked up in fixed tables when needed. Wages, job
 * points and parts of the effectiveness are not stored: they are derived from seeds with the
 * player's id. The order form on the company page answers with a summary and changes no stock.
 */
import { type ApiCall, GameApiError, getRequestedPlayer } from "../api_call.ts";
import { seededInteger, seededPick } from "../seeded_random.ts";
import { html } from "../site/html.ts";
import { drawButton, drawPostForm } from "../site/page.ts";
import type { Player } from "../state.ts";
import { type ApiResponse, createInitialValueGetterByOwnerName, type Subject } from "../subject.ts";
import { escapeHtml } from "../texts.ts";
import { daySeconds, getDaysSince } from "../times.ts";
import { getLastAction, getStatus } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    /** The company's id; 0 for none. */
    company: number;
    /** Position in the company, or the starter job of players without a company. */
    job: string;
    /** When the player joined the company. */
    hired: number;
    work: { manual_labor: number; intelligence: number; endurance: number };
  }
}

/** Kinds of companies, each with its name and positions. */
const companyKinds: Record<number, readonly [string, ...string[]]> = {
  1: ["Noodle Bar", "Dishwasher", "Cook", "Head Cook"],
  2: ["Toy Workshop", "Packer", "Carver", "Master Carver"],
  3: ["Bicycle Couriers", "Rider", "Dispatcher", "Route Planner"],
  4: ["Night Cinema", "Usher", "Projectionist", "Programmer"],
  5: ["Lock Shop", "Apprentice", "Locksmith", "Vault Expert"],
  6: ["Airship Line", "Porter", "Navigator", "Pilot"],
};
/**
 * Each `type` must be a key of `companyKinds`, because the lookups there assume a match.
 */
const companyList = [
  { id: 2101, type: 1, name: "Mara's Noodle Bar" },
  { id: 2102, type: 3, name: "Two Wheels Good" },
  { id: 2103, type: 5, name: "Pins & Tumblers" },
  { id: 2104, type: 6, name: "Slow Clouds" },
];
const starterJobNames = ["army", "medical", "casino", "education", "law", "grocer"] as const;

/** Company id and job of the players that can be signed in to. */
const companyIdAndJobByPlayerName: Record<string, [number, string]> = {
  MaraQuill: [2_101, "Head Cook"],
  TobiasFenn: [2_103, "Vault Expert"],
  OdetteMarsh: [0, "grocer"],
  PietNovice: [0, "none"],
  InesCalloway: [2_104, "Pilot"],
};

/**
 * Returns undefined for a player whose company id is 0 or not in the list. Callers use that as the
 * test for having no company.
 */
export function getPlayerCompany(player: Player) {
  const company = companyList.find(({ id }) => id === player.company);
  return company && { ...company, kind: companyKinds[company.type]![0] };
}

/**
 * Without a company, the stored job "grocer" gives the job "Grocer" with the position "Trainee",
 * and "none" gives "None" for both. The job must not be an empty string, since its first letter is
 * read.
 */
export function getJobJson(player: Player) {
  const company = getPlayerCompany(player);
  return company
    ? {
        job: "Employee",
        position: player.job,
        company_id: company.id,
        company_name: escapeHtml(company.name),
        company_type: company.type,
      }
    : {
        job: player.job === "none" ? "None" : player.job[0]!.toUpperCase() + player.job.slice(1),
        position: player.job === "none" ? "None" : "Trainee",
        company_id: 0,
        company_name: "None",
        company_type: 0,
      };
}

/**
 * The seeds contain the player's id and the job or company type, so both API formats show the same
 * points. The four types are the ones that occur in `companyList`. Players without a company get
 * no company points.
 */
const getJobPoints = (player: Player) => ({
  jobs: Object.fromEntries(starterJobNames.map((job) => [job, seededInteger(0, 60, "points", player.id, job)])),
  companies: player.company
    ? [1, 3, 5, 6].map((type) => ({ type, points: seededInteger(0, 240, "points", player.id, type) }))
    : [],
});

function createEmployeesResponse({ world, caller }: ApiCall): ApiResponse {
  if (!caller.company) throw new GameApiError(7);
  // The caller is part of the staff too.
  const staff = world.state.players.filter((player) => player.company === caller.company);
  return {
    company_employees: new Map(
      staff.map((player) => {
        // Stats of 10,000 manual labor and 30,000 endurance give √40,000 / 2 = 100 points, and the
        // limit is 120. Settling in gives a point for every ten days, at most 10, so 73 days give
        // 7. Addiction is subtracted, because its part is zero or negative.
        const effectivenessParts = {
          working_stats: Math.min(120, Math.round(Math.sqrt(player.work.manual_labor + player.work.endurance) / 2)),
          settled_in: Math.min(10, Math.floor(getDaysSince(world, player.hired) / 10)),
          director_education: 8,
          addiction: -seededInteger(0, 12, "addiction", player.id),
          merits: seededInteger(0, 10, "merits", player.id),
          inactivity: 0,
        };
        // Takes the parts asunder so that `total` can stand between the first three and the others
        // in the response.
        const { working_stats, settled_in, director_education, ...otherParts } = effectivenessParts;
        // Must sum the parts before `total` is added to them. Parts of 100, 7, 8, -5, 3 and 0 make
        // 113.
        const totalEffectiveness = Object.values(effectivenessParts).reduce((sum, part) => sum + part, 0);
        // The ids are the keys of a Map, which keeps the order of the staff. A plain object would
        // put such numeric keys in ascending order.
        return [
          String(player.id),
          {
            name: player.name,
            position: player.job,
            days_in_company: getDaysSince(world, player.hired),
            ...player.work,
            effectiveness: { working_stats, settled_in, director_education, total: totalEffectiveness, ...otherParts },
            last_action: getLastAction(world, player),
            status: getStatus(world, player),
            wage: seededInteger(20, 200, "wage", player.id) * 1_000,
          },
        ];
      }),
    ),
  };
}

/** Article, number in stock, number sold per day. */
const productStockAndDailySales = [
  ["Noodles", 40, 65],
  ["Broth", 90, 60],
  ["Chopsticks", 15, 125],
] as const;

/**
 * The article names serve as the names of the input fields, and the form handler reads the amounts
 * back by the same names.
 */
const drawCompanyPage = () =>
  drawPostForm(html`<table><tr><th>Article</th><th>Stock</th><th>Sold a day</th><th>Order</th></tr>
    ${productStockAndDailySales.map(
      ([name, stock, sold]) => html`<tr data-stock="${stock}" data-sold="${sold}"><td>${name}</td><td>${stock}</td>
        <td>${sold}</td><td><input name="${name}" type="number" min="0" size="4" aria-label="${name}"></td></tr>`,
    )}</table><p>${drawButton("Order", "do", "order")}</p>`);

export const companiesSubject: Subject = {
  initialPlayerValueGetters: {
    // An id of 0 in the table is a real choice, "no company", so the fallback has to use ?? and
    // not ||. Other players get one of the companies or 0 by seed.
    company: ({ id, name }) =>
      companyIdAndJobByPlayerName[name]?.[0] ?? seededPick([...companyList.map((one) => one.id), 0], "company", id),
    // Needs the player's company to be set already; otherwise the player would get a starter job
    // despite having a company. The slice drops the first element of the kind, which is its name
    // and not a position.
    job: (player) => {
      const type = getPlayerCompany(player)?.type;
      return (
        companyIdAndJobByPlayerName[player.name]?.[1] ??
        seededPick(type ? companyKinds[type]!.slice(1) : starterJobNames, "job", player.id)
      );
    },
    // Players without a company get a date as well, between 5 and 400 days ago.
    hired: ({ id }, world) => world.nowSeconds() - seededInteger(5, 400, "hired", id) * daySeconds,
    work: createInitialValueGetterByOwnerName(
      () => ({ PietNovice: { manual_labor: 5, intelligence: 5, endurance: 5 } }),
      ({ id }) => ({
        manual_labor: seededInteger(500, 90_000, "manual", id),
        intelligence: seededInteger(500, 90_000, "wits", id),
        endurance: seededInteger(500, 90_000, "endurance", id),
      }),
    ),
  },
  v1Selections: { company: { employees: createEmployeesResponse } },
  v2UserSelections: {
    job: {
      isPublic: true,
      newFormat(call) {
        const player = getRequestedPlayer(call);
        const company = getPlayerCompany(player);
        return {
          job: company
            ? {
                id: company.id,
                name: escapeHtml(company.name),
                position: player.job,
                days_in_company: getDaysSince(call.world, player.hired),
              }
            : null,
        };
      },
    },
    workstats: { newFormat: ({ caller }) => ({ workstats: caller.work }), oldFormat: ({ caller }) => caller.work },
    jobpoints: {
      // Lists the company points as rows, while the old format keys them by company type.
      newFormat: ({ caller }) => {
        const { jobs, companies } = getJobPoints(caller);
        const companyRows = companies.map(({ type, points }) => ({
          company: { id: type, name: companyKinds[type]![0] },
          points,
        }));
        return { jobpoints: { jobs, companies: companyRows } };
      },
      oldFormat: ({ caller }) => {
        const { jobs, companies } = getJobPoints(caller);
        const byType = companies.map(
          ({ type, points }) => [String(type), { name: companyKinds[type]![0], jobpoints: points }] as const,
        );
        return { jobpoints: { jobs, companies: new Map(byType) } };
      },
    },
  },
  // The description reads like "Head Cook of Mara's Noodle Bar (Noodle Bar)". Players without a
  // company have no icon here.
  getPlayerStatusIcons(_, player) {
    const company = getPlayerCompany(player);
    if (!company) return [];
    return [{ id: 27, title: "Company", description: `${player.job} of ${company.name} (${company.kind})` }];
  },
  pages: [
    {
      path: "companies.php",
      title: ({ player }) => getPlayerCompany(player)?.name ?? "Company",
      draw: drawCompanyPage,
      // Missing, empty and non-numeric amounts all count as 0, so an order of five noodles gives
      // "Ordered: 5 Noodles, 0 Broth, 0 Chopsticks."
      handleForm: (_, sentForm) =>
        `Ordered: ${productStockAndDailySales.map(([name]) => `${Number(sentForm.get(name)) || 0} ${name}`).join(", ")}.`,
    },
  ],
};
