import Modal from "@mui/material/Modal";
import { observer } from "mobx-react-lite";
import { type ComponentType, type ReactElement, type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { loadPage } from "../../config/pages.ts";
import { find, the } from "../../config/registry.ts";
import type { OpenPage } from "../../providers/navigation.ts";
import { isTyping } from "../../utils/back_gesture.ts";
import { FaultDialog, FaultPage } from "./faults.tsx";
import { Guard } from "./guard.tsx";
import { loadedView } from "./loaded_view.tsx";
import { OpenPageContext, useGoBack, useOpenPage } from "./open_page.ts";
import { PageComes } from "./states.tsx";
import { takeKeyboard } from "./take_keyboard.ts";

type Page = ComponentType<object>;

/** By what loads them: a name that is registered anew has another view. */
const loaded = new WeakMap<object, Page>();

/** What the player came from is still in sight, and "back" leads there: on a line that stalls the page may never come. */
function LayerComes() {
  const { id, close } = useOpenPage();
  useGoBack(id, close);
  return (
    <div className="k-late">
      <p className="k-lost" role="status">
        Loading...
      </p>
    </div>
  );
}

/** The registered page's component; its file loads when it is first shown. */
export function pageComponent(name: string, waiting = <PageComes />): Page | undefined {
  const load = loadPage(name);
  if (!load) return undefined;
  const known = loaded.get(load);
  if (known) return known;
  const page = loadedView(load as () => Promise<{ default: Page }>, waiting);
  loaded.set(load, page);
  return page;
}

/** The pages that lie over the drawer's section, the last one on top. Those below keep their state. */
export const OpenPages = observer(() => {
  const { pages, close } = the("Navigation");
  return pages.map((page, place) => (
    <Layer key={page.id} name={page.name} isOnTop={place === pages.length - 1} isUrgent={page.isUrgent}>
      <One page={page} close={close} isDialog={false} />
    </Layer>
  ));
});

interface LayerProps {
  name: string;
  isOnTop: boolean;
  isUrgent: boolean;
  children: ReactNode;
}

/** Takes the keyboard with it, also when its file doesn't come, and brings it back to where it was. */
function Layer({ name, isOnTop, isUrgent, children }: LayerProps) {
  const layer = useRef<HTMLDivElement>(null);
  // What lies below loses it as soon as this is there.
  const [opener] = useState(() => document.activeElement);
  useEffect(() => {
    if (!layer.current?.contains(document.activeElement)) takeKeyboard(layer.current);
    return () => {
      if (opener instanceof HTMLElement && document.activeElement === document.body)
        opener.focus({ preventScroll: true });
    };
  }, [opener]);
  const view = (
    <div
      ref={layer}
      tabIndex={-1}
      style={{ position: "absolute", inset: 0, display: isOnTop ? "block" : "none", outline: "none" }}
      data-page={name}
    >
      {children}
    </div>
  );
  return isUrgent ? <OverDialogs>{view}</OverDialogs> : view;
}

/** Only the browser, once it is called forward, covers it. */
const OverDialogs = observer(({ children }: { children: ReactElement }) => {
  const browser = find("WebViewProvider");
  const isCovered = browser?.browserShowInForeground && !browser.webViewSplitActive;
  return (
    <Modal
      open={!isCovered}
      keepMounted
      hideBackdrop
      disableRestoreFocus
      onClose={(event: KeyboardEvent) => !isTyping(event.target) && the("SettingsProvider").goBackRequests.add(true)}
    >
      {children}
    </Modal>
  );
});

/** Dialogs that classes asked for. */
export const OpenDialogs = observer(() => {
  const { dialogs, closeDialog } = the("Navigation");
  return dialogs.map((dialog) => <One key={dialog.id} page={dialog} close={closeDialog} isDialog />);
});

interface OneProps {
  page: OpenPage;
  close(id: number, result?: unknown): void;
  isDialog: boolean;
}

/** What a page was opened with may go on changing. */
const One = observer(({ page, close, isDialog }: OneProps) => {
  const View = pageComponent(page.name, <LayerComes />);
  const handle = useMemo(
    () => ({ id: page.id, close: (result?: unknown) => close(page.id, result) }),
    [page.id, close],
  );
  if (!View) return null;
  return (
    <OpenPageContext.Provider value={handle}>
      <Guard
        name={page.name}
        fallback={(fault) =>
          isDialog ? <FaultDialog fault={fault} onClose={handle.close} /> : <FaultPage fault={fault} />
        }
      >
        <View {...page.props} />
      </Guard>
    </OpenPageContext.Provider>
  );
});
