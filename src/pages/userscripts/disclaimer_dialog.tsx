/*
 * Shows a long, fixed text about userscripts in a dialog, with links to outside services woven
 * into it. The text contains no addresses: each link names a service, and the address is looked up
 * in the platform's configuration when the link renders. A service without an address leaves
 * either its plain words or nothing, so the text still reads well when fewer services are
 * configured. The caller decides whether the dialog is open; its `onClose` serves the button, the
 * dialog frame and those links that open in the in-app browser.
 */
import Button from "@mui/material/Button";
import type { OutsideServiceName } from "../../platform/outside_service_names.ts";
import { platform } from "../../platform/platform.ts";
import { openLink } from "../../services/open_link.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";

/**
 * Three independent choices make up a link: `service` picks the address, `onBeforeOpenInApp` the
 * way it opens, and `isInline` the layout and what remains without an address. For example,
 * `chat_community` and `userscripts_list` are both inline, but the first opens outside the app and
 * the second inside it.
 */
interface ServiceLinkProps {
  /** Name of the linked service, whose URL is in the app's configuration. */
  service: OutsideServiceName;
  /**
   * Closes the dialog before the link opens in the in-app browser. Without this function, the link opens outside the
   * app.
   */
  onBeforeOpenInApp?(): void;
  /**
   * Whether the link is part of a sentence. If the service has no address, such a link becomes plain text; others are
   * hidden.
   */
  isInline?: boolean;
  /**
   * Visible text of the link. An inline link without an address returns this string as its whole
   * output.
   */
  children: string;
}

/**
 * Renders a button rather than an anchor with an `href`, because a tap has to run code first: it
 * may close the dialog, and it has to choose between two ways of opening the address. The
 * component keeps no state and reads the platform again on each render.
 */
function ServiceLink({ service, onBeforeOpenInApp, isInline, children }: ServiceLinkProps) {
  const { clientDevice, config } = platform();
  const url = config.serviceUrls[service];
  // An absent and an empty address count alike. An inline link keeps its words, so "Join our
  // Discord server if you need help" stays a whole sentence. A link on its own line returns null
  // before its paragraph is created, so no empty line remains, though the heading and text above
  // it still show.
  if (!url) return isInline ? children : null;
  // Runs on tap, not on render. The early return above guarantees that `url` is a non-empty string
  // here.
  const openService = () => {
    // The callback is also the switch between the two routes. With it, the dialog is told to close
    // and `openLink` then gets the address. Without it, the device is asked about the address
    // first; if `isUrlSafeToOpen` returns false, the tap does nothing and the dialog stays open.
    if (onBeforeOpenInApp) {
      onBeforeOpenInApp();
      openLink(url);
    } else if (clientDevice.isUrlSafeToOpen(url)) clientDevice.openUrlExternally(url);
  };
  // Shared by both layouts. `type="button"` matters if the link ever ends up inside a form, where
  // a button without a type would submit it.
  const linkButton = (
    <button type="button" className="k-tap k-blue" style={{ textDecoration: "underline" }} onClick={openService}>
      {children}
    </button>
  );
  // An inline button goes straight into the sentence's own `<p>`. Wrapping it as well would put a
  // paragraph inside a paragraph, which HTML doesn't allow.
  return isInline ? linkButton : <p className="k-line u-title">{linkButton}</p>;
}

