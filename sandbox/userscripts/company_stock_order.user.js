// ==UserScript==
// @name         Company Stock Order
// @version      1.0.0
// @description  Fills in an order that brings every article back to two days of sales
// @match        *://www.zendra.localhost:*/companies.php*
// @run-at       document-end
// ==/UserScript==

// Each row of the stock table has the attributes data-stock and data-sold, and a field for the order.
for (const row of document.querySelectorAll("[data-stock][data-sold]")) {
  const order = Math.max(0, 2 * Number(row.dataset.sold) - Number(row.dataset.stock));
  const field = row.querySelector("input");
  if (!field) continue;
  field.value = order;
  field.dispatchEvent(new Event("input", { bubbles: true }));
}
