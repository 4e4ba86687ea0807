import type { NetworkInterfaceInfo } from "node:os";
import { expect, test } from "vitest";
import { findIpv4AddressInSameNetwork, sortIpv4Addresses } from "./network_addresses.ts";

const createInterface = (address: string, mac = "3c:22:fb:10:20:30") => [
  { address, mac, family: "IPv4", internal: false, cidr: `${address}/24` } as NetworkInterfaceInfo,
];
const noMac = "00:00:00:00:00:00";

test.each([
  {
    computer: "Windows with Linux in a virtual machine",
    interfaces: {
      "vEthernet (WSL)": createInterface("172.20.0.1", "00:15:5d:01:02:03"),
      "Wi-Fi": createInterface("192.168.1.5"),
    },
    addressTowardsInternet: "192.168.1.5",
  },
  {
    computer: "Windows that shares its network with virtual machines",
    interfaces: {
      "Ethernet 3": createInterface("192.168.56.1", "0a:00:27:00:00:05"),
      "vEthernet (External)": createInterface("192.168.1.5"),
    },
    addressTowardsInternet: "192.168.1.5",
  },
  {
    computer: "Windows with a VPN for everything",
    interfaces: {
      "Local Area Connection": createInterface("10.9.0.2", "00:ff:12:34:56:78"),
      "Wi-Fi": createInterface("192.168.1.5"),
    },
    addressTowardsInternet: "10.9.0.2",
  },
  {
    computer: "Windows with a VPN and virtual machines",
    interfaces: {
      Work: createInterface("10.9.0.2", noMac),
      "vEthernet (WSL)": createInterface("172.20.0.1", "00:15:5d:01:02:03"),
      "Wi-Fi": createInterface("192.168.1.5"),
    },
    addressTowardsInternet: "10.9.0.2",
  },
  {
    computer: "Linux with containers, in a network without internet",
    interfaces: { docker0: createInterface("172.17.0.1"), eth0: createInterface("192.168.1.5") },
    addressTowardsInternet: undefined,
  },
])("begins with the address that a phone reaches: $computer", ({ interfaces, addressTowardsInternet }) => {
  expect(sortIpv4Addresses(interfaces, addressTowardsInternet)[0]).toBe("192.168.1.5");
});

test.each([
  ["192.168.1.5", "192.168.1.77"],
  ["192.168.2.5", undefined],
  ["::1", undefined],
])("finds the computer's new address in the network of %s: %s", (formerAddress, expectedAddress) => {
  const interfaces = { tun0: createInterface("10.9.0.2", noMac), eth0: createInterface("192.168.1.77") };
  expect(findIpv4AddressInSameNetwork(interfaces, formerAddress)).toBe(expectedAddress);
});
