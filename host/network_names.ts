import { networkInterfaces } from "node:os";

/** Bridges and tunnels of virtual machines and containers, which no phone is on. */
const isVirtual = (name: string) => /^(docker|br-|veth|virbr|vmnet|vboxnet|utun|tun|tap|wg|tailscale)/.test(name);

/** This machine's addresses in its networks, the likeliest for a phone first. */
export function networkAddresses(): string[] {
  const all = Object.entries(networkInterfaces())
    .sort(([a], [b]) => Number(isVirtual(a)) - Number(isVirtual(b)))
    .flatMap(([, addresses]) => addresses ?? []);
  return all.filter((one) => one.family === "IPv4" && !one.internal).map((one) => one.address);
}
