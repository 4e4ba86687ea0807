import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SentPictureHistory } from "./sent_pictures.ts";

beforeEach(() => void vi.useFakeTimers({ now: 10_000 }));
afterEach(() => void vi.useRealTimers());

test.each([
  { drawnMsAgo: 60, seen: "the old picture", isOldSeen: true, isNewSeen: false },
  { drawnMsAgo: 130, seen: "either picture", isOldSeen: true, isNewSeen: true },
  { drawnMsAgo: 200, seen: "the new picture", isOldSeen: false, isNewSeen: true },
])("takes a press $drawnMsAgo ms after a new picture as meant for $seen", ({ drawnMsAgo, isOldSeen, isNewSeen }) => {
  const pictures = new SentPictureHistory();
  pictures.rememberPicture(1, 10_000);
  pictures.recordWhenDrawn(1);
  vi.setSystemTime(12_000);
  pictures.rememberPicture(2, 12_000);
  vi.setSystemTime(12_100);
  pictures.recordWhenDrawn(2);
  vi.setSystemTime(12_100 + drawnMsAgo);
  const timeSpans = pictures.getTimeSpansOfSeenPictures(2);
  expect(timeSpans.map(({ to }) => to >= 12_000)).toEqual([
    ...(isOldSeen ? [false] : []),
    ...(isNewSeen ? [true] : []),
  ]);
});

test("takes no press for a document that has only just appeared", () => {
  const pictures = new SentPictureHistory();
  pictures.rememberPicture(1, 10_000);
  pictures.recordWhenDrawn(1);
  vi.setSystemTime(12_000);
  pictures.rememberPicture(2, 12_000);
  pictures.markNewestAsFirstOfDocument();
  pictures.recordWhenDrawn(2);
  vi.setSystemTime(12_130);
  expect(pictures.getTimeSpansOfSeenPictures(2)).toEqual([]);
  vi.setSystemTime(12_300);
  expect(pictures.getTimeSpansOfSeenPictures(2)).toHaveLength(1);
});
