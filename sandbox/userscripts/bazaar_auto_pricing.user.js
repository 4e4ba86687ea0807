// ==UserScript==
// @name         Bazaar Auto-Pricing
// @version      1.0.0
// @description  Shows beside your items what to ask for them: a little less than the market
// @match        *://www.zendra.localhost:*/item.php*
// @grant        GM_xmlhttpRequest
// @run-at       document-end
// ==/UserScript==

const api = location.origin.replace("//www.", "//api.");
GM_xmlhttpRequest({
  url: `${api}/zendra/?selections=items&key=###KUVO-APIKEY###`,
  onload({ responseText }) {
    const { items = {} } = JSON.parse(responseText);
    for (const row of document.querySelectorAll(".items li")) {
      const id = /items\/(\d+)\./.exec(row.querySelector("img")?.src ?? "")?.[1];
      const worth = items[id]?.market_value;
      if (!worth) continue;
      const price = document.createElement("small");
      price.className = "bazaar-price";
      price.textContent = `$${Math.floor(worth * 0.99).toLocaleString("en-US")}`;
      row.append(price);
    }
  },
});
