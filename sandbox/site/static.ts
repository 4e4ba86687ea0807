/**
 * Holds the style sheet and two browser scripts for the site's pages as plain strings. The style
 * sheet takes its colours from custom properties on the root element, and the dark set replaces
 * the light one while a direct child of the root has the class `dark-mode`. The theme script sets
 * that class on the body from the mode in `localStorage`, so the body must exist when it runs; a
 * `storage` event carries a change to other open tabs. The common script defines `ajaxWrapper` for
 * other scripts and gives elements their behaviour through `data-` attributes.
 */
export const styleSheet = `
:root {
  color-scheme: light; --page: #f4f2ec; --text: #2e2c26; --quiet: #66635a; --edge: #d5d1c5; --link: #1f5f88;
  --header: #fffefb; --gold: #856212; --gold-line: #b58a2c; --panel: #e9e6dc; --field: #fff; --note: #fbf1cf;
  --button: #f0e4c0; --button-edge: #c0a660; --button-text: #4a3a10;
}
:root:has(> .dark-mode) {
  color-scheme: dark; --page: #1b1b19; --text: #e9e6dc; --quiet: #a3a198; --edge: #3a3a36; --link: #9ec6e0;
  --header: #11110f; --gold: #d8b35a; --gold-line: #d8b35a; --panel: #24241f; --field: #262622; --note: #3a3420;
  --button: #35301f; --button-edge: #6a6040; --button-text: #f3e7c3;
}
* { box-sizing: border-box; }
body { margin: 0; background: var(--page); color: var(--text); font: 15px/1.45 Verdana, "DejaVu Sans", sans-serif; }
header { display: flex; flex-wrap: wrap; gap: 4px 14px; align-items: center; justify-content: space-between; padding: 8px 12px; background: var(--header); border-bottom: 2px solid var(--gold-line); }
.header-wrapper-top { flex: 1; padding: 8px 0; }
.mark { font-weight: 700; letter-spacing: 3px; color: var(--gold); text-decoration: none; }
nav { display: flex; gap: 10px; font-size: 14px; order: 1; flex-basis: 100%; overflow-x: auto; }
nav a { padding: 8px 0; text-decoration: none; }
nav.neighbours { flex-wrap: wrap; gap: 0; margin-bottom: 10px; }
.neighbours a { width: 50%; }
a { color: var(--link); }
aside { max-width: 780px; margin: 0 auto; padding: 0 12px 12px; font-size: 13px; }
aside p { margin: 4px 0; padding: 4px 6px; }
main { max-width: 780px; margin: 0 auto; padding: 12px; }
h4 { margin: 4px 0 12px; font-size: 19px; border-bottom: 1px solid var(--edge); padding-bottom: 6px; }
h5 { margin: 16px 0 6px; font-size: 14px; color: var(--gold); }
ul { list-style: none; margin: 0; padding: 0; }
li { display: flex; flex-wrap: wrap; gap: 4px 10px; align-items: center; padding: 8px 0; border-bottom: 1px solid var(--edge); }
.events li { display: block; }
li span, summary span, dt { color: var(--quiet); font-size: 13px; }
.boxes { display: flex; gap: 8px; margin: 8px 0; }
.boxes li { flex: 1; display: block; border: 1px solid var(--edge); border-radius: 4px; padding: 8px; }
.boxes b { display: block; }
dl { display: grid; grid-template-columns: 110px 1fr; gap: 6px 8px; margin: 12px 0; }
dd { margin: 0; }
table { width: 100%; border-collapse: collapse; font-size: 13px; }
th, td { text-align: left; padding: 6px 4px; border-bottom: 1px solid var(--edge); }
button, .button { display: inline-block; min-height: 36px; padding: 7px 14px; border: 1px solid var(--button-edge); border-radius: 4px; background: var(--button); color: var(--button-text); font: inherit; text-decoration: none; cursor: pointer; }
input, select, textarea { display: block; width: 100%; min-height: 36px; margin-top: 4px; padding: 6px 8px; border: 1px solid var(--edge); border-radius: 4px; background: var(--field); color: inherit; font: inherit; }
.button[aria-current] { border-color: var(--gold); background: none; color: var(--gold); font-weight: 700; }
.choice { display: flex; gap: 10px; align-items: center; margin: 0; padding: 8px 0; border-bottom: 1px solid var(--edge); }
.choice span { flex: 1; }
.choice span::first-letter { text-transform: uppercase; }
:where(main p, main form) > button:not(:last-child) { margin: 0 6px 6px 0; }
.choice button { order: 1; margin: 0; }
:is(ul, #trade-container) + form, form + button, main > form > input + button { margin-top: 10px; }
@media (min-width: 800px) { nav { order: 0; flex: 1; } }
li form, header form { margin: 0; }
meter { width: 45%; height: 12px; }
.bar span { display: inline-block; width: 70px; text-transform: capitalize; }
.status { border-left: 4px solid #5fa55a; padding: 6px 10px; background: var(--panel); }
.status.red { border-color: #c7483c; }
.status.blue { border-color: #4a90c2; }
.street { display: grid; grid-template-columns: 1fr 1fr; column-gap: 12px; }
#map { position: relative; height: 260px; background: var(--panel); border-radius: 4px; }
.note { padding: 10px 12px; background: var(--note); border: 1px solid var(--gold-line); border-radius: 4px; }
.unread { font-weight: 700; }
summary { padding: 10px 0; border-bottom: 1px solid var(--edge); cursor: pointer; }
.museum img { border-radius: 3px; }
.item-desc, .item.sell { display: flex; flex-wrap: wrap; align-items: center; gap: 6px 10px; padding: 8px 0; border-bottom: 1px solid var(--edge); }
.item-desc .desc, .item.sell li:first-child { flex: 1; }
.item-desc form, .item___b1, .no-mods { display: flex; align-items: center; gap: 8px; }
.item___b1, .no-mods { padding: 8px 0; border-bottom: 1px solid var(--edge); }
:is(.item___b1, .no-mods) > :first-child { flex: 1; }
:is(.item-desc, .sell, .item___b1, .no-mods) input { width: 76px; margin: 0; }
.item.sell li { border: 0; padding: 0; }
.crimes-list .item { color: var(--gold); }
.crimes-list > li { display: block; }
:is(.details-wrap, .plans-wrap) ul > li { padding: 4px; border: 0; }
:is(.details-wrap li > ul, .plans-list > ul) { display: flex; width: 100%; }
.crimes-list .member { flex: 1; }
.crimes-list .level, .crimes-list :is(.stat, .act) { width: 60px; }
.row___s1, .itemsHeader___s1 { display: flex; align-items: center; gap: 4px; width: 100%; font-size: 13px; }
:is(.row___s1, .itemsHeader___s1) > :is(span, div) { width: 68px; }
:is(.row___s1, .itemsHeader___s1) > :nth-child(2) { flex: 1; }
.itemsHeader___s1 > :first-child { width: 36px; }
.itemsHeader___s1 > :last-child { width: 100px; }
.row___s1 button { padding: 2px; min-height: 40px; min-width: 36px; }
[class*=buyPanel___s1] input { width: 90px; }
[class*=buyPanel___s1], .show-item-info, #travel-home-panel, .add-items, .new-thread, .thread { display: none; }
.open > [class*=buyPanel___s1], .known > .show-item-info, .open:is(#travel-home-panel, .add-items, .new-thread, .thread) { display: block; }
.airspaceScene___a1 { height: 160px; margin-bottom: 12px; overflow: hidden; border-radius: 4px; background: #4a90c2; }
.airspaceScene___a1 i { display: block; width: 70px; height: 14px; margin-top: 70px; border-radius: 50%; background: #fff; animation: fly 9s linear infinite; }
@keyframes fly { from { translate: -80px; } to { translate: 800px; } }
@media (min-width: 700px) { [class*=buyPanel___s1] { display: block; } .basket { visibility: hidden; } }
:is(.users-list, .bounties-list) > li > :first-child { flex: 1 0 60%; }
:is(.users-list, .bounties-list) > li > a:not(:first-child) { padding: 8px 4px; }
.users-list .name { color: inherit; font-size: inherit; }
.users-list .time, .bounties-list [class^=user-] { flex: 1 0 auto; }
@media (min-width: 700px) { :is(.users-list, .bounties-list) > li > :first-child { flex-basis: 40%; } }
.vault-trans-list > li { flex-wrap: nowrap; }
.vault-trans-list .date { width: 76px; }
.vault-trans-list .user { flex: 1; }
.vault-trans-list ul { width: 110px; text-align: right; }
.vault-trans-list ul li { display: block; padding: 0; border: 0; }
#trade-container { display: grid; grid-template-columns: 1fr 1fr; gap: 12px; margin-top: 20px; }
#trade-container li:empty { display: none; }
.title-black { padding: 6px 10px; background: var(--panel); font-weight: 700; }
.log { grid-column: 1 / -1; }
pre { overflow-x: auto; font-size: 12px; }
.items > li { min-height: 66px; }
.actions-wrap { display: flex; gap: 8px; margin-left: auto; }
.bonuses-wrap li { display: inline; border: 0; padding: 0 6px 0 0; }
.grid .items { display: flex; flex-wrap: wrap; gap: 8px; }
.grid :is(.actions-wrap, .bonuses-wrap) { display: none; }
`;

