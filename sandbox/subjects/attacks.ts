/*
 * Simulates fights between players: the attack page, the outcome, and the lists of attacks that
 * the API returns. Each click on the page sends the number of hits so far, and the last click
 * compares both players' stats, records the attack and puts the loser into hospital. Recorded
 * attacks are kept in the world's `attacks`, which starts with generated ones. Faction lists also
 * get attacks that are derived from other players' hospital stays at each request and never
 * stored. Both kinds go through the same function, which calculates respect and hides stealthed
 * attackers.
 */
import {
  type ApiCall,
  getRequestedLimitOrDefault,
  requireOwnFactionWithAccess,
  requireOwnPlayer,
  toKeyedObject,
} from "../api_call.ts";
import {
  requireNumber,
  requirePlayerByIdOrName,
  toFieldsOrEmpty,
  type UncheckedJsonFields,
} from "../control_fields.ts";
import { getNamedPlayersAndRivals } from "../population.ts";
import { getSeededRandomNumber, seededInteger, seededPick } from "../seeded_random.ts";
import { type Html, html } from "../site/html.ts";
import { drawButton, drawPlayerLink, getPlayerFromQuery, type PageDefinition, type PageRequest } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { ApiResponse, Subject } from "../subject.ts";
import { escapeHtml } from "../texts.ts";
import { minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getBar, setBar } from "./bars.ts";
import { addChainHit } from "./chain.ts";
import { addEvent, getPlayerLinkHtml } from "./events.ts";
import { getTotalStats } from "./gym.ts";
import { getHospitalizedByHtml, getStatus, getStatusCauses, getUnableToActReason, homeCity } from "./status.ts";
import { getAllWars } from "./wars.ts";

/**
 * Merges the list into the shared game state. `createInitialAttacks` supplies its first value.
 */
declare module "../state.ts" {
  interface LocalGameState {
    attacks: Attack[];
  }
}

/**
 * One fight, with the two players as ids. Respect isn't stored but calculated from these fields
 * for each response, so a later change of the defender's level also changes the respect of old
 * attacks.
 */
interface Attack {
  id: number;
  started: number;
  ended: number;
  attacker: number;
  defender: number;
  /**
   * "Attacked", "Mugged" and "Hospitalized" count as won and bring respect; other results bring
   * none.
   */
  result: string;
  /**
   * Hides the attacker in API responses from callers outside the attacker's faction.
   */
  stealthed: boolean;
  /** The attack's number in the faction's chain; 0 if it belongs to none. */
  chain: number;
  /**
   * Whether the two factions were at war when the attack was recorded; it doubles the respect.
   */
  war: boolean;
  /**
   * Factor for the respect, from 1 to 3 with two decimals.
   */
  fairFight: number;
  /**
   * Multiplies the respect by 1.25.
   */
  abroad: boolean;
}

/** Returns attacks of the last two days for a new world. */
function createInitialAttacks(world: World): Attack[] {
  const { mara, friends, rivals, foe } = getNamedPlayersAndRivals(world);
  // "Hospitalized" is listed twice so that it has two of the eight places and comes up more often.
  const attackResults = ["Attacked", "Mugged", "Hospitalized", "Hospitalized", "Lost", "Stalemate", "Escape", "Assist"];
  return Array.from({ length: 90 }, (_, n) => {
    // Decides who attacks whom: somewhat more than half of the attacks are meant to come from our
    // side.
    const isOurAttack = getSeededRandomNumber("ours", n) < 0.55;
    // Every fourth attack involves `mara`, so her own list is well filled whatever the seeds give.
    const ownPlayer = n % 4 === 0 ? mara : seededPick(friends, "own", n);
    // Every ninth attack, starting with the first, is against or by `foe`.
    const opponent = n % 9 === 0 ? foe : seededPick(rivals, "other", n);
    // One attack every 31 minutes, oldest first. The last (n = 89) ended 5 minutes ago, the first
    // (n = 0) 5 + 89 * 31 = 2,764 minutes ago, which is about 46 hours.
    const endedAt = world.nowSeconds() - 5 * minuteSeconds - (89 - n) * 31 * minuteSeconds;
    // Only opponents' attacks can be stealthed, and only our own have a chain number, which runs
    // from 1 to 30 with `n` and leaves gaps where an opponent attacked.
    return {
      id: world.createId(),
      started: endedAt - seededInteger(8, 90, "fight", n),
      ended: endedAt,
      attacker: isOurAttack ? ownPlayer.id : opponent.id,
      defender: isOurAttack ? opponent.id : ownPlayer.id,
      result: seededPick(attackResults, "result", n),
      stealthed: !isOurAttack && getSeededRandomNumber("stealth", n) < 0.3,
      chain: isOurAttack ? (n % 30) + 1 : 0,
      war: false,
      fairFight: seededInteger(100, 300, "fair", n) / 100,
      abroad: getSeededRandomNumber("abroad", n) < 0.1,
    };
  });
}

