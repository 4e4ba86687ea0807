// ==UserScript==
// @name         Company Activity
// @version      1.0.0
// @description  Shows on the home page when your colleagues were last there
// @match        *://www.zendra.localhost:*/index.php*
// @grant        GM_xmlhttpRequest
// @run-at       document-end
// ==/UserScript==

const api = location.origin.replace("//www.", "//api.");
GM_xmlhttpRequest({
  url: `${api}/company/?selections=employees&key=###KUVO-APIKEY###`,
  onload({ responseText }) {
    const { company_employees: employees } = JSON.parse(responseText);
    if (!employees) return;
    const list = document.createElement("ul");
    list.className = "company-activity";
    for (const { name, last_action: last } of Object.values(employees)) {
      const line = document.createElement("li");
      line.textContent = `${name}: ${last.relative}`;
      list.append(line);
    }
    document.querySelector("main").append(list);
  },
});
