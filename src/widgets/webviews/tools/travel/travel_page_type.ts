/** Runs in the game's travel page. Returns whether it shows the travel agency, a foreign shop or a flight. */
export function readTravelPageType(): "agency" | "abroad" | "flight" | undefined {
  if (document.querySelector(".travel-home, .travel-home-header-button")) return "abroad";
  if (document.querySelector("[class*='airspaceScene___']")) return "flight";
  const headings = Array.from(document.querySelectorAll("h4"), ({ textContent }) => textContent.trim());
  return headings.includes("Travel Agency") ? "agency" : undefined;
}
