/** Runs in the game's travel page, which is the agency at home, the shop abroad, and a plane in between. */
export function readTravelPlace(): "agency" | "abroad" | "flight" | undefined {
  if (document.querySelector(".travel-home, .travel-home-header-button")) return "abroad";
  if (document.querySelector("[class*='airspaceScene___']")) return "flight";
  const headings = Array.from(document.querySelectorAll("h4"), ({ textContent }) => textContent.trim());
  return headings.includes("Travel Agency") ? "agency" : undefined;
}
