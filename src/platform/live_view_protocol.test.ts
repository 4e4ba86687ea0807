import { expect, test } from "vitest";
import { decodePicture, encodePicture, getFieldRectAfterScroll, type VisibleTextField } from "./live_view_protocol.ts";

test("decodes a picture as it was encoded", () => {
  const picture = { view: 3, picture: 70_000, width: 412, height: 780.5, pageScale: 1.25, scrollX: 2, scrollY: 90_001 };
  const jpeg = new Uint8Array([255, 216, 0]);
  expect(decodePicture(encodePicture(picture, jpeg).buffer)).toEqual({ ...picture, jpeg });
});

test("moves fields with the scrolled web page, unless they are fixed", () => {
  const textFieldType = { type: "text", inputMode: "", enterHint: "", autocapitalize: "", autocorrects: true };
  const field: VisibleTextField = { x: 10, y: 100, width: 50, height: 20, fixed: false, ...textFieldType };
  const [measuredOffset, currentPicture] = [
    { scrollX: 0, scrollY: 30 },
    { scrollX: 5, scrollY: 50, pageScale: 2 },
  ];
  expect(getFieldRectAfterScroll(field, measuredOffset, currentPicture)).toEqual({
    x: 0,
    y: 60,
    width: 50,
    height: 20,
  });
  expect(getFieldRectAfterScroll({ ...field, fixed: true }, measuredOffset, currentPicture)).toEqual({
    x: 10,
    y: 100,
    width: 50,
    height: 20,
  });
});
