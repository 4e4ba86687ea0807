import { lookup } from "node:dns/promises";
import { BlockList, isIP, type LookupFunction, setDefaultAutoSelectFamilyAttemptTimeout } from "node:net";
import { PlatformError } from "../../src/platform/platform_error.ts";

/**
 * Of a server's addresses Node gives each but the last a quarter of a second to answer, and doesn't come back to it. On
 * a slow or long line that would leave only the last one, which a machine without IPv6 may be unable to reach.
 */
setDefaultAutoSelectFamilyAttemptTimeout(1000);

const local = new BlockList();
for (const [net, prefix] of [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["100.64.0.0", 10],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.0.0.0", 24],
  ["192.168.0.0", 16],
  ["198.18.0.0", 15],
  ["224.0.0.0", 4],
  ["240.0.0.0", 4],
] as const) {
  local.addSubnet(net, prefix, "ipv4");
  // Where a network itself has only IPv6, its name service gives servers of the web such addresses, too.
  local.addSubnet(`64:ff9b::${net}`, 96 + prefix, "ipv6");
}
for (const [net, prefix] of [
  ["::", 96],
  ["64:ff9b:1::", 48],
  ["2002::", 16],
  ["fc00::", 7],
  ["fe80::", 10],
  ["fec0::", 10],
  ["ff00::", 8],
] as const) {
  local.addSubnet(net, prefix, "ipv6");
}

/**
 * True for an address of this machine, this network or none: what a stranger's script must not reach through us. An
 * IPv4 address in IPv6 form is judged as the IPv4 address that it is.
 */
function isLocalAddress(address: string): boolean {
  const family = isIP(address);
  return family === 0 || local.check(address, family === 4 ? "ipv4" : "ipv6");
}

export interface Place {
  /** The likeliest, for who tries only one. */
  address: string;
  /** All of the name's addresses, for `lookupOf`: connecting tries them in turn. */
  addresses: { address: string; family: number }[];
  port: number;
}

/**
 * Where a name leads: to a stand-in of ours when the configuration lists it, else by the name service. The caller must
 * connect to exactly these addresses (`lookupOf`), or a name that changes its address gets past the check.
 */
export async function resolvePlace(
  host: string,
  port: number,
  localNames: Record<string, string>,
  trusted: boolean,
): Promise<Place> {
  const name = host
    .replace(/^\[|\]$/g, "")
    .replace(/\.$/, "")
    .toLowerCase();
  const ours = localNames[name];
  if (ours) {
    const [address = "127.0.0.1", own] = ours.split(":");
    return { address, addresses: [{ address, family: 4 }], port: Number(own ?? port) };
  }
  const addresses = isIP(name)
    ? [{ address: name, family: isIP(name) }]
    : await lookup(name, { all: true }).catch(() => {
        throw new PlatformError("network", "The name can't be found");
      });
  if (!trusted && addresses.some(({ address }) => isLocalAddress(address))) {
    throw new PlatformError("refused", "Local addresses can't be reached from here");
  }
  return { address: addresses[0]!.address, addresses, port };
}

/** For a socket's options: it connects to these addresses and asks no name service again. */
export const lookupOf =
  ({ address, addresses }: Place): LookupFunction =>
  (_name, options, done) => {
    if (options.all) done(null, addresses);
    else done(null, address, addresses[0]!.family);
  };