/** Returns the respect for an attack and its modifiers. The app can calculate the target's level from them. */
function calculateRespectAndModifiers(world: World, attack: Attack) {
  // All modifiers are factors, so 1 means no effect. The chain's bonus grows by 0.01 per hit and
  // stops at 2: hit 25 gives 1.25, hit 100 and later ones give 2.
  const modifiers = {
    fair_fight: attack.fairFight,
    war: attack.war ? 2 : 1,
    retaliation: 1,
    group_attack: 1,
    overseas: attack.abroad ? 1.25 : 1,
    chain_bonus: 1 + Math.min(attack.chain, 100) / 100,
    warlord_bonus: 1,
  };
  const isWon = ["Attacked", "Mugged", "Hospitalized"].includes(attack.result);
  // Grows evenly with the defender's level: 1 at level 1, 1.5 at level 100. A defender who isn't
  // found counts as level 1.
  const baseRespect = ((world.getPlayer(attack.defender)?.level ?? 1) + 197) / 198;
  const totalModifier = Object.values(modifiers).reduce((product, modifier) => product * modifier, 1);
  // Rounded to four decimals. A win against level 100 with fair fight 2, a war and chain hit 10
  // gives 1.5 * 2 * 2 * 1.1 = 6.6; a mugging under the same conditions gives 6.6 * 0.75 = 4.95.
  const respect = isWon
    ? Math.round(baseRespect * totalModifier * (attack.result === "Mugged" ? 0.75 : 1) * 10_000) / 10_000
    : 0;
  return { modifiers, respect };
}

/**
 * Expects a list that is already limited to what the caller may see. It sorts a copy by end time,
 * keeps the newest up to the requested limit, and leaves the given array unchanged, which matters
 * where that array comes from the world's state.
 */
function createAttacksResponse(call: ApiCall, list: Attack[]): ApiResponse {
  const { world, caller } = call;
  // Oldest first, so that the app can't rely on the latest attack being the first.
  const latestAttacks = list.toSorted((a, b) => a.ended - b.ended).slice(-getRequestedLimitOrDefault(call));
  // Builds the four fields of one side, such as `attacker_id` and `attacker_name`. A hidden player
  // has an empty string in all of them, including the faction's id, whereas an unknown player has
  // faction 0.
  const createPlayerFields = (player: Player | undefined, role: string, hidden: boolean): ApiResponse => ({
    [`${role}_id`]: hidden ? "" : (player?.id ?? ""),
    [`${role}_name`]: hidden ? "" : (player?.name ?? ""),
    [`${role}_faction`]: hidden ? "" : (player?.faction ?? 0),
    [`${role}_factionname`]: hidden ? "" : escapeHtml(world.getFaction(player?.faction ?? 0)?.name ?? ""),
  });
  return {
    attacks: toKeyedObject(
      latestAttacks,
      ({ id }) => id,
      (attack) => {
        const { modifiers, respect } = calculateRespectAndModifiers(world, attack);
        const attacker = world.getPlayer(attack.attacker);
        // Members of the attacker's faction still see who it was. An attacker who can't be found
        // is hidden as well if the attack was stealthed.
        const isAttackerHidden = attack.stealthed && attacker !== caller && attacker?.faction !== caller.faction;
        // `code` is derived from the id, so an attack has the same one in each response. The
        // hexadecimal number is filled up on the left with "a" to 16 characters: id 1 gives
        // "aaaaaaaa9e3779b1". `respect_loss` is a quarter of the respect, rounded to two decimals:
        // 6.6 gives 1.65.
        return {
          code: (attack.id * 2_654_435_761).toString(16).padStart(16, "a"),
          timestamp_started: attack.started,
          timestamp_ended: attack.ended,
          ...createPlayerFields(attacker, "attacker", isAttackerHidden),
          ...createPlayerFields(world.getPlayer(attack.defender), "defender", false),
          result: attack.result,
          stealthed: attack.stealthed ? 1 : 0,
          respect,
          chain: attack.chain,
          raid: 0,
          ranked_war: attack.war ? 1 : 0,
          respect_gain: respect,
          respect_loss: Math.round(respect * 25) / 100,
          modifiers,
        };
      },
    ),
  };
}

