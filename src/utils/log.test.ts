import { expect, test } from "vitest";
import { keepOutOfLogs, redactSecrets } from "./log.ts";

const base64 = (text: string) => Buffer.from(text).toString("base64");

test("removes a secret from log texts in all its encoded forms", () => {
  const secret = "pässword?>~1";
  keepOutOfLogs(secret);
  keepOutOfLogs("pässwo");
  const forms = [secret, base64(secret), Buffer.from(secret).toString("base64url"), base64(`${secret} and more`)];
  for (const form of forms.flatMap((text) => [text, encodeURIComponent(text)])) {
    expect(redactSecrets(`Not "${form}"!`)).toMatch(/^Not "\*\*\*[\w%=]*"!$/);
  }
});

test("keeps a password that is a common word in log texts, but removes its encoded form", () => {
  for (const commonWord of ["password", "Email", "2026", "GAME"]) keepOutOfLogs(commonWord);
  const refusal = "Email or password incorrect on 2026-01-02 at the GAME. Basic information";
  expect(redactSecrets(refusal)).toBe(refusal);
  expect(redactSecrets(`Sent ${base64("password")}, Basic dXNlcjpwYXNz`)).toBe("Sent ***, Basic ***");
});