/**
 * Applies the light or dark theme before the page is painted. Until the player chooses one, the site follows
 * `prefers-color-scheme`.
 */
export const themeScript = `
function showMode() {
  const mode = localStorage.getItem("mode") ?? (matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light");
  document.body.classList.toggle("dark-mode", mode === "dark");
}
addEventListener("onChangeZendraMode", ({ detail }) => {
  localStorage.setItem("mode", detail.checked ? "dark" : "light");
  showMode();
});
addEventListener("storage", showMode);
showMode();
`;

/**
 * Click and input listeners sit on `document`, so they also work for content that `loadPart`
 * inserts later. Backslashes are doubled because this is a template literal: `\\d` reaches the
 * browser as `\d`. `oncomplete` also runs for responses with an error status, while `onerror` is
 * for requests that got no response. In amount fields, "2.5k" gives 2.5 * 1,000 and becomes
 * "2,500", but "1.5" stays as typed because a decimal point needs a unit. The header's timer
 * starts only on pages with `user-money` and skips hidden tabs. `data-late` is a template's delay
 * in milliseconds.
 */
export const commonPageScript = `
// Sets a cookie whose value the app's tools must repeat as "rfcv" in their requests, as on the real website.
if (!/rfc_v=/.test(document.cookie)) document.cookie = "rfc_v=" + Math.random().toString(36).slice(2) + "; path=/";
// Sends a request to the website, as the scripts of the game's web pages do.
function ajaxWrapper({ url, type = "GET", data, oncomplete, onerror }) {
  const request = new XMLHttpRequest();
  request.open(type, url);
  if (data) request.setRequestHeader("content-type", "application/x-www-form-urlencoded");
  request.onload = () => oncomplete?.(request);
  request.onerror = () => onerror?.(request);
  request.send(data);
}
// Elements with "data-part" load their content from that address. A click on "data-turn" loads another address there.
function loadPart(part, url) {
  part.innerHTML = "<img src=images/v2/main/ajax-loader.gif alt=Loading>";
  ajaxWrapper({ url, oncomplete: ({ responseText }) => (part.innerHTML = responseText) });
}
for (const part of document.querySelectorAll("[data-part]")) loadPart(part, part.dataset.part);
document.addEventListener("click", (event) => {
  const turn = event.target.closest("[data-turn]");
  if (!turn) return;
  loadPart(turn.closest("[data-part]"), turn.dataset.turn);
});
document.addEventListener("click", ({ target }) => {
  const { alert: text, confirm: question } = target.dataset;
  if (text) alert(text);
  if (question) target.textContent = confirm(question) ? "Cancelled for ever" : "Saved at the last moment";
});
// Opens a message for "#/p=read&ID=12", and the form for a new one for "#/p=compose&XID=34".
function openMessageFromHash() {
  const hashParameters = new URLSearchParams(location.hash.replace(/^#\\/?/, ""));
  const isToRead = hashParameters.get("p") === "read";
  const message = isToRead && document.getElementById("message" + hashParameters.get("ID"));
  if (message) {
    message.open = true;
    message.scrollIntoView();
  }
  const receiverInput = hashParameters.get("p") === "compose" && document.querySelector("input[name=to]");
  if (receiverInput) {
    receiverInput.value = hashParameters.get("XID");
    receiverInput.scrollIntoView();
  }
}
addEventListener("hashchange", openMessageFromHash);
openMessageFromHash();
// Writes out amounts while the player types: "5k" becomes "5,000".
const amountUnits = { k: 1e3, m: 1e6, b: 1e9 };
document.addEventListener("input", ({ target }) => {
  if (!("amount" in target.dataset)) return;
  const typedText = target.value.replaceAll(",", "").toLowerCase();
  if (!/^(\\d+|[\\d.]+[kmb])$/.test(typedText)) return;
  const amount = Math.round(parseFloat(typedText) * (amountUnits[typedText.at(-1)] ?? 1));
  target.value = amount.toLocaleString("en-US");
});
// Updates the header's figures every few seconds. This changes the document only if a figure has changed.
const moneyElement = document.getElementById("user-money");
async function refreshHeader() {
  if (document.visibilityState !== "visible") return;
  const reply = await fetch("header.php").catch(() => undefined);
  // After a logout, the request is redirected to the login page.
  if (!reply?.ok || reply.redirected) return;
  const { money, moneyText } = await reply.json();
  if (moneyElement.dataset.money === String(money)) return;
  moneyElement.dataset.money = money;
  moneyElement.textContent = moneyText;
}
if (moneyElement) setInterval(refreshHeader, 3000);
function showDelayedContent() {
  for (const part of document.querySelectorAll("template[data-late]")) {
    setTimeout(() => part.replaceWith(part.content), Number(part.dataset.late));
  }
}
showDelayedContent();
`;
