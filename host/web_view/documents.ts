import type { Rect } from "../../src/platform/live_view_protocol.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { DocumentPositionAndScale, PageFunctionsCalledByHost } from "./page_script_messages.ts";
import { isolatedWorldName, isolatedWorldScriptsSource, messageBindingName } from "./page_script_sources.ts";
import type { ProtocolSession } from "./protocol.ts";

/** One script world of one document in the engine: that of the web page's own scripts, or our isolated world. */
export interface JavaScriptWorld {
  session: ProtocolSession;
  /** Id that is unique only within the session. */
  id: number;
  /** Id that is unique in the whole engine. */
  uniqueId: string;
  frameId: string;
  origin: string;
  /** True for our isolated world, which page scripts can't access. */
  isIsolated: boolean;
}

/** Position and scale of a frame's document in the page's main document. */
export interface FramePlacement extends DocumentPositionAndScale {
  /** The visible part of the frame, in the coordinates of the main document. */
  visibleRect: Rect;
}

/** The part of a page that calls our page scripts. */
export interface PageScriptCaller {
  /** Calls a function in a document, by default in the main frame. Returns undefined if the document is gone. */
  callPageScript<N extends keyof PageFunctionsCalledByHost>(
    name: N,
    args: Parameters<PageFunctionsCalledByHost[N]>,
    world?: JavaScriptWorld,
  ): Promise<ReturnType<PageFunctionsCalledByHost[N]> | undefined>;
}

interface DocumentCallbacks {
  onBindingCall(binding: string, payload: string, world: JavaScriptWorld): void;
  onWorldGone(world: JavaScriptWorld): void;
  /** Called before a link or form opens in a new tab, whose page the engine reports without an opener. */
  onNewTabRequested(url: string): void;
}

/** Converts a rectangle from a document's coordinates to those of the surrounding document. */
export const toRectInOuterDocument = ({ x, y, scale }: DocumentPositionAndScale, rect: Rect): Rect => ({
  x: x + rect.x * scale,
  y: y + rect.y * scale,
  width: rect.width * scale,
  height: rect.height * scale,
});

/** Returns the part that two rectangles have in common. */
export function getIntersectionOrEmptyRect(rect: Rect, clip: Rect): Rect {
  const [x, y] = [Math.max(rect.x, clip.x), Math.max(rect.y, clip.y)];
  const width = Math.max(0, Math.min(rect.x + rect.width, clip.x + clip.width) - x);
  const height = Math.max(0, Math.min(rect.y + rect.height, clip.y + clip.height) - y);
  return { x, y, width, height };
}

/**
 * Keeps track of all documents in one page. Frames of other sites run in separate processes with separate sessions;
 * this class treats all frames alike.
 */
export class Documents {
  private readonly _pageSession: ProtocolSession;
  private readonly _callbacks: DocumentCallbacks;
  private readonly _allWorlds = new Set<JavaScriptWorld>();
  private _exposedShadowRootCount = 0;
  /** Whether the engine tells web pages that there is a touch screen and no mouse. */
  private _isTouchEmulated = false;
  /** For each session of a frame: the frame's id, and the session of the surrounding document. */
  private readonly _frameInfoBySession = new Map<ProtocolSession, { frameId: string; outer: ProtocolSession }>();

  constructor(page: ProtocolSession, callbacks: DocumentCallbacks) {
    this._pageSession = page;
    this._callbacks = callbacks;
    this._listenToSession(page);
  }

