import type { Rect } from "../../src/platform/picture_wire.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { Session } from "./protocol.ts";
import { world, worldBinding, worldSource } from "./scripts_in_page.ts";
import type { Origin } from "./told_by_page.ts";

/** One script world of one document in the engine: that of the web page's own scripts, or our isolated world. */
export interface Place {
  session: Session;
  id: number;
  uniqueId: string;
  frame: string;
  origin: string;
  /** True for our isolated world, which page scripts can't access. */
  isOurs: boolean;
}

/** Position and scale of a frame's document in the page's main document. */
export interface Box extends Origin {
  /** The visible part of the frame, in the coordinates of the main document. */
  seen: Rect;
}

/** Converts a rectangle from a document's coordinates to those of the surrounding document. */
export const within = ({ x, y, scale }: Origin, rect: Rect): Rect => ({
  x: x + rect.x * scale,
  y: y + rect.y * scale,
  width: rect.width * scale,
  height: rect.height * scale,
});

/** Returns the part that two rectangles have in common. */
export function cut(rect: Rect, by: Rect): Rect {
  const [x, y] = [Math.max(rect.x, by.x), Math.max(rect.y, by.y)];
  const width = Math.max(0, Math.min(rect.x + rect.width, by.x + by.width) - x);
  const height = Math.max(0, Math.min(rect.y + rect.height, by.y + by.height) - y);
  return { x, y, width, height };
}

/**
 * Keeps track of all documents in one page. Frames of other sites run in separate processes with separate sessions;
 * this class treats all frames alike.
 */
export class Documents {
  private readonly _page: Session;
  private readonly _onCall: (binding: string, payload: string, place: Place) => void;
  private readonly _onGone: (place: Place) => void;
  private readonly _places = new Set<Place>();
  private _opened = 0;
  /** For each session of a frame: the frame's id, and the session of the surrounding document. */
  private readonly _frames = new Map<Session, { frame: string; outer: Session }>();

  constructor(page: Session, onCall: Documents["_onCall"], onGone: Documents["_onGone"]) {
    this._page = page;
    this._onCall = onCall;
    this._onGone = onGone;
    this._listen(page);
  }

  /** Installs our page scripts in every document, before the web page's own scripts run. */
  prepare(session = this._page) {
    session.post("Page.enable");
    session.post("Runtime.enable");
    session.post("Runtime.addBinding", { name: worldBinding, executionContextName: world });
    // The engine doesn't hold up frames of other sites, so their document may exist already.
    const runImmediately = session !== this._page;
    session.post("Page.addScriptToEvaluateOnNewDocument", { source: worldSource, worldName: world, runImmediately });
    const filter = [{ type: "iframe" }];
    session.post("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter });
  }

  /** Finds a script world of this frame: our isolated world, or that of the web page's own scripts. */
  placeIn(frame: string, isOurs: boolean): Place | undefined {
    return [...this._places].findLast((place) => place.frame === frame && place.isOurs === isOurs);
  }

  get ours(): Place[] {
    return [...this._places].filter(({ isOurs }) => isOurs);
  }

  /**
   * Returns the position of a frame in the page's main document. Asks the engine, as the frame itself could give a
   * false one.
   */
  async boxOf(frame: string, session: Session): Promise<Box> {
    const own = this._frames.get(session);
    const holder = own?.frame === frame ? own.outer : session;
    const { backendNodeId } = await holder.send("DOM.getFrameOwner", { frameId: frame });
    const { model } = await holder.send("DOM.getBoxModel", { backendNodeId });
    const [x = 0, y = 0, right = 0, , , bottom = 0] = model.content;
    const [left = 0, , end = 0] = model.border;
    const scale = (end - left) / model.width;
    const seen = { x, y, width: right - x, height: bottom - y };
    // The position is still relative to the outermost document of this session.
    const around = this._frames.get(holder);
    if (!around) return { x, y, scale, seen };
    const outer = await this.boxOf(around.frame, holder);
    const inPage = within(outer, seen);
    return { x: inPage.x, y: inPage.y, scale: scale * outer.scale, seen: cut(inPage, outer.seen) };
  }

  /** Gives our page scripts access to the closed shadow root that has the focus. Only the engine can do that. */
  async openPart({ session, id, uniqueId }: Place) {
    const objectGroup = `closed part ${++this._opened}`;
    const asked = { expression: "kuvo.closedPart()", uniqueContextId: uniqueId, objectGroup };
    const { result: host } = await session.send("Runtime.evaluate", asked);
    if (!host.objectId) return;
    const { node } = await session.send("DOM.describeNode", { objectId: host.objectId });
    const part = node.shadowRoots?.find(({ shadowRootType }) => shadowRootType === "closed");
    if (part) {
      const wanted = { backendNodeId: part.backendNodeId, executionContextId: id, objectGroup };
      const { object } = await session.send("DOM.resolveNode", wanted);
      await session.send("Runtime.callFunctionOn", {
        objectId: host.objectId,
        functionDeclaration: "function (part) { kuvo.enter(this, part) }",
        arguments: [{ objectId: object.objectId }],
      });
    }
    session.post("Runtime.releaseObjectGroup", { objectGroup });
  }

  /** Removes all documents of a session whose process has ended. */
  forget(session = this._page) {
    for (const place of this._places) if (place.session === session) this._forget(place);
    for (const [inner, { outer }] of this._frames) if (outer === session) this._end(inner);
  }

  private _end(session: Session) {
    this.forget(session);
    this._frames.delete(session);
    session.end();
  }

  private _forget(place: Place) {
    if (this._places.delete(place)) this._onGone(place);
  }

  private _listen(session: Session) {
    const placeOf = (id: number) => [...this._places].find((place) => place.session === session && place.id === id);
    session.on("Runtime.executionContextCreated", ({ context: { id, uniqueId, origin, name, auxData } }) => {
      this._places.add({ session, id, uniqueId, origin, frame: auxData?.frameId as string, isOurs: name === world });
    });
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
      const place = placeOf(executionContextId);
      if (place) this._forget(place);
    });
    session.on("Runtime.executionContextsCleared", () => {
      for (const place of this._places) if (place.session === session) this._forget(place);
    });
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const place = placeOf(executionContextId);
      if (place) this._onCall(name, payload, place);
    });
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const inner = session.inner(sessionId);
      this._frames.set(inner, { frame: targetInfo.targetId, outer: session });
      this._listen(inner);
      this.prepare(inner);
    });
    session.on("Target.detachedFromTarget", ({ sessionId }) => {
      for (const inner of this._frames.keys()) if (inner.id === sessionId) this._end(inner);
    });
    if (session !== this._page) {
      // Rejects open calls, as a crashed frame never answers them.
      session.on("Inspector.targetCrashed", () => {
        session.rejectCalls(new PlatformError("disposed", "The frame broke down"));
        this.forget(session);
      });
    }
  }
}
