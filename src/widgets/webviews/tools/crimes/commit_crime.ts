import type { ItemTools } from "../quick_items/in_page/item_tools.ts";

/**
 * Runs in the crimes page. Sends the same request as the page's own form and shows the game's response. Returns false
 * without sending it if the page can't show a response.
 */
export async function commitCrime({ sendTapRequest }: ItemTools, crimeAction: string, nerve: number): Promise<boolean> {
  if (!document.querySelector(".content-wrapper")) return false;
  const showContent = (content: string) => {
    const page = document.querySelector(".content-wrapper");
    if (page) page.innerHTML = content;
  };
  const titleHtml = '<div class="content-title"><h4>Crimes</h4></div>';
  location.hash = "#";
  showContent(`${titleHtml}<img src="/images/v2/main/ajax-loader.gif" alt="Loading">`);
  // biome-ignore lint/plugin/no_date_now: web pages don't have the app's clock.
  const path = `crimes.php?step=docrime${nerve > 3 ? 4 : 2}&timestamp=${Date.now()}`;
  const reply = await sendTapRequest(path, { nervetake: String(nerve), crime: crimeAction });
  // Shows an error for an empty response or JSON, which can't be shown as a page.
  const hasResult = reply !== null && !/^\s*(?:$|[{[])/.test(reply);
  showContent(
    hasResult
      ? reply
      : `${titleHtml}<p>The game sent no result. Check your nerve to see whether the crime was committed.</p>`,
  );
  return true;
}
