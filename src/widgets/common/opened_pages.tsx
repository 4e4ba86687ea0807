import Modal from "@mui/material/Modal";
import { observer } from "mobx-react-lite";
import { type ComponentType, type ReactElement, type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { findPageLoader } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import type { OpenedPageOrDialog } from "../../providers/navigation.ts";
import { isTypingText } from "../../utils/back_gesture.ts";
import { ErrorBoundary } from "./error_boundary.tsx";
import { ViewErrorDialog, ViewErrorPage } from "./error_views.tsx";
import { focusPageContent } from "./focus_page.ts";
import { lazyView } from "./lazy_view.tsx";
import { PageHandleContext, useBackHandlerWhileOnTop, usePageHandle } from "./page_handle.ts";
import { LoadingPage } from "./status_messages.tsx";
import { InFrontProvider, isBrowserOverApp } from "./use_is_page_visible.ts";

type PageComponent = ComponentType<object>;

/**
 * Page components by the function that loads them. If a page is registered again with another function, it gets a new
 * component.
 */
const componentByLoader = new WeakMap<object, PageComponent>();

/**
 * Shown while the file of a page loads. The previous page stays visible, and "back" returns to it, because the file may
 * never arrive on a bad connection.
 */
function LoadingPageNotice() {
  const { id, close } = usePageHandle();
  useBackHandlerWhileOnTop(id, close);
  return (
    <div className="k-late">
      <p className="k-lost" role="status">
        Loading...
      </p>
    </div>
  );
}

/** Returns the component of a registered page. Its file loads when the component is first rendered. */
export function findLazyPageComponent(name: string, placeholder = <LoadingPage />): PageComponent | undefined {
  const loadComponent = findPageLoader(name);
  if (!loadComponent) return undefined;
  const cachedComponent = componentByLoader.get(loadComponent);
  if (cachedComponent) return cachedComponent;
  const pageComponent = lazyView(loadComponent as () => Promise<{ default: PageComponent }>, placeholder);
  componentByLoader.set(loadComponent, pageComponent);
  return pageComponent;
}

/** Renders the pages that were opened over the drawer section, the last one on top. Covered pages keep their state. */
export const OpenedPages = observer(() => {
  const { pages, closePage } = the("Navigation");
  return pages.map((page) => (
    <PageLayer key={page.id} page={page} isOnTop={page === pages.at(-1)}>
      <OpenedPageView page={page} close={closePage} isDialog={false} />
    </PageLayer>
  ));
});

interface PageLayerProps {
  page: OpenedPageOrDialog;
  isOnTop: boolean;
  children: ReactNode;
}

/**
 * Contains one of the opened pages; only the last one is visible. Moves the keyboard focus into a page that opens, even
 * if its file doesn't load, and back to the former element when the page closes.
 */
const PageLayer = observer(({ page: { name, coversDialogs }, isOnTop, children }: PageLayerProps) => {
  const layerRef = useRef<HTMLDivElement>(null);
  // The element that had the focus before. Determined during the first render, because the page below is hidden
  // afterwards and loses the focus.
  const [previousFocus] = useState(() => document.activeElement);
  useEffect(() => {
    if (!layerRef.current?.contains(document.activeElement)) focusPageContent(layerRef.current);
    return () => {
      if (previousFocus instanceof HTMLElement && document.activeElement === document.body)
        previousFocus.focus({ preventScroll: true });
    };
  }, [previousFocus]);
  const layerElement = (
    <div
      ref={layerRef}
      tabIndex={-1}
      style={{ position: "absolute", inset: 0, display: isOnTop ? "block" : "none", outline: "none" }}
      data-page={name}
    >
      <InFrontProvider isInFront={isOnTop && !isBrowserOverApp()}>{children}</InFrontProvider>
    </div>
  );
  return coversDialogs ? <UrgentPageLayer>{layerElement}</UrgentPageLayer> : layerElement;
});

/** Renders an urgent page above all open dialogs. Only the in-app browser can cover it. */
const UrgentPageLayer = observer(({ children }: { children: ReactElement }) => {
  const isCovered = isBrowserOverApp();
  return (
    <Modal
      open={!isCovered}
      keepMounted
      // MUI hides a closed dialog only after its closing animation, which this one doesn't have.
      style={{ display: isCovered ? "none" : undefined }}
      hideBackdrop
      disableRestoreFocus
      onClose={(event: KeyboardEvent) =>
        !isTypingText(event.target) && the("SettingsProvider").goBackRequests.emitInMicrotask(true)
      }
    >
      {children}
    </Modal>
  );
});

/** Renders the dialogs that were opened with `Navigation.openDialog`. */
export const OpenedDialogs = observer(() => {
  const { dialogs, closeDialogById } = the("Navigation");
  return dialogs.map((dialog) => <OpenedPageView key={dialog.id} page={dialog} close={closeDialogById} isDialog />);
});

interface OpenedPageViewProps {
  page: OpenedPageOrDialog;
  close(id: number, result?: unknown): void;
  isDialog: boolean;
}

/** Renders an open page or dialog. This is an observer because the props of an open page can change. */
const OpenedPageView = observer(({ page, close, isDialog }: OpenedPageViewProps) => {
  const View = findLazyPageComponent(page.name, <LoadingPageNotice />);
  const pageHandle = useMemo(
    () => ({ id: page.id, isDialog, close: (result?: unknown) => close(page.id, result) }),
    [page.id, isDialog, close],
  );
  if (!View) return null;
  return (
    <PageHandleContext.Provider value={pageHandle}>
      <ErrorBoundary
        nameInLog={page.name}
        renderFallback={(viewError) =>
          isDialog ? (
            <ViewErrorDialog viewError={viewError} onClose={pageHandle.close} />
          ) : (
            <ViewErrorPage viewError={viewError} />
          )
        }
      >
        <View {...page.props} />
      </ErrorBoundary>
    </PageHandleContext.Provider>
  );
});