/**
 * True if one war has both players' factions among its sides, has already started and has no end
 * set.
 */
const arePlayersAtWar = (world: World, player: Player, opponent: Player) =>
  getAllWars(world).some(({ sides, start, end }) => {
    // Both factions must be in the same war; being in two different wars doesn't count.
    const ids = sides.map((side) => side.faction.id);
    return start <= world.nowSeconds() && !end && ids.includes(player.faction) && ids.includes(opponent.faction);
  });

/** Returns attacks that didn't come from a user's action, but from the daily routine of the other players. */
function getAttacksBetweenSimulatedPlayers(world: World): Attack[] {
  // Gives at most one attack per defender, derived from the current hospital stay. The seeds
  // consist of the defender's id and the time of the beating, so repeated requests show the same
  // attack with the same values although it isn't stored.
  return world.state.players.flatMap((player, index) => {
    // Leaves out players without a faction, because only factions' lists show these attacks.
    const hospital = player.faction === 0 ? undefined : getStatusCauses(world, player).hospital;
    // The defaults cover players who aren't in hospital or are there for another reason than a
    // beating.
    const { by = 0, at: ended = 0 } = hospital?.beaten ?? {};
    const attacker = world.getPlayer(by);
    // An empty array adds nothing to the result of `flatMap`, so players without a known attacker
    // are left out.
    if (!attacker) return [];
    // In the id, each minute has a block of 1,000 numbers and the player's index is the place in
    // it: minute remainder 12 and index 3 give 1,012,003. This keeps ids apart while the index is
    // below 1,000; the blocks repeat after 4,000 minutes.
    return {
      // The attack's id, which is smaller than the ids of players' own attacks.
      id: 1_000_000 + (Math.floor(ended / minuteSeconds) % 4_000) * 1_000 + index,
      started: ended - seededInteger(8, 90, "fight", player.id, ended),
      ended,
      attacker: by,
      defender: player.id,
      result: "Hospitalized",
      stealthed: getSeededRandomNumber("stealth", player.id, ended) < 0.2,
      chain: 0,
      war: arePlayersAtWar(world, attacker, player),
      fairFight: seededInteger(100, 300, "fair", player.id, ended) / 100,
      abroad: false,
    };
  });
}

/** Records a fight in both factions' lists and puts the loser into hospital. */
function recordAttackAndHospitalizeLoser(
  world: World,
  player: Player,
  target: Player,
  won: boolean,
  hospitalSeconds = 45 * minuteSeconds,
) {
  // One reading of the clock serves the attack's times and the hospital stay, so they fit together
  // exactly.
  const now = world.nowSeconds();
  const faction = world.getFaction(player.faction);
  // Calling `addChainHit` counts the hit, so it must run once per won attack and not at all for a
  // lost one. Without a win or a faction, the attack gets chain number 0.
  const chainHitCount = won && faction ? addChainHit(world, faction) : 0;
  // The fight has no duration: it starts and ends now. `fairFight` is 1 plus the target's share of
  // the attacker's stats, kept between 1 and 3: 3,000 against 2,000 gives 2.5, and a target with
  // twice the attacker's stats or more gives 3.
  world.state.attacks.push({
    id: world.createId(),
    started: now,
    ended: now,
    attacker: player.id,
    defender: target.id,
    result: won ? "Hospitalized" : "Lost",
    stealthed: false,
    chain: chainHitCount,
    war: arePlayersAtWar(world, player, target),
    fairFight: Math.round(Math.min(3, Math.max(1, 1 + getTotalStats(target) / getTotalStats(player))) * 100) / 100,
    abroad: false,
  });
  // The event goes to the target whether the attack was won or lost; the attacker gets none here.
  addEvent(world, target, `${getPlayerLinkHtml(player)} attacked ${won ? "and hospitalized you" : "you and lost"}`);
  // A lost attack puts the attacker into hospital, so the roles swap and the hospital text names
  // the target.
  const [winner, loser] = won ? [player, target] : [target, player];
  const hospital = { until: now + hospitalSeconds, place: homeCity, details: getHospitalizedByHtml(winner) };
  // Replaces the loser's stored causes as a whole instead of adding to them. The flag is true for
  // players with an empty key, who can't be signed in to.
  loser.storedStatusCauses = { hospital, isOnlyForHospitalStay: !loser.key };
}

