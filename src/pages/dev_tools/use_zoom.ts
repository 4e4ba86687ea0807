/*
 * Turns pointer and wheel events into a CSS transform. The handlers remember the last point of
 * each finger: with two fingers, the change of their distance scales the image, and with one, the
 * movement shifts it. Points and moved distance are refs because changing them needs no render;
 * only the transform is state.
 */
import { type PointerEvent, useRef, useState, type WheelEvent } from "react";

interface Point {
  x: number;
  y: number;
}
interface ImageTransform extends Point {
  scale: number;
}

const initialTransform: ImageTransform = { x: 0, y: 0, scale: 1 };
const maxImageScale = 8;
/** Movement in px that still counts as a tap, because a resting finger is never quite still. */
const maxTapMovementPx = 5;

/** Lets the user zoom an image with two fingers or the mouse wheel, and move it with one finger. */
export function useImageZoom() {
  const [imageTransform, setImageTransform] = useState(initialTransform);
  const fingerPoints = useRef(new Map<number, Point>());
  const movedPx = useRef(0);

  const zoomBy = (factor: number) =>
    setImageTransform(({ x, y, scale }) => {
      // Keeps the scale from 1 to 8: doubling a scale of 6 gives 8, not 12.
      const newScale = Math.min(maxImageScale, Math.max(1, scale * factor));
      // At scale 1 the offset is dropped, too. Otherwise it grows with the scale, so that the same
      // part of the image stays at the transform origin: x 30 at scale 2 becomes 45 at scale 3.
      return newScale === 1
        ? initialTransform
        : { x: (x * newScale) / scale, y: (y * newScale) / scale, scale: newScale };
    });
  const getFingerDistance = () => {
    // A map keeps its insertion order, so these are the two fingers that have been down longest. A
    // third one is ignored.
    const [one, other] = [...fingerPoints.current.values()];
    return one && other ? Math.hypot(one.x - other.x, one.y - other.y) : 0;
  };
  const removeFinger = (event: PointerEvent) => void fingerPoints.current.delete(event.pointerId);

  return {
    transform: `translate(${imageTransform.x}px, ${imageTransform.y}px) scale(${imageTransform.scale})`,
    reset: () => setImageTransform(initialTransform),
    /** Whether the last touch was a movement instead of a tap. */
    hasDraggedImage: () => movedPx.current > maxTapMovementPx,
    handlers: {
      onPointerDown(event: PointerEvent) {
        // Only the first finger starts a new count. A second one must not reset it, or a pinch
        // could pass for a tap.
        if (fingerPoints.current.size === 0) movedPx.current = 0;
        fingerPoints.current.set(event.pointerId, { x: event.clientX, y: event.clientY });
        // Keeps the events coming after the finger has left the element. Without its pointerup,
        // the finger would stay in the map.
        event.currentTarget.setPointerCapture(event.pointerId);
      },
      onPointerMove(event: PointerEvent) {
        const previousPoint = fingerPoints.current.get(event.pointerId);
        // A mouse also moves without a pressed button, and then has no stored point.
        if (!previousPoint) return;
        // Must be measured before the new point is stored. Distances of 100 and then 150 zoom by
        // 1.5; measured afterwards, the factor would always be 1.
        const previousDistance = getFingerDistance();
        const [dx, dy] = [event.clientX - previousPoint.x, event.clientY - previousPoint.y];
        // Adds up the path, not the distance from the start: 3 px away and 3 px back make 6, which
        // is no longer a tap.
        movedPx.current += Math.hypot(dx, dy);
        fingerPoints.current.set(event.pointerId, { x: event.clientX, y: event.clientY });
        if (previousDistance > 0) zoomBy(getFingerDistance() / previousDistance);
        else setImageTransform((now) => (now.scale === 1 ? now : { ...now, x: now.x + dx, y: now.y + dy }));
      },
      onPointerUp: removeFinger,
      onPointerCancel: removeFinger,
      // The exponential makes opposite turns cancel out: a deltaY of -100 zooms by about 1.4, and
      // 100 by about 0.72.
      onWheel: (event: WheelEvent) => zoomBy(Math.exp(-event.deltaY / 300)),
    },
  };
}
