import { useEffect, useSyncExternalStore } from "react";
import { find } from "../../config/registry.ts";
import type { PageLink } from "../../platform/page_link.ts";
import { loadAnew } from "../../services/load_anew.ts";
import { useOnClock } from "./use_now.ts";

declare module "../../config/registry.ts" {
  interface Known {
    PageLink: PageLink;
  }
}

const never = () => () => undefined;

/** The line to the host is broken. */
export function useHostIsLost(): boolean {
  const state = find("PageLink")?.state;
  return useSyncExternalStore(state ? (tell) => state.listen(tell) : never, () => state?.value === "lost");
}

/** Says what keeps the page from working; nothing while all is well. */
export function LinkNotice({ link }: { link: PageLink }) {
  const state = useSyncExternalStore(
    (tell) => link.state.listen(tell),
    () => link.state.value,
  );
  if (state === "open" || state === "connecting") return null;
  if (state === "restarted") return <Restarted />;
  if (state === "lost") {
    return (
      <div className="k-lost" role="status">
        Connecting to your computer again...
      </div>
    );
  }
  return (
    <div className="k-cover" role="alertdialog" aria-label="Zendra Kuvo">
      <div>
        {(state === "elsewhere" || state === "taking") && (
          <>
            <h1>In use elsewhere</h1>
            <p>Zendra Kuvo is open in another window or on another device.</p>
            <button type="button" disabled={state === "taking"} onClick={() => link.takeOver()}>
              {state === "taking" ? "Connecting to your computer..." : "Use it here"}
            </button>
          </>
        )}
        {state === "refused" && (
          <>
            <h1>This browser isn't let in</h1>
            <p>
              Run <code>npm start</code> on your computer, also if the app runs already, and open the address that it
              prints. It works once, within ten minutes; afterwards this browser is known.
            </p>
          </>
        )}
        {state === "barred" && <Barred />}
      </div>
    </div>
  );
}

const written = /^(text|search|url|email|number|tel|password|textarea)$/;

/** A dialog holds a text that the player hasn't sent off yet. What is chosen from a list stands in a hidden field. */
const isWriting = () =>
  [...document.querySelectorAll<HTMLInputElement>("[role=dialog] :is(input, textarea):not([aria-hidden])")].some(
    ({ type, value, readOnly }) => written.test(type) && !readOnly && value.trim() !== "",
  );

/** The page belongs to a host that is gone, and has to load anew. What the player is writing would be lost with it. */
function Restarted() {
  const waits = useOnClock(isWriting);
  useEffect(() => {
    if (!waits) loadAnew();
  }, [waits]);
  return (
    waits && (
      <div className="k-lost k-fault" role="status">
        The app was started anew on your computer. Copy what you are writing, then
        <button type="button" className="k-tap" onClick={loadAnew}>
          load the page
        </button>
      </div>
    )
  );
}

/** Some browsers accept a certificate that they don't know for pages, but never for sockets. */
function Barred() {
  return (
    <>
      <h1>No lasting connection</h1>
      {location.protocol === "https:" ? (
        <p>
          Your computer answers, but this browser doesn't accept the app's certificate for more than pages, or a proxy
          stands between them. Start the app with a certificate that the browser knows, by <code>--cert FILE</code> and{" "}
          <code>--key FILE</code>.
        </p>
      ) : (
        <p>Your computer answers, but a proxy or an extension of this browser lets no WebSocket through to it.</p>
      )}
      <p>The app opens by itself as soon as it gets through.</p>
    </>
  );
}