const energyPerAttack = 25;

/** Returns why the player can't attack the target at the moment, or undefined if they can. */
function getUnableToAttackReason(world: World, player: Player, target: Player): string | undefined {
  // The first reason found is the one shown: the player's own state comes before the target's, and
  // energy comes last.
  const blockedReason = getUnableToActReason(world, player);
  if (blockedReason) return blockedReason;
  if (target === player) return "You can't attack yourself.";
  const { state, description } = getStatus(world, target);
  // Any other state than "Okay" rules the target out, so a player whom an attack has just put into
  // hospital can't be attacked again until the stay is over.
  if (state !== "Okay") return `${target.name} can't be attacked: ${description}.`;
  // Exactly 25 energy is enough.
  const hasEnergy = getBar(world, player, "energy").current >= energyPerAttack;
  return hasEnergy ? undefined : `You need ${energyPerAttack} energy to attack.`;
}

/** Carries out an attack and returns its result. */
function attack(world: World, player: Player, target: Player): string {
  // The energy is spent whether the attack is won or lost. This doesn't check that there is
  // enough; `getUnableToAttackReason` must have been asked before.
  setBar(world, player, "energy", getBar(world, player, "energy").current - energyPerAttack);
  const strengthRatio = getTotalStats(player) / getTotalStats(target);
  // The ratio has to exceed a threshold that starts at 0.8 and rises with the random number. A
  // number of 0.25 gives 0.9, so a ratio of 0.95 wins, while 0.5 gives 1 and it loses. The time is
  // part of the seed, so a later attack on the same target can end differently.
  const won = strengthRatio > 0.8 + getSeededRandomNumber("fight", player.id, target.id, world.nowSeconds()) * 0.4;
  recordAttackAndHospitalizeLoser(world, player, target, won);
  return won ? `You won. ${target.name} needs a doctor.` : `You lost against ${target.name}.`;
}

/** Address to which the attack page sends each click of a fight. */
export const fightAddress = "loader.php?sid=attackData";
/** Number of clicks in a fight after "Start fight". */
export const hitsPerFight = 2;

/** Draws the part of the attack page that changes with each click. `hitCount`: the target's hits so far. */
function drawFight(world: World, target: Player, nextStep: Html, hitCount = 0) {
  const { current, maximum } = getBar(world, target, "life");
  const { state, description } = getStatus(world, target);
  // Only the display goes down; the target's life bar isn't changed. With 900 life it shows 900,
  // 600 and 300 for 0, 1 and 2 hits. The `+ 1` keeps it above 0 until the outcome is known, and a
  // target in hospital shows 0.
  const life = state === "Hospital" ? 0 : Math.round(current * (1 - hitCount / (hitsPerFight + 1)));
  return html`
    <p><meter value="${life}" max="${maximum}"></meter> ${life} / ${maximum} life</p>
    <p>${description}</p>
    ${nextStep}`;
}
function drawAttackPage(request: PageRequest) {
  const target = getPlayerFromQuery(request);
  if (!target) return html`<p>There is no such player.</p>`;
  // The script replaces the content of the `data-fight` element with each response, so the button
  // must be inside it. The address carries the target's id, and the first button sends 0 hits.
  return html`<p>${drawPlayerLink(target)}, level ${target.level}</p>
    <div data-fight="${fightAddress}&user2ID=${target.id}">${drawFight(request.world, target, drawButton("Start fight", "hits", 0))}</div>`;
}

