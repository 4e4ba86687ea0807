/*
 * Registers secrets in the module's shared registry, then checks what `redactSecrets` leaves of
 * texts that contain them.
 */
import { expect, test } from "vitest";
import { keepOutOfLogs, redactSecrets } from "./log.ts";

const base64 = (text: string) => Buffer.from(text).toString("base64");

test("removes a secret from log texts in all its encoded forms", () => {
  // Its base64 form holds "+" and "==", so the base64url and URL-encoded variants differ from it.
  const testSecret = "pässword?>~1";
  keepOutOfLogs(testSecret);
  // Its base64 beginning "cMOkc3N3b" also starts the longer secret's base64, so the longer form
  // has to be replaced first.
  keepOutOfLogs("pässwo");
  const encodedSecrets = [
    testSecret,
    base64(testSecret),
    Buffer.from(testSecret).toString("base64url"),
    base64(`${testSecret} and more`),
  ];
  for (const form of encodedSecrets.flatMap((text) => [text, encodeURIComponent(text)])) {
    // The tail pattern admits the encoded " and more".
    expect(redactSecrets(`Not "${form}"!`)).toMatch(/^Not "\*\*\*[\w%=]*"!$/);
  }
});

test("keeps a password that is a common word in log texts, but removes its encoded form", () => {
  for (const commonWord of ["password", "Email", "2026", "GAME"]) keepOutOfLogs(commonWord);
  const refusalText = "Email or password incorrect on 2026-01-02 at the GAME. Basic information";
  expect(redactSecrets(refusalText)).toBe(refusalText);
  expect(redactSecrets(`Sent ${base64("password")}, Basic dXNlcjpwYXNz`)).toBe("Sent ***, Basic ***");
});
