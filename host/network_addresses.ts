import { networkInterfaces } from "node:os";

/** Whether a network interface belongs to a virtual machine, container or tunnel, where no phone is connected. */
const isVirtualInterface = (name: string) =>
  /^(docker|br-|veth|virbr|vmnet|vboxnet|utun|tun|tap|wg|tailscale)/.test(name);

/** Returns this computer's IPv4 addresses, beginning with those that phones most likely reach. */
export function getNetworkIpv4Addresses(): string[] {
  const interfaceAddresses = Object.entries(networkInterfaces())
    .sort(([a], [b]) => Number(isVirtualInterface(a)) - Number(isVirtualInterface(b)))
    .flatMap(([, addresses]) => addresses ?? []);
  return interfaceAddresses.filter((one) => one.family === "IPv4" && !one.internal).map((one) => one.address);
}
