import { lookup } from "node:dns/promises";
import { BlockList, isIP, type LookupFunction, setDefaultAutoSelectFamilyAttemptTimeout } from "node:net";
import { PlatformError } from "../../src/platform/platform_error.ts";

/**
 * Node.js tries a server's addresses in turn and by default waits only 250 ms for each but the last. On a slow
 * connection only the last address would remain, which may be an IPv6 address that this computer can't reach.
 */
setDefaultAutoSelectFamilyAttemptTimeout(1000);

const localAddressRanges = new BlockList();
for (const [network, prefixLength] of [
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
  localAddressRanges.addSubnet(network, prefixLength, "ipv4");
  // Networks that only support IPv6 use these addresses for IPv4 servers (NAT64).
  localAddressRanges.addSubnet(`64:ff9b::${network}`, 96 + prefixLength, "ipv6");
}
for (const [network, prefixLength] of [
  ["::", 96],
  ["64:ff9b:1::", 48],
  ["2002::", 16],
  ["fc00::", 7],
  ["fe80::", 10],
  ["fec0::", 10],
  ["ff00::", 8],
] as const) {
  localAddressRanges.addSubnet(network, prefixLength, "ipv6");
}

/**
 * Returns whether the address belongs to this computer or its network, where untrusted scripts must not send requests.
 * IPv4 addresses in IPv6 form are checked as IPv4 addresses. True if the text is no address.
 */
export function isLocalAddress(address: string): boolean {
  const family = isIP(address);
  return family === 0 || localAddressRanges.check(address, family === 4 ? "ipv4" : "ipv6");
}

export interface ResolvedHost {
  /** The first address, for callers that try only one. */
  firstAddress: string;
  /** All addresses of the host name, which a socket tries in turn (see `createFixedLookup`). */
  addresses: { address: string; family: number }[];
  port: number;
}

/**
 * Resolves a host name: to a local stand-in if the configuration lists the name, otherwise by DNS. Throws if DNS
 * returns an address of the local network, unless `allowsLocalAddresses` is set. The caller must connect to these
 * addresses, by means of `createFixedLookup`. A second DNS request could return an address that wasn't checked.
 */
export async function resolveHost(
  host: string,
  port: number,
  addressesByHostName: Record<string, string>,
  allowsLocalAddresses: boolean,
): Promise<ResolvedHost> {
  const normalizedHost = host
    .replace(/^\[|\]$/g, "")
    .replace(/\.$/, "")
    .toLowerCase();
  const localAddress = addressesByHostName[normalizedHost];
  if (localAddress) {
    const [address = "127.0.0.1", localPort] = localAddress.split(":");
    return { firstAddress: address, addresses: [{ address, family: 4 }], port: Number(localPort ?? port) };
  }
  const addresses = isIP(normalizedHost)
    ? [{ address: normalizedHost, family: isIP(normalizedHost) }]
    : await lookup(normalizedHost, { all: true }).catch(() => {
        throw new PlatformError("network", "The name can't be found", "ENOTFOUND");
      });
  if (!allowsLocalAddresses && addresses.some(({ address }) => isLocalAddress(address))) {
    throw new PlatformError("refused", "Local addresses can't be reached from here");
  }
  return { firstAddress: addresses[0]!.address, addresses, port };
}

/** Returns a socket's `lookup` option that uses the resolved addresses instead of another DNS request. */
export const createFixedLookup =
  ({ firstAddress, addresses }: ResolvedHost): LookupFunction =>
  (_name, options, done) => {
    if (options.all) done(null, addresses);
    else done(null, firstAddress, addresses[0]!.family);
  };
