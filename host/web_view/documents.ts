import type { Rect } from "../../src/platform/picture_wire.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { Session } from "./protocol.ts";
import { world, worldBinding, worldSource } from "./scripts_in_page.ts";
import type { Origin } from "./told_by_page.ts";

/** One script world of one document, as the engine tells it. */
export interface Place {
  session: Session;
  id: number;
  uniqueId: string;
  frame: string;
  origin: string;
  /** The one with our functions, which the page can neither see nor change. */
  isOurs: boolean;
}

/** Where a frame's document lies in the page's main one. */
export interface Box extends Origin {
  /** The part of that one where it can be seen. */
  seen: Rect;
}

/** From a document's own coordinates to those around it. */
export const within = ({ x, y, scale }: Origin, rect: Rect): Rect => ({
  x: x + rect.x * scale,
  y: y + rect.y * scale,
  width: rect.width * scale,
  height: rect.height * scale,
});

/** The part of a rectangle that lies in another one. */
export function cut(rect: Rect, by: Rect): Rect {
  const [x, y] = [Math.max(rect.x, by.x), Math.max(rect.y, by.y)];
  const width = Math.max(0, Math.min(rect.x + rect.width, by.x + by.width) - x);
  const height = Math.max(0, Math.min(rect.y + rect.height, by.y + by.height) - y);
  return { x, y, width, height };
}

/**
 * All documents of one page. A frame of another site lives in a process of its own, and the engine has a session of its
 * own for it; here they are all alike.
 */
export class Documents {
  private readonly _page: Session;
  private readonly _onCall: (binding: string, payload: string, place: Place) => void;
  private readonly _onGone: (place: Place) => void;
  private readonly _places = new Set<Place>();
  private _opened = 0;
  /** For each session but the page's: the frame that it is about, and the session that has what is around it. */
  private readonly _frames = new Map<Session, { frame: string; outer: Session }>();

  constructor(page: Session, onCall: Documents["_onCall"], onGone: Documents["_onGone"]) {
    this._page = page;
    this._onCall = onCall;
    this._onGone = onGone;
    this._listen(page);
  }

  /** Puts our functions into every document, ahead of the page's own scripts. */
  prepare(session = this._page) {
    session.post("Page.enable");
    session.post("Runtime.enable");
    session.post("Runtime.addBinding", { name: worldBinding, executionContextName: world });
    // Frames of other sites don't wait for us: their document may be there already.
    const runImmediately = session !== this._page;
    session.post("Page.addScriptToEvaluateOnNewDocument", { source: worldSource, worldName: world, runImmediately });
    const filter = [{ type: "iframe" }];
    session.post("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter });
  }

  /** The page's own scripts in this frame, or our functions there. */
  placeIn(frame: string, isOurs: boolean): Place | undefined {
    return [...this._places].findLast((place) => place.frame === frame && place.isOurs === isOurs);
  }

  get ours(): Place[] {
    return [...this._places].filter(({ isOurs }) => isOurs);
  }

  /** Where the frame lies in the page's main document. The engine knows; a frame needn't be asked, nor believed. */
  async boxOf(frame: string, session: Session): Promise<Box> {
    const own = this._frames.get(session);
    const holder = own?.frame === frame ? own.outer : session;
    const { backendNodeId } = await holder.send("DOM.getFrameOwner", { frameId: frame });
    const { model } = await holder.send("DOM.getBoxModel", { backendNodeId });
    const [x = 0, y = 0, right = 0, , , bottom = 0] = model.content;
    const [left = 0, , end = 0] = model.border;
    const scale = (end - left) / model.width;
    const seen = { x, y, width: right - x, height: bottom - y };
    // Counted from the outermost document that this session has.
    const around = this._frames.get(holder);
    if (!around) return { x, y, scale, seen };
    const outer = await this.boxOf(around.frame, holder);
    const inPage = within(outer, seen);
    return { x: inPage.x, y: inPage.y, scale: scale * outer.scale, seen: cut(inPage, outer.seen) };
  }

  /** The focus lies where no script can see. The engine lets our functions in. */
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

  /** The process is gone, and with it all that was there. */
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
      // It would never answer again, and what waits for it would stand still.
      session.on("Inspector.targetCrashed", () => {
        session.rejectCalls(new PlatformError("disposed", "The frame broke down"));
        this.forget(session);
      });
    }
  }
}
