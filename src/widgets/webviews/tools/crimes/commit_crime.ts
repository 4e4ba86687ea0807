interface AjaxRequestToSend {
  url: string;
  type: string;
  data: string;
  oncomplete(reply: { responseText: string }): void;
  onerror(): void;
}

/**
 * Runs in the crimes page. Sends the same request as the page's own form and shows the game's response. Returns false
 * if the page can't send requests yet.
 */
export function commitCrime(crimeAction: string, nerve: number): boolean {
  const { ajaxWrapper } = window as unknown as { ajaxWrapper?(request: AjaxRequestToSend): void };
  if (!ajaxWrapper) return false;
  const showContent = (content: string) => {
    const page = document.querySelector(".content-wrapper");
    if (page) page.innerHTML = content;
  };
  const titleHtml = '<div class="content-title"><h4>Crimes</h4></div>';
  const showNoResponse = () =>
    showContent(`${titleHtml}<p>The game didn't answer. Check your nerve to see whether the crime was committed.</p>`);
  location.hash = "#";
  showContent(`${titleHtml}<img src="/images/v2/main/ajax-loader.gif" alt="Loading">`);
  ajaxWrapper({
    // biome-ignore lint/plugin/no_date_now: web pages don't have the app's clock.
    url: `crimes.php?step=docrime${nerve > 3 ? 4 : 2}&timestamp=${Date.now()}`,
    type: "POST",
    data: `nervetake=${nerve}&crime=${crimeAction}`,
    // Shows an error for an empty response or JSON, which can't be shown as a page.
    oncomplete: ({ responseText }) =>
      /^\s*(?:$|[{[])/.test(responseText) ? showNoResponse() : showContent(responseText),
    onerror: showNoResponse,
  });
  return true;
}
