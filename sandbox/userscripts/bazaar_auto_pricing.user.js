// ==UserScript==
// @name         Bazaar Auto-Pricing
// @version      1.0.1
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
    const showPrices = () => {
      for (const row of document.querySelectorAll(".items > li:not(:has(.bazaar-price))")) {
        const id = /items\/(\d+)\./.exec(row.querySelector("img")?.src ?? "")?.[1];
        const worth = items[id]?.market_value;
        if (!worth) continue;
        const price = document.createElement("small");
        price.className = "bazaar-price";
        price.textContent = `$${Math.floor(worth * 0.99).toLocaleString("en-US")}`;
        row.append(price);
      }
    };
    // The page draws its rows after it has loaded, and more of them while you scroll.
    new MutationObserver(showPrices).observe(document.body, { childList: true, subtree: true });
    showPrices();
  },
});