/** Explains the risks of userscripts, and what script authors need to know. */
export function DisclaimerDialog({ onClose }: { onClose(): void }) {
  // Links that get `onClose` close this dialog and open in the app; the chat link and the three
  // links to handler source code don't get it, so the dialog stays open behind them. The `{" "}`
  // pieces around inline links are needed because JSX drops spaces at line breaks, which would
  // glue the link to its neighbouring words.
  return (
    <KuvoDialog
      title="DISCLAIMER"
      maxWidth={640}
      onClose={onClose}
      actions={<Button onClick={onClose}>Understood</Button>}
    >
      <div className="u-text">
        <p>
          User scripts are small programs written in JavaScript that enhance the browser's functionalities. Be careful
          when using them and ensure that you understand the code and what the script accomplishes; otherwise, ensure
          they come from a reliable source and have been checked by someone you trust.
        </p>
        <p>
          As in any other browser, user scripts might be used maliciously to get information from your Zendra account or
          other websites you visit.
        </p>

        <h3>TIPS</h3>
        <p>
          Join our{" "}
          <ServiceLink service="chat_community" isInline>
            Discord server
          </ServiceLink>{" "}
          if you need help or are willing to contribute with new userscripts ideas or working code. There is a{" "}
          <ServiceLink service="userscripts_list" onBeforeOpenInApp={onClose} isInline>
            list of tested userscripts
          </ServiceLink>{" "}
          in our GitHub repository.
        </p>
        <p>
          Any remote script needs to have a valid header, or else the remote install will fail. Local UserScripts do not
          have this constraint, although without a valid header the match pattern will not be validated and the script
          will be injected in all pages.
        </p>
        <p>
          The remote URL can be any URL that returns a plaintext file with a valid userscript header. The browser offers
          to install a script by itself when you open an address that ends in ".user.js". Any other script is added by
          copying its address into the userscripts section.
        </p>
        <p>
          You can use the text '###KUVO-APIKEY###' in a script instead of your real API key. Zendra Kuvo will replace it
          with your API key in runtime.
        </p>
        <p>
          User scripts are isolated from one another on runtime and executed inside anonymous functions. There is no
          need for you to adapt them this way.
        </p>

        <h3>TROUBLESHOOTING</h3>
        <p>
          Scripts that were written for another userscript manager may need changes, above all when they use outside
          libraries. If you write scripts yourself, see the GM handlers below. If a script does not work as intended
          after changing its code in Zendra Kuvo, please reload the page.
        </p>

        <h3>INJECTION CONSTRAINTS</h3>
        <p>
          The browser follows injection times and addresses as far as the platform allows. Some pages may get a script
          twice, pages with several parts (jail, hospital, forums) need it again for each part, and reloading may inject
          it more than once. Hence, it's the script developer's responsibility to control all these constraints.
        </p>
        <p>
          Some ideas: mark the main container with a variable, so that a second injection does nothing; listen for
          clicks on the page numbers; enclose the script in an anonymous function, so that its names clash with no
          others.
        </p>

        <h3>SCRIPT INJECTION TIME</h3>
        <p>
          A script is injected either before the HTML document loads (<b>START</b>) or after the load has completed (
          <b>END</b>), as chosen in the script's details.
        </p>
        <p>
          At START the document and jQuery may not exist yet, so the script must wait for them: with intervals,{" "}
          <i>'Document.readyState'</i> or <i>'typeof window.jQuery'</i>. At END, lists that the page loads later may
          still be missing.
        </p>

        <h3>CROSS-ORIGIN REQUESTS (ADVANCED)</h3>
        <p>
          Zendra limits cross-origin requests via the content-security-policy header. In order to allow other APIs to be
          called from within the browser (though an userscript), Zendra Kuvo incorporates its own JavasScript API.
        </p>
        <ServiceLink service="userscripts_api_source">JavasScript API implementation</ServiceLink>

        <h3>JAVASCRIPT HANDLER (ADVANCED)</h3>
        <p>
          The game's website limits eval() through its content-security-policy header. In its place the app has a
          handler that evaluates the source code that a userscript gives to it.
        </p>
        <ServiceLink service="userscripts_evaluate_source">EvaluateJavascript Handler implementation</ServiceLink>

        <h3>GM HANDLERS (ADVANCED)</h3>
        <p>
          The browser supports standard JavaScript and jQuery, but none of the libraries of the GM and TM userscript
          managers. It offers basic GM handlers in dot notation ('GM.addStyle') and underscore notation ('GM_addStyle').
          They do not adapt a script to mobile pages. If you need help with them, ask in the Discord server.
        </p>
        <ServiceLink service="userscripts_gm_source">GM-For-Kuvo handler implementation</ServiceLink>

        <h3>NOTIFICATION HANDLERS (ADVANCED)</h3>
        <p>
          You can schedule native notifications (+ alarms and timers on Android) from JS code by using the notification
          handlers.
        </p>
        <ServiceLink service="userscripts_notifications_docs" onBeforeOpenInApp={onClose}>
          Notification Handlers wiki
        </ServiceLink>
        <ServiceLink service="userscripts_notifications_test" onBeforeOpenInApp={onClose}>
          Notification Handlers test website
        </ServiceLink>

        <h3>OTHER HANDLERS AND FEATURES (ADVANCED)</h3>
        <p>There are more handlers and features for those who write scripts.</p>
        <ServiceLink service="developer_docs" onBeforeOpenInApp={onClose}>
          Zendra Kuvo developers docs
        </ServiceLink>
      </div>
    </KuvoDialog>
  );
}
