/*
 * Checks which pictures a press may refer to, and when the page looked like them. Each test moves
 * a fake clock before it reports a picture or a press, as the history reads the current time in
 * both cases.
 */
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
  // For 130 ms, the press comes at 12,230: picture 1 is the last one drawn by 12,080, picture 2
  // the last by 12,120, so both count.
  const timeSpans = pictures.getTimeSpansOfSeenPictures(2);
  // The old picture's span lies at 11,600, the new one's at 12,000.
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
  // Picture 2 has been visible for 130 ms, but 150 ms ago the old document's picture was still on
  // screen.
  expect(pictures.getTimeSpansOfSeenPictures(2)).toEqual([]);
  vi.setSystemTime(12_300);
  expect(pictures.getTimeSpansOfSeenPictures(2)).toHaveLength(1);
});

test.each([
  { missing: "the next picture hasn't arrived", laterPictures: [] },
  {
    missing: "an equal picture was made right after the change",
    laterPictures: [
      { number: 1, madeAt: 12_018, arrivesAt: 12_264 },
      { number: 2, madeAt: 12_230, arrivesAt: 12_343 },
    ],
  },
])("takes a slow engine's picture as older than a change of the page although $missing", ({ laterPictures }) => {
  const pictures = new SentPictureHistory();
  vi.setSystemTime(10_200);
  pictures.rememberPicture(1, 10_000);
  pictures.recordWhenDrawn(1);
  for (const { number, madeAt, arrivesAt } of laterPictures) {
    vi.setSystemTime(arrivesAt);
    if (number === 1) pictures.markNewestAsStillMatchingPage(madeAt);
    else pictures.rememberPicture(number, madeAt);
  }
  vi.setSystemTime(12_420);
  // Without later pictures, delivery lags by 200 - 50 = 150 ms, giving 12,420 - 400 - 150 =
  // 11,870. With them, the lag averages about 136 ms, giving 12,018 - 60 - 136 = 11,822.
  const timeSpans = pictures.getTimeSpansOfSeenPictures(1);
  expect(timeSpans.map(({ to }) => to < 12_000)).toEqual([true]);
});
