// ==UserScript==
// @name         Custom Gym Ratios
// @version      1.0.0
// @description  Marks the stat that is furthest behind the ratio that you want
// @match        *://www.zendra.localhost:*/gym.php*
// @grant        GM_getValue
// @grant        GM_setValue
// @run-at       document-end
// ==/UserScript==

// The wanted ratios in percent. Change them here or with the button on the page.
const wanted = GM_getValue("gymRatios", { strength: 25, defense: 25, speed: 25, dexterity: 25 });
const rows = [...document.querySelectorAll("main form p")].flatMap((row) => {
  const [, stat, value] = /(\w+): ([\d,]+)/.exec(row.textContent) ?? [];
  return stat in wanted ? [{ row, stat, value: Number(value.replaceAll(",", "")) }] : [];
});
const total = rows.reduce((sum, { value }) => sum + value, 0);
const lacking = ({ stat, value }) => wanted[stat] - (100 * value) / total;

for (const one of rows) {
  const note = document.createElement("small");
  note.className = "gym-ratio";
  note.textContent = ` ${((100 * one.value) / total).toFixed(1)} % of ${wanted[one.stat]} %`;
  one.row.append(note);
}
const next = rows.sort((a, b) => lacking(b) - lacking(a))[0];
if (next) next.row.style.outline = "2px solid #d8b35a";

const change = document.createElement("button");
change.textContent = "Change ratios";
change.onclick = () => {
  const answer = prompt("Strength, defense, speed, dexterity in percent", Object.values(wanted).join(", "));
  const numbers = (answer ?? "").split(",").map(Number);
  if (numbers.length !== 4 || numbers.some((number) => !(number >= 0))) return;
  const [strength, defense, speed, dexterity] = numbers;
  GM_setValue("gymRatios", { strength, defense, speed, dexterity });
  location.reload();
};
document.querySelector("main").append(change);
