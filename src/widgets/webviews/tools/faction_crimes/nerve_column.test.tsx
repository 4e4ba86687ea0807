import { expect, test } from "vitest";
import { createPageScriptHelpers } from "../../page/page_script_helpers.ts";
import { addNerveColumnAndHighlightUserCrime } from "./nerve_column.ts";

test("adds a column with natural nerve and highlights the user's crime, until switched off", () => {
  const createMemberRow = (id: number) =>
    `<li><ul><li><a href="profiles.php?XID=${id}">x</a></li><li class="stat">ok</li></ul></li>`;
  const createPlanningRow = (id: number) =>
    `<ul><li><a href="profiles.php?XID=${id}">x</a></li><li class="act">+</li></ul>`;
  document.body.innerHTML = `<ul class="crimes-list">
    <li><ul class="item"></ul><div class="organize-wrap"><div class="details-wrap"><ul>
      <li><ul><li>Member</li><li class="stat">Status</li></ul></li>${createMemberRow(7)}${createMemberRow(8)}</ul></div></div></li>
    <li><ul class="item"></ul><div class="plans-wrap"><div class="plans-list">
      <ul><li>Member</li><li class="act">Select</li></ul>${createPlanningRow(9)}${createPlanningRow(7)}</div></div></li>
    <li><ul class="item"></ul><div class="plans-wrap"><ul class="plans-list">
      <li><ul><li>Member</li><li class="act">Select</li></ul></li><li>${createPlanningRow(9)}</li></ul></div></li></ul>`;
  const originalText = document.body.textContent;
  const on = new AbortController();
  addNerveColumnAndHighlightUserCrime(createPageScriptHelpers(on.signal), { 7: 37, 9: 5 }, 7);
  const rows = [...document.querySelectorAll(".details-wrap li > ul, .plans-list ul")];
  expect(rows.map(({ textContent }) => textContent)).toEqual([
    "MemberNNBStatus",
    "x37ok",
    "xunkok",
    "MemberNNBSelect",
    "x5+",
    "x37+",
    "MemberNNBSelect",
    "x5+",
  ]);
  const getHighlights = () => [...document.querySelectorAll(".item")].map((one) => one.matches(".kuvo-highlight-row"));
  expect(getHighlights()).toEqual([true, false, false]);
  on.abort();
  expect([document.body.textContent, ...getHighlights()]).toEqual([originalText, false, false, false]);
  document.body.replaceChildren();
});
