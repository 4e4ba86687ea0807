/*
 * Builds two fixed strings, an HTML page and the script it loads as control.js. A button carries
 * its whole request: data-call names the address to post to and data-send holds the JSON body, so
 * one click listener in the script serves the buttons written in the page as well as those it
 * creates for players. After each post the script shows the outcome and reads the clock, the
 * players and the log again.
 */
import { fightAddress } from "./subjects/attacks.ts";

/**
 * The JSON stands inside a single-quoted attribute, so the address must hold no quotes or
 * backslashes. The seconds go in as a bare number: 0.2 gives "seconds":0.2 and the label "0.2 s".
 * The count of a million keeps the delay going through a long fight, where the other faults last
 * five calls.
 */
const drawFightDelayButton = (seconds: number) =>
  `<button data-call="fault" data-send='{"on":"${fightAddress}","seconds":${seconds},"times":1000000}'>${seconds} s</button>`;

/**
 * The ids clock, players, answer and log are filled by the script and must match the names it
 * looks up. Addresses are relative, so the style, the script and the posts resolve against the
 * page's own address. The script is deferred because its first refresh needs these elements to
 * exist.
 */
export const controlPage = `<!DOCTYPE html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>The local game's controls</title>
<link rel="stylesheet" href="style.css">
<script src="control.js" defer></script>
<body class="dark-mode">
<main>
  <h1>Controls</h1>
  <p>The game's clock: <b id="clock"></b></p>
  <p>
    <button data-call="clock" data-send='{"step":60}'>+1 minute</button>
    <button data-call="clock" data-send='{"step":600}'>+10 minutes</button>
    <button data-call="clock" data-send='{"step":3600}'>+1 hour</button>
    <button data-call="clock" data-send='{"step":28800}'>+8 hours</button>
    <button data-call="clock" data-send='{"offset":0}'>Now</button>
  </p>
  <h2>Players</h2>
  <div id="players"></div>
  <h2>Faults of the game's API</h2>
  <p>
    <button data-call="fault" data-send='{"on":"api/","answer":"error","code":9,"times":5}'>Disabled, 5 calls</button>
    <button data-call="fault" data-send='{"on":"api/","answer":"502","times":5}'>Unreachable, 5 calls</button>
    <button data-call="fault" data-send='{"on":"api/","seconds":5,"times":5}'>5 seconds slow, 5 calls</button>
    <button data-call="fault" data-send='{"on":"api/","times":0}'>None</button>
  </p>
  <h2>The game's answer to each click of a fight</h2>
  <p>
    <button data-call="fault" data-send='{"on":"${fightAddress}","times":0}'>At once</button>
    ${[0.2, 2, 4, 7].map(drawFightDelayButton).join("\n    ")}
  </p>
  <h2>Faults of the cloud</h2>
  <p>
    <button data-call="fault" data-send='{"on":"cloud/","answer":"error","status":403,"times":5}'>Refuses, 5 calls</button>
    <button data-call="fault" data-send='{"on":"cloud/","answer":"refuse","times":5}'>Away, 5 calls</button>
    <button data-call="fault" data-send='{"on":"cloud/","seconds":5,"times":5}'>5 seconds slow, 5 calls</button>
    <button data-call="fault" data-send='{"on":"cloud/","times":0}'>None</button>
  </p>
  <p><button data-call="reset" data-send="{}">Create a new world</button></p>
  <p id="answer" role="status"></p>
  <h2>Latest requests</h2>
  <pre id="log"></pre>
</main>
`;

/**
 * This is text for the browser, so a backslash is doubled to survive the outer template, and the
 * script itself joins strings with + to avoid backticks. The listener reads the clicked element
 * itself, not its parents, so a button must hold plain text only. Names and descriptions are set
 * as text and never parsed as markup. The log shows the last 40 visits, newest first, with times
 * in UTC.
 */
export const controlScript = `
const get = async (name) => (await fetch(name)).json();
const post = (name, sent) =>
  fetch(name, { method: "POST", headers: { "content-type": "application/json" }, body: JSON.stringify(sent) });
const playerChangesByLabel = {
  "Hospital, 10 min": { hospital: 600 },
  "Jail, 10 min": { jail: 600 },
  "Free": { hospital: 0, jail: 0 },
  "Fly to Mexico": { travel: "Mexico" },
  "Home": { travel: { to: "Zendra", seconds: 0 } },
  "No cooldowns": { drug: 0, medical: 0, booster: 0 },
  "A chain": { chain: { hits: 47, timeout: 170 } },
  "A hit": { chain: "hit" },
  "War now": { war: 0 },
  "Tired": { energy: 0, nerve: 0 },
  "An event": { event: "A gull has given you a sandwich" },
};
function createButton(text, call, sent) {
  const button = document.createElement("button");
  button.textContent = text;
  button.dataset.call = call;
  button.dataset.send = JSON.stringify(sent);
  return button;
}
async function refresh() {
  const [clock, { players }, { visits }] = await Promise.all([get("clock"), get("players"), get("log")]);
  document.getElementById("clock").textContent = clock.now.replace("T", " ").slice(0, 19);
  document.getElementById("players").replaceChildren(
    ...players.map((player) => {
      const row = document.createElement("p");
      const name = document.createElement("b");
      name.textContent = player.name;
      row.append(name, " (" + player.key + "): " + player.status.description + " ");
      for (const [text, change] of Object.entries(playerChangesByLabel))
        row.append(createButton(text, "player", { player: player.id, ...change }), " ");
      return row;
    }),
  );
  document.getElementById("log").textContent = visits
    .slice(-40)
    .reverse()
    .map((visit) =>
      [new Date(visit.at).toISOString().slice(11, 23), visit.status, visit.ms + " ms", visit.player ?? "-", visit.method, visit.name + visit.path].join("  "),
    )
    .join("\\n");
}
document.addEventListener("click", async ({ target }) => {
  const { call, send } = target.dataset;
  if (!call) return;
  const reply = await post(call, JSON.parse(send));
  document.getElementById("answer").textContent = reply.ok ? "Done" : (await reply.json()).error;
  await refresh();
});
void refresh();
`;
