import { expect, test } from "vitest";
import { matchesPattern } from "./match_pattern.ts";
import { parseHeader, tryParseHeader } from "./script_header.ts";
import { UserScriptModel } from "./user_script_model.ts";
import { isNewerVersion } from "./version_model.ts";

test("parses the valid rows of a script header", () => {
  const source = `
   // ==UserScript==
// @NAME     My script \r
//  @version 9
//@version   8
// @version  1.2
// @version  1.2.3
// @match    https://a.test/*
// @include  *://*/c*
// @exclude  *://*/b*
// @grant    none
// @grant
// @require  https://a.test/lib.js
// @Match    *.b.test/*
// @run-at   document-idle
// @downloadURL https://a.test/x.user.js
// ==/UserScript==
// @name     Not mine
run();`;
  expect(parseHeader(source)).toEqual({
    name: "My script",
    version: "1.2.3",
    matches: ["https://a.test/*", "*.b.test/*"],
    includes: ["*://*/c*"],
    excludes: ["*://*/b*"],
    grants: ["none", ""],
    requires: ["https://a.test/lib.js"],
    injectionTime: "document-idle",
    downloadURL: "https://a.test/x.user.js",
    source,
  });
  expect(parseHeader("// ==UserScript==\n// ==/UserScript==")).toMatchObject({ name: null, matches: ["*"] });
});

test.each([
  "alert(1)",
  "// ==UserScript==\n// @name Never closed",
  "//  ==UserScript==\n// @name Two blanks\n// ==/UserScript==",
  "x(); // ==UserScript==\n// @name Not at a line's start\n// ==/UserScript==",
])("finds no header in %j", (source) => {
  expect(() => parseHeader(source)).toThrow("No header found in userscript.");
  expect(tryParseHeader(source)).toBe(undefined);
});

test.each([
  ["*", "about:blank", true],
  ["https://www.zendra.com/gym.php*", "https://www.zendra.com/gym.php?x=1", true],
  ["https://www.zendra.com/gym.php*", "http://www.zendra.com/gym.php", false],
  ["https://www.zendra.com/gym.php", "https://www.zendra.com/gym.php?x=1", false],
  ["https://www.zendra.com", "https://www.zendra.com", true],
  ["https://www.zendra.com", "https://www.zendra.com/a/b?c", true],
  ["*.zendra.com", "http://zendra.com/x", true],
  ["*.zendra.com/*", "https://a.b.zendra.com/", true],
  ["*.zendra.com/*", "https://a.zendra.com/", true],
  ["*.zendra.com/*", "https://evilzendra.com/", false],
  ["*://*.zendra.com/*", "https://zendra.com.evil.test/", false],
  ["https://www.zendra.com/*", "https://evil.test/?https://www.zendra.com/", false],
  ["*://*/loader.php?sid=attack*", "https://www.zendra.com/loader.php?sid=attack&user2ID=1", true],
  ["www.zendra.com/a.b", "https://www.zendra.com/aXb", false],
  ["http*://zendra.com/x*", "https://zendra.com/x", true],
  ["https://www.zendra.com/item.php", "https://www.zendra.com/item.php#medical-items", true],
  ["*://*/factions.php*#/tab=armoury*", "https://www.zendra.com/factions.php?step=your#/tab=crimes", false],
  ["https://www.zendra.com/*", "file:///etc/passwd", false],
])("matches the pattern %s with %s: %s", (pattern, url, matches) => {
  expect(matchesPattern(pattern, url)).toBe(matches);
});

test.each([
  ["https://www.zendra.com/gym.php*", "https://www.zendra.com/gym.php?x=1", true],
  ["*gym.php", "https://www.zendra.com/gym.php#/stats", true],
  ["*gym.php", "https://www.zendra.com/gym.php?x=1", false],
  ["*://*.zendra.com/gym.php", "https://zendra.com/gym.php", true],
  ["/[?&]SID=attack/", "https://www.zendra.com/page.php?sid=attack", true],
  ["/(/", "https://www.zendra.com/(", false],
  ["*", "https://www.zendra.com/", true],
])("excludes by the pattern %s the page %s: %s", (pattern, url, isExcluded) => {
  const source = `// ==UserScript==\n// @name x\n// @exclude https://other.test/*\n// @exclude ${pattern}\n// ==/UserScript==`;
  const script = UserScriptModel.fromMetaMap(parseHeader(source));
  expect(script.shouldInject(url)).toBe(!isExcluded);
});

test.each([
  ["", ["gym", "city", "elsewhere"]],
  ["// @include *gym.php*", ["gym"]],
  ["// @include http*://*.Zendra.com/*", ["gym", "city"]],
  ["// @include /GYM|city/", ["gym", "city"]],
  ["// @match https://www.zendra.com/city.php\n// @include *gym.php*", ["gym", "city"]],
  ["// @include *\n// @exclude *gym.php*", ["city", "elsewhere"]],
])("with the header rows %j, a script runs on %j", (rows, expected) => {
  const source = `// ==UserScript==\n// @name x\n${rows}\n// ==/UserScript==`;
  const script = UserScriptModel.fromMetaMap(parseHeader(source));
  const pages = {
    gym: "https://www.zendra.com/gym.php?x=1",
    city: "https://www.zendra.com/city.php",
    elsewhere: "https://elsewhere.test/?from=https://www.zendra.com/",
  };
  const matchingPages = Object.entries(pages).filter(([, url]) => script.shouldInject(url));
  expect(matchingPages.map(([name]) => name)).toEqual(expected);
});

test.each([
  ["1.2.10", "1.2.9", true],
  ["1.2.3", "1.2.3-beta", true],
  ["1.2.3-beta", "1.2.3", false],
  ["1.2.3-beta.2", "1.2.3-beta.1", true],
  ["1.2.3-beta.1", "1.2.3-beta", true],
  ["1.2.3-beta.10", "1.2.3-beta.9", true],
  ["1.2.3-rc", "1.2.3-beta", true],
  ["1.2.3", "1.2.3", false],
  ["1.5", "2.0", false],
  ["2.0", "1.5", true],
  ["1.2.0.1", "1.2", true],
  ["1.2", "1.2.0.1", false],
  ["alpha", "beta", true],
  ["beta", "alpha", true],
  ["alpha", "alpha", false],
])("compares versions: %s is newer than %s: %s", (remote, local, newer) => {
  expect(isNewerVersion(remote, local)).toBe(newer);
});
