// ==UserScript==
// @name         Custom Race Presets
// @version      1.0.0
// @description  Keeps the settings of your last custom race and fills them in again
// @match        *://www.zendra.localhost:*/page.php?sid=racing*
// @grant        GM_getValue
// @grant        GM_setValue
// @run-at       document-end
// ==/UserScript==

const form = document.querySelector("main form");
if (form) {
  const preset = GM_getValue("racePreset", {});
  for (const field of form.elements) if (field.name in preset) field.value = preset[field.name];
  form.addEventListener("submit", () => {
    const fields = [...form.elements].filter(({ name, type }) => name && type !== "password" && type !== "hidden");
    GM_setValue("racePreset", Object.fromEntries(fields.map(({ name, value }) => [name, value])));
  });
}