/** Responds to a click in a fight. The last one carries out the attack. */
function continueFight(request: PageRequest, form: URLSearchParams) {
  // The count of hits travels in the buttons: "Start fight" sends 0 and gets a button with 1, that
  // one gets a button with 2, and 2 equals `hitsPerFight` and carries out the attack.
  const { world, player } = request;
  const target = getPlayerFromQuery(request);
  if (!target) return html`<p>There is no such player.</p>`;
  const hitCount = Number(form.get("hits"));
  // Shows a text in place of the next button, which ends the fight on the page.
  const drawResult = (text: string) =>
    drawFight(world, target, html`<p class="note" role="status">${text}</p>`, hitCount);
  // Checked at each click and not just at the start, because the target's state or the player's
  // energy can change during the fight.
  const blockedReason = getUnableToAttackReason(world, player, target);
  if (blockedReason) return drawResult(blockedReason);
  // `attack` runs before `drawResult` draws, so the life and description already show the target's
  // state after the fight.
  if (hitCount === hitsPerFight) return drawResult(attack(world, player, target));
  // Nothing has been spent or recorded up to here, so a fight that the player leaves before the
  // last click has no effect.
  return drawFight(world, target, drawButton("Attack", "hits", hitCount + 1), hitCount);
}

/** Sends each click of a fight to the game and shows its response in the same document. */
const fightScript = `
document.addEventListener("click", ({ target }) => {
  const fight = target.closest("[data-fight]");
  if (!fight || target.name !== "hits") return;
  // The game responds to one click at a time.
  target.disabled = true;
  ajaxWrapper({
    url: fight.dataset.fight,
    type: "POST",
    data: "hits=" + target.value,
    oncomplete: ({ responseText }) => (fight.innerHTML = responseText),
    onerror: () => (target.disabled = false),
  });
});`;

/**
 * The same page is available at several addresses. `sid` goes into the pattern as it is, so it
 * must not contain characters with a special meaning in regular expressions. The target's id must
 * consist of digits.
 */
const defineAttackPage = (path: string, sid: string): PageDefinition => ({
  path,
  queryPatterns: { sid: new RegExp(`^${sid}$`), user2ID: /^\d+$/ },
  title: "Attacking",
  draw: drawAttackPage,
});

/**
 * Connects the functions above to the API, the website and the control page. The three attack
 * pages differ only in their address; their clicks all go to the one route for `attackData`.
 */
export const attacksSubject: Subject = {
  initialLocalGameValueGetters: { attacks: (_, world) => createInitialAttacks(world) },
  v1Selections: {
    user: {
      attacks(call) {
        const { id } = requireOwnPlayer(call);
        // Only recorded attacks. Those derived from hospital stays appear in the faction's list
        // alone.
        const { attacks } = call.world.state;
        return createAttacksResponse(
          call,
          attacks.filter(({ attacker, defender }) => attacker === id || defender === id),
        );
      },
    },
    faction: {
      attacks(call) {
        const { id } = requireOwnFactionWithAccess(call);
        // Goes by the player's present faction, so the attacks of someone who changes factions
        // move to the new faction's list.
        const isOurPlayer = (player: number) => call.world.getPlayer(player)?.faction === id;
        // Builds a new array, so the derived attacks don't get into the world's state.
        const all = [...call.world.state.attacks, ...getAttacksBetweenSimulatedPlayers(call.world)];
        return createAttacksResponse(
          call,
          all.filter(({ attacker, defender }) => isOurPlayer(attacker) || isOurPlayer(defender)),
        );
      },
    },
  },
  pages: [
    defineAttackPage("loader.php", "attack"),
    defineAttackPage("page.php", "attack"),
    defineAttackPage("loader2.php", "getInAttack"),
  ],
  ajaxRoutes: [{ path: "loader.php", queryPatterns: { sid: /^attackData$/ }, respondWithHtmlOrJson: continueFight }],
  siteWideScript: fightScript,
  playerPropertySetters: {
    /** Lets another player put this one into hospital: the attacker's name or id, or `{ by, seconds }`. */
    hit(world, player, value) {
      // A plain name or id becomes `{ by: value }`. Null also has the type "object" and therefore
      // goes through `toFieldsOrEmpty`.
      const sentData: UncheckedJsonFields = typeof value === "object" ? toFieldsOrEmpty(value) : { by: value };
      const { by, seconds = 45 * minuteSeconds } = sentData;
      // The other player is passed as the attacker and this one as the target, with the win fixed.
      // The attack is recorded and counts for the attacker's chain like a real one, but costs no
      // energy and skips the checks. `{ by: 12, seconds: 60 }` gives a stay of one minute.
      recordAttackAndHospitalizeLoser(
        world,
        requirePlayerByIdOrName(world, by),
        player,
        true,
        requireNumber(seconds, "seconds"),
      );
    },
  },
};
