interface GameResponse {
  text?: string;
  /** Shown if there is no `text`. */
  message?: string;
  links?: { title?: string; url?: string; class?: string }[];
}

/**
 * Runs in the game's web pages. Creates a function that shows the game's response to a quick item below the page's
 * title. A tap closes it.
 */
export function createShowResponseFunction() {
  const boxClass = "kuvo-item-answer";

  const parseContent = (reply: string) => {
    let response: GameResponse = {};
    // Shows a response that isn't JSON as HTML.
    let text = /^\s*[{[]/.test(reply) ? "" : reply;
    try {
      response = JSON.parse(reply) ?? {};
      text = response.text ?? response.message ?? "";
    } catch {}
    const parseHtml = (text: string) => new DOMParser().parseFromString(text, "text/html").body;
    const content = parseHtml(text.trim() || "The game sent no result. Check your items");
    // Parses the content again if it contains HTML as escaped text.
    const parsedContent = /^\s*</.test(content.textContent) ? parseHtml(content.textContent) : content;
    for (const { title = "", url = "#", class: name = "" } of response.links ?? []) {
      const link = document.createElement("a");
      Object.assign(link, { textContent: title, href: url, className: name });
      link.style.cssText = "display:inline-block;padding:10px 14px;color:inherit;text-decoration:underline";
      parsedContent.append(link);
    }
    for (const counter of parsedContent.querySelectorAll<HTMLElement>(".counter-wrap[data-time]")) {
      const seconds = Number(counter.dataset.time);
      const timeParts = [seconds / 3600, (seconds / 60) % 60, seconds % 60];
      counter.textContent = timeParts.map((part) => String(Math.floor(part)).padStart(2, "0")).join(":");
    }
    return [...parsedContent.childNodes];
  };

  /**
   * Shows a response. `requestOtherItem`: called when the user taps a button in the response that uses another item.
   */
  return (reply: string, requestOtherItem: (item: string | undefined, isOfFaction: boolean) => unknown) => {
    const box = document.createElement("div");
    const isDarkMode = document.body.classList.contains("dark-mode");
    box.className = boxClass;
    box.role = "status";
    box.style.cssText = `position:sticky;top:0;z-index:99;max-height:40vh;overflow:auto;margin:10px 0;padding:10px;
      border:2px dotted;cursor:pointer;${isDarkMode ? "background:#242424;color:#ddd" : "background:#fff;color:#333"}`;
    box.append(...parseContent(reply));
    box.addEventListener("click", (event) => {
      const tappedElement = event.target as Element;
      const otherItemButton = tappedElement.closest<HTMLElement>(".next-act, .decrement-amount, [data-item]");
      const isCloseButton = tappedElement.closest(".close-act") !== null;
      if (!otherItemButton && !isCloseButton && tappedElement.closest("a, button, input")) return;
      event.preventDefault();
      if (otherItemButton && !isCloseButton)
        requestOtherItem(otherItemButton.dataset.item, /from faction|fac=1/i.test(otherItemButton.outerHTML));
      else box.remove();
    });
    document.querySelector(`.${boxClass}`)?.remove();
    const title = document.querySelector(".content-title");
    if (title) title.after(box);
    else document.body.prepend(box);
  };
}
