import type { PageBridge } from "../../../handlers/page_bridge.ts";
import type { createQuickItemPageHandlers } from "../quick_item_handlers.ts";

export type ItemTools = ReturnType<typeof createItemTools>;

/**
 * Runs in the game's web pages. Creates the helper functions of the other scripts in this folder, which find items and
 * send requests to the game. All these scripts run as text, so they can't use anything outside themselves.
 */
export function createItemTools(bridgeName: string) {
  type Bridge = PageBridge<ReturnType<typeof createQuickItemPageHandlers>>;
  const equipButtonSelector = "[data-action='equip'], [data-action='unequip'], [name='equip'], [name='unequip']";
  const findItemRows = (root: ParentNode = document) => [...root.querySelectorAll<HTMLElement>("li[data-item]")];

  const sendRequest = async (path: string, formFields?: Record<string, string>) => {
    const [, token = ""] = /(?:^|;\s*)rfc_v=([^;]*)/.exec(document.cookie) ?? [];
    const reply = await fetch(`/${path}${path.includes("?") ? "&" : "?"}rfcv=${token}`, {
      method: formFields ? "POST" : "GET",
      body: formFields && new URLSearchParams(formFields),
      headers: { "X-Requested-With": "XMLHttpRequest" },
      // Finishes the request although the user leaves the page right after their tap.
      keepalive: true,
    });
    if (!reply.ok) throw new Error(`The game answered ${reply.status}`);
    return reply.text();
  };

  const callApp: Bridge["callHandler"] = (...args) => (Reflect.get(window, bridgeName) as Bridge).callHandler(...args);

  /** Shows an error message in the app. */
  const showError = (text: string) =>
    void callApp("showToast", { text, seconds: 4, bgColor: { a: 255, r: 200, g: 70, b: 0 }, clickClose: true });

  return {
    findItemRows,
    sendRequest,
    callApp,
    /**
     * Sends a request after the user's tap. Shows a message if the response is slow, as another tap would use a second
     * item. Returns null after an error, which has been shown.
     */
    async sendTapRequest(path: string, formFields?: Record<string, string>) {
      const showWaitingToast = () =>
        void callApp("showToast", { text: "Waiting for the game's answer...", clickClose: true });
      const waitingToastTimer = setTimeout(showWaitingToast, 1500);
      try {
        const reply = await sendRequest(path, formFields);
        if (!/^\s*<(?:!doctype|html)\b/i.test(reply)) return reply;
        // Shows the heading of a complete web page, which the game sends if the user is logged out or has to solve a
        // captcha.
        const responsePage = new DOMParser().parseFromString(reply, "text/html");
        const heading = (
          responsePage.querySelector(".content-title h4, h1") ?? responsePage.querySelector("title")
        )?.textContent.trim();
        showError(heading ? `The game answers with its page "${heading}"` : "The game gave no answer");
      } catch {
        showError("The game gave no answer");
      } finally {
        clearTimeout(waitingToastTimer);
        void callApp("tapRequestAnswered");
      }
      return null;
    },
    showError,
    getItemName: (row: HTMLElement) => (row.dataset.sort ?? row.querySelector(".name")?.textContent ?? "").trim(),
    /**
     * Returns the id of this particular item. One layout of the game's list has it on the row, the other on its button.
     */
    getItemId(row: HTMLElement) {
      const datasets = [row.dataset, row.querySelector<HTMLElement>(equipButtonSelector)?.dataset];
      const ids = datasets.flatMap((data) => [data?.armoryid, data?.armoryId, data?.id]);
      return ids.find((id) => id && id !== "0") ?? "";
    },
    /** Searches the user's items by name. Returns rows that aren't part of the document. */
    async searchItems(name: string) {
      const reply = await sendRequest("item.php", { step: "getSearchList", q: name, start: "0", test: "true" });
      const { html } = JSON.parse(reply);
      if (typeof html !== "string") throw new Error("The game sent no list");
      return findItemRows(new DOMParser().parseFromString(html, "text/html"));
    },
    /** Updates the equipped items that the page shows. */
    refreshEquippedItems() {
      const page = window as unknown as { loadEquippedItems?(): void };
      setTimeout(() => page.loadEquippedItems?.(), 200);
    },
  };
}
