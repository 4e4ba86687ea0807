/*
 * Runs both text functions for events against tables of input and expected output. Each test gets
 * its own platform with a fixed game site, because `parseEventHtml` resolves links against that
 * address.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { parseEventHtml, processEventMessage } from "./events_timeline_fixes.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform({
    // Replaces only `gameSite` and copies the other settings. The expected links below all start
    // with this address, except the one to another host.
    changeConfig: (config) => ({ ...config, client: { ...config.client, gameSite: "https://www.zendra.com" } }),
  });
});
afterEach(() => platform.end());

test.each([
  ["[ <a href=x>view</a> ]", "(<a href=x>view</a>)"],
  ["won [view]", "won (view)"],
  ["[preview]", "[preview]"],
  ["Ready. Please click here to collect your funds.", "Ready. Collect"],
  ["[View the details here!]", "(view)"],
])("shortens %s to %s", (text, shortenedText) => {
  expect(processEventMessage(text)).toBe(shortenedText);
});

/**
 * Writes the runs as one string, so that a case can show their borders: `*` marks bold, angle
 * brackets hold the link and `|` separates runs. "Hit by |*Abc|." stands for three runs, the
 * second of them bold.
 */
const formatRuns = (html: string) =>
  parseEventHtml(html)
    .map(({ text, isBold, url }) => `${isBold ? "*" : ""}${text}${url ? `<${url}>` : ""}`)
    .join("|");

test.each([
  ["Hit by <b>Abc</b> .", "Hit by |*Abc|."],
  ["A<br>B<BR/>C <span class=x>D</span>", "A\nB\nC D"],
  ["<b class='x'>Fox &amp; Thistle</b> &lt;3", "*Fox & Thistle| <3"],
  ["<a href='http://www.zendra.com/profiles.php?XID=1#a'>Ann</a>", "Ann<https://www.zendra.com/profiles.php?XID=1#a>"],
  ["<a href = http://www.zendra.com/x.php>X</a>", "X<https://www.zendra.com/x.php>"],
  ['<a href="/x.php"><b>X</b></a> , Y', "*X<https://www.zendra.com/x.php>|, Y"],
  ['<a href="https://elsewhere.com/www.zendra.com">X</a>', "X<https://elsewhere.com/www.zendra.com>"],
  // Links to anything but web pages become plain text.
  ['<a href="javascript:alert(1)">X</a>', "X"],
  ['<a href="java&#9;script:alert(1)">X</a>', "X"],
  ['<a href="data:text/html,x">X</a><a>Y</a>', "XY"],
  ['<img src=x onerror="alert(1)">Hi', "Hi"],
  // Shortens long runs of combining marks, which would slow down rendering.
  [`e\u0301a${"\u0308".repeat(5000)}`, `e\u0301a${"\u0308".repeat(8)}`],
])("parses %s as %s", (html, text) => {
  expect(formatRuns(html)).toBe(text);
});