  /** Installs our page scripts in every document, before the web page's own scripts run. */
  installPageScripts(session = this._pageSession) {
    session.post("Page.enable");
    session.post("Runtime.enable");
    session.post("Runtime.addBinding", { name: messageBindingName, executionContextName: isolatedWorldName });
    // Frames of other sites aren't paused until this script is installed, so their document may exist already.
    const runImmediately = session !== this._pageSession;
    session.post("Page.addScriptToEvaluateOnNewDocument", {
      source: isolatedWorldScriptsSource,
      worldName: isolatedWorldName,
      runImmediately,
    });
    const targetFilter = [{ type: "iframe" }];
    session.post("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: targetFilter,
    });
    if (this._isTouchEmulated) this._applyTouchEmulation(session);
  }

  /** Tells web pages that there is a touch screen and no mouse, or a mouse and no touch screen. */
  setTouchEmulated(isTouchEmulated: boolean) {
    // Skips repetitions. Each would make the engine look for a mouse by itself, and it finds none without a window.
    if (isTouchEmulated === this._isTouchEmulated) return;
    this._isTouchEmulated = isTouchEmulated;
    for (const session of [this._pageSession, ...this._frameInfoBySession.keys()]) this._applyTouchEmulation(session);
  }
  private _applyTouchEmulation(session: ProtocolSession) {
    session.post("Emulation.setTouchEmulationEnabled", { enabled: this._isTouchEmulated, maxTouchPoints: 5 });
  }

  findIsolatedWorld(frameId: string): JavaScriptWorld | undefined {
    return this.isolatedWorlds.findLast((world) => world.frameId === frameId);
  }

  /** The isolated worlds of all documents, one for each. */
  get isolatedWorlds(): JavaScriptWorld[] {
    return [...this._allWorlds].filter(({ isIsolated }) => isIsolated);
  }

  /**
   * Returns the position of a frame in the page's main document. Asks the engine, as the frame itself could give a
   * false one.
   */
  async measureFrame(frameId: string, session: ProtocolSession): Promise<FramePlacement> {
    const frameSession = this._frameInfoBySession.get(session);
    const ownerSession = frameSession?.frameId === frameId ? frameSession.outer : session;
    const { backendNodeId } = await ownerSession.send("DOM.getFrameOwner", { frameId });
    const { model } = await ownerSession.send("DOM.getBoxModel", { backendNodeId });
    const [x = 0, y = 0, right = 0, , , bottom = 0] = model.content;
    const [leftEdge = 0, , rightEdge = 0] = model.border;
    const scale = (rightEdge - leftEdge) / model.width;
    const rectInOwner = { x, y, width: right - x, height: bottom - y };
    // Adds the position of the session's outermost document, to which the values so far are relative.
    const surroundingFrame = this._frameInfoBySession.get(ownerSession);
    if (!surroundingFrame) return { x, y, scale, visibleRect: rectInOwner };
    const surroundingBox = await this.measureFrame(surroundingFrame.frameId, ownerSession);
    const rectInPage = toRectInOuterDocument(surroundingBox, rectInOwner);
    return {
      x: rectInPage.x,
      y: rectInPage.y,
      scale: scale * surroundingBox.scale,
      visibleRect: getIntersectionOrEmptyRect(rectInPage, surroundingBox.visibleRect),
    };
  }

  /** Gives our page scripts access to the closed shadow root that has the focus. Only the engine can do that. */
  async exposeFocusedClosedShadowRoot({ session, id, uniqueId }: JavaScriptWorld) {
    const objectGroup = `closed part ${++this._exposedShadowRootCount}`;
    const closedHostQuery = { expression: "kuvo.getClosedShadowHost()", uniqueContextId: uniqueId, objectGroup };
    const { result: host } = await session.send("Runtime.evaluate", closedHostQuery);
    if (!host.objectId) return;
    const { node } = await session.send("DOM.describeNode", { objectId: host.objectId });
    const closedRoot = node.shadowRoots?.find(({ shadowRootType }) => shadowRootType === "closed");
    if (closedRoot) {
      const shadowRootQuery = { backendNodeId: closedRoot.backendNodeId, executionContextId: id, objectGroup };
      const { object } = await session.send("DOM.resolveNode", shadowRootQuery);
      await session.send("Runtime.callFunctionOn", {
        objectId: host.objectId,
        functionDeclaration: "function (shadowRoot) { kuvo.addClosedShadowRoot(this, shadowRoot) }",
        arguments: [{ objectId: object.objectId }],
      });
    }
    session.post("Runtime.releaseObjectGroup", { objectGroup });
  }

  /** Removes all documents of a session whose process has ended. */
  removeDocumentsOfSession(session = this._pageSession) {
    for (const world of this._allWorlds) if (world.session === session) this._removeWorld(world);
    for (const [inner, { outer }] of this._frameInfoBySession) if (outer === session) this._endFrameSession(inner);
  }

  private _endFrameSession(session: ProtocolSession) {
    this.removeDocumentsOfSession(session);
    this._frameInfoBySession.delete(session);
    session.end();
  }

  private _removeWorld(world: JavaScriptWorld) {
    if (this._allWorlds.delete(world)) this._callbacks.onWorldGone(world);
  }

  private _listenToSession(session: ProtocolSession) {
    const findWorldById = (id: number) =>
      [...this._allWorlds].find((world) => world.session === session && world.id === id);
    session.on("Runtime.executionContextCreated", ({ context: { id, uniqueId, origin, name, auxData } }) => {
      this._allWorlds.add({
        session,
        id,
        uniqueId,
        origin,
        frameId: auxData?.frameId as string,
        isIsolated: name === isolatedWorldName,
      });
    });
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
      const world = findWorldById(executionContextId);
      if (world) this._removeWorld(world);
    });
    session.on("Runtime.executionContextsCleared", () => {
      for (const world of this._allWorlds) if (world.session === session) this._removeWorld(world);
    });
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const world = findWorldById(executionContextId);
      if (world) this._callbacks.onBindingCall(name, payload, world);
    });
    session.on("Page.frameRequestedNavigation", ({ url, disposition }) => {
      if (disposition === "newTab" || disposition === "newWindow") this._callbacks.onNewTabRequested(url);
    });
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const frameSession = session.getOrCreateFrameSession(sessionId);
      this._frameInfoBySession.set(frameSession, { frameId: targetInfo.targetId, outer: session });
      this._listenToSession(frameSession);
      this.installPageScripts(frameSession);
    });
    session.on("Target.detachedFromTarget", ({ sessionId }) => {
      for (const inner of this._frameInfoBySession.keys()) if (inner.id === sessionId) this._endFrameSession(inner);
    });
    if (session !== this._pageSession) {
      // Rejects open calls, as a crashed frame never answers them.
      session.on("Inspector.targetCrashed", () => {
        session.rejectPendingCalls(new PlatformError("disposed", "The frame broke down"));
        this.removeDocumentsOfSession(session);
      });
    }
  }
}
