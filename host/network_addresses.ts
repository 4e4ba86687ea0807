import { createSocket } from "node:dgram";
import { BlockList, isIPv4, isIPv6 } from "node:net";
import { type NetworkInterfaceInfo, networkInterfaces } from "node:os";

/** An address that is reserved for documentation, so that no computer has it. */
const unusedOutsideAddress = "192.0.2.1";

/**
 * Returns this computer's address on the way to the internet, or undefined without such a way. Connecting a UDP socket
 * sends nothing: the system only chooses the network interface.
 */
async function findAddressTowardsInternet(): Promise<string | undefined> {
  const socket = createSocket("udp4");
  const address = await new Promise<string | undefined>((done) =>
    socket.connect(9, unusedOutsideAddress, (error?: Error) => done(error ? undefined : socket.address().address)),
  );
  socket.close();
  return address;
}

/** Returns whether this computer has the address at the moment. */
export async function hasAddress(address: string): Promise<boolean> {
  const socket = createSocket(isIPv6(address) ? "udp6" : "udp4");
  const isBound = await new Promise<boolean>((done) => {
    socket.once("error", () => done(false)).bind(0, address, () => done(true));
  });
  socket.close();
  return isBound;
}

/**
 * Returns the address among these network interfaces that is in the same network as `formerAddress`, or undefined.
 * Routers may give a computer another address each time it connects.
 */
export function findIpv4AddressInSameNetwork(
  interfaces: NodeJS.Dict<NetworkInterfaceInfo[]>,
  formerAddress: string,
): string | undefined {
  if (!isIPv4(formerAddress)) return undefined;
  const isInSameNetwork = ({ family, internal, address, cidr }: NetworkInterfaceInfo) => {
    if (family !== "IPv4" || internal || !cidr) return false;
    const network = new BlockList();
    network.addSubnet(address, Number(cidr.split("/")[1]));
    return network.check(formerAddress);
  };
  return Object.values(interfaces)
    .flatMap((addresses = []) => addresses)
    .find(isInSameNetwork)?.address;
}

/** Whether a network interface belongs to a VPN. Most tunnels have no hardware address, and some one with 00:ff. */
const isTunnel = (name: string, mac: string) =>
  /^(utun|tun|tap|wg|tailscale)/i.test(name) || /^00:(00:00:00:00:00$|ff:)/.test(mac);
/** Whether a network interface connects this computer only with its own virtual machines or containers, by its name. */
const isVirtualInterface = (name: string) => /^(docker|br-|veth|virbr|vmnet|vboxnet)/i.test(name);

/**
 * Returns the IPv4 addresses of these network interfaces, beginning with those that phones most likely reach: first the
 * one towards the internet, as phones mostly use the same router.
 */
export function sortIpv4Addresses(
  interfaces: NodeJS.Dict<NetworkInterfaceInfo[]>,
  addressTowardsInternet: string | undefined,
): string[] {
  const getRank = (name: string, { address, mac }: NetworkInterfaceInfo) => {
    if (isTunnel(name, mac)) return 3;
    // Virtual machines can share the computer's network, whose address then belongs to a virtual interface.
    if (address === addressTowardsInternet) return 0;
    return isVirtualInterface(name) ? 2 : 1;
  };
  return Object.entries(interfaces)
    .flatMap(([name, addresses = []]) => addresses.map((one) => ({ ...one, rank: getRank(name, one) })))
    .filter((one) => one.family === "IPv4" && !one.internal)
    .sort((one, other) => one.rank - other.rank)
    .map((one) => one.address);
}

/** Returns this computer's IPv4 addresses, beginning with those that phones most likely reach. */
export const getNetworkIpv4Addresses = async (): Promise<string[]> =>
  sortIpv4Addresses(networkInterfaces(), await findAddressTowardsInternet());
