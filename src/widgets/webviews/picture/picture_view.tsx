import { mdiRefresh } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type PointerEvent, useEffect, useRef, useState } from "react";
import type { HitResult } from "../../../platform/web_views.ts";
import { viewHandlersById } from "../../../providers/web_view/view_handlers.ts";
import { Icon } from "../../common/icon.tsx";
import { keepFocus } from "../../common/keep_focus.ts";
import { LoadingMessage } from "../../common/status_messages.tsx";
import "./picture.css";
import { DateOrColorPickerDialog, SelectListDialog } from "./field_dialogs.tsx";
import { minRefreshPullDistance, PictureState } from "./picture_state.ts";
import { getMenuPositionStyle } from "./selection_menu.ts";
import { WebPageQuestionView } from "./web_page_question.tsx";

interface Props {
  /** Id of the web view. Later changes of this prop are ignored. */
  webViewId: string;
  isShown: boolean;
  isPullToRefreshEnabled?: boolean;
  /** Returns whether the web page gets keys that no element of the app needs. Undefined: it never does. */
  acceptsUnhandledKeys?(): boolean;
  /** Returns the name of the attack target whose page has this URL. Null for other pages. */
  getAttackTargetNameByUrl?(url: string): string | null;
  /** Called when the first picture of the web page is drawn. */
  onFirstPicture?(): void;
  onRefresh(): void;
  /** Called after a long press or a right click on a link or an image. */
  onLinkOrImageLongPress(hit: HitResult): void;
}

/** Shows a web view that fills the surrounding element, and sends it touches, clicks and keys. */
export const PictureView = observer((props: Props) => {
  const {
    webViewId,
    isShown,
    isPullToRefreshEnabled = false,
    acceptsUnhandledKeys,
    getAttackTargetNameByUrl,
    onFirstPicture,
    onRefresh,
    onLinkOrImageLongPress,
  } = props;
  const containerRef = useRef<HTMLDivElement>(null);
  const options = {
    webViewId,
    isPullToRefreshEnabled,
    acceptsUnhandledKeys,
    getAttackTargetNameByUrl,
    onRefresh,
    onLinkOrImageLongPress,
  };
  const [state] = useState(() => new PictureState(options));
  const [questions] = useState(() => viewHandlersById.get(webViewId)?.questions);
  const question = isShown ? questions?.first : undefined;
  state.viewOptions = options;

  useEffect(() => (containerRef.current ? state.attachToContainer(containerRef.current) : undefined), [state]);
  useEffect(() => state.setShown(isShown), [state, isShown]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: reports only the first picture
  useEffect(() => {
    if (state.hasPicture) onFirstPicture?.();
  }, [state.hasPicture]);

  return (
    <>
      <div ref={containerRef} className="k-picture" inert={question !== undefined}>
        {state.selectionEdges && <SelectionControls state={state} picture={containerRef.current!} />}
        {state.isPageBeingReplaced && state.hasPicture && !question && (
          <NextPageLoadingCover pageNameOrUrl={state.loadingPageNameOrUrl} />
        )}
        {state.pullDistance > 0 && <PullToRefreshIndicator distance={state.pullDistance} />}
        {state.tooltip && <Tooltip {...state.tooltip} picture={containerRef.current!} />}
        <SelectListDialog state={state} />
        <DateOrColorPickerDialog state={state} />
      </div>
      {question && <WebPageQuestionView key={question.id} question={question} />}
    </>
  );
});

/** Distance in pixels at which the mouse pointer doesn't cover a tooltip below it. */
const mouseCursorHeight = 20;
/** Delay before the old page is covered. Faster loads don't cover it at all. */
const loadingCoverDelayMs = 200;

/** Covers a web page that the app is replacing by another one. */
function NextPageLoadingCover({ pageNameOrUrl }: { pageNameOrUrl: string | null }) {
  const [isDelayOver, setIsDelayOver] = useState(false);
  useEffect(() => {
    const coverTimer = setTimeout(setIsDelayOver, loadingCoverDelayMs, true);
    return () => clearTimeout(coverTimer);
  }, []);
  // Draws nothing before the delay. Even an invisible progress bar would make the browser redraw the whole picture at
  // each step.
  if (!isDelayOver) return null;
  return (
    <div className="k-left">
      <LoadingMessage text={pageNameOrUrl ? `Loading ${pageNameOrUrl}...` : undefined} />
    </div>
  );
}

function PullToRefreshIndicator({ distance }: { distance: number }) {
  const pullFraction = Math.min(distance / minRefreshPullDistance, 1);
  return (
    <span
      className="k-pull"
      style={{
        transform: `translateY(${pullFraction * 56 - 44}px) rotate(${pullFraction * 270}deg)`,
        opacity: 0.4 + pullFraction * 0.6,
      }}
    >
      <Icon path={mdiRefresh} size="l" />
    </span>
  );
}

/** Shows a tooltip of the web page beside the mouse, on the side where the picture has more room. */
function Tooltip({ text, x, y, picture }: { text: string; x: number; y: number; picture: HTMLElement }) {
  const { clientWidth: width, clientHeight: height } = picture;
  const horizontalPosition = x < width / 2 ? { left: x } : { right: width - x };
  const verticalPosition = y < height / 2 ? { top: y + mouseCursorHeight } : { bottom: height - y + 4 };
  return (
    <div role="tooltip" className="k-tooltip" style={{ ...horizontalPosition, ...verticalPosition }}>
      {text}
    </div>
  );
}

/** Shows a menu for the selected text, and two handles at its ends if it was selected by touch. */
const SelectionControls = observer(({ state, picture }: { state: PictureState; picture: HTMLElement }) => {
  const { selectionEdges, sendToHost } = state;
  if (!selectionEdges) return null;
  const { start, end, editable, isEmpty = false, isByMouse = false } = selectionEdges;
  const pictureSize = { width: picture.clientWidth, height: picture.clientHeight };

  const createDragHandlers = (edge: "start" | "end") => ({
    onPointerDown(event: PointerEvent<HTMLElement>) {
      event.currentTarget.setPointerCapture(event.pointerId);
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      // Corrects for the finger's position on the handle, which lies below the line of text.
      if (event.currentTarget.hasPointerCapture(event.pointerId)) {
        state.moveSelectionEdge(edge, { clientX: event.clientX, clientY: event.clientY - 24 });
      }
    },
  });

  const renderButton = (label: string, run: () => void) => (
    <button
      type="button"
      className="k-tap"
      onClick={() => {
        run();
        state.closeRightClickMenu();
      }}
    >
      {label}
    </button>
  );

  return (
    <>
      {!isEmpty && !isByMouse && (
        <>
          <span
            className="k-edge start"
            style={{ left: start.x, top: start.y + start.height }}
            {...createDragHandlers("start")}
          />
          <span
            className="k-edge end"
            style={{ left: end.x, top: end.y + end.height }}
            {...createDragHandlers("end")}
          />
        </>
      )}
      <div
        role="group"
        className="k-selection"
        style={getMenuPositionStyle(selectionEdges, pictureSize)}
        onMouseDown={keepFocus}
      >
        {editable && !isEmpty && renderButton("Cut", () => sendToHost({ is: "copy", cut: true }))}
        {!isEmpty && renderButton("Copy", () => sendToHost({ is: "copy", cut: false }))}
        {editable && renderButton("Paste", () => void state.pasteFromClipboard())}
        {renderButton("Select all", () => sendToHost({ is: "selectAll" }))}
      </div>
    </>
  );
});
