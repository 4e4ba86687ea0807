import { expect, test } from "vitest";
import { resolveHost } from "./resolve_host.ts";

test("allows public IPv4 servers under their IPv6 addresses, but no local ones", async () => {
  const resolvePublicHost = (host: string) => resolveHost(host, 443, {}, false);
  expect(await resolvePublicHost("[64:ff9b::5db8:d822]")).toMatchObject({
    firstAddress: "64:ff9b::5db8:d822",
    port: 443,
  });
  for (const host of ["[64:ff9b::c0a8:101]", "[64:ff9b::ac1f:ff01]", "[64:ff9b::]"])
    await expect(resolvePublicHost(host), host).rejects.toMatchObject({ kind: "refused" });
});
