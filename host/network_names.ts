import { networkInterfaces } from "node:os";

/** Whether a network interface belongs to a virtual machine, container or tunnel, where no phone is connected. */
const isVirtual = (name: string) => /^(docker|br-|veth|virbr|vmnet|vboxnet|utun|tun|tap|wg|tailscale)/.test(name);

/** Returns this computer's IPv4 addresses, beginning with those that phones most likely reach. */
export function networkAddresses(): string[] {
  const all = Object.entries(networkInterfaces())
    .sort(([a], [b]) => Number(isVirtual(a)) - Number(isVirtual(b)))
    .flatMap(([, addresses]) => addresses ?? []);
  return all.filter((one) => one.family === "IPv4" && !one.internal).map((one) => one.address);
}
