import dns from "node:dns";
import { BlockList, isIP, type LookupFunction } from "node:net";
import { hostname, networkInterfaces } from "node:os";

/** What leads to this computer or to its neighbours, wherever it stands. */
const PRIVATE_SUBNETS = [
  ...["0.0.0.0/8", "10.0.0.0/8", "100.64.0.0/10", "127.0.0.0/8", "169.254.0.0/16", "172.16.0.0/12", "192.168.0.0/16"],
  ...["::/127", "fd00::/8", "fe80::/10"],
];
/**
 * No real network uses these. Programs that take all traffic of this computer through a proxy name one of them for each
 * outside host, and are joined to them by a network of their own.
 */
const STAND_INS = new BlockList();
STAND_INS.addSubnet("198.18.0.0", 15, "ipv4");
STAND_INS.addSubnet("fc00::", 8, "ipv6");

const refused = () => new Error("This address leads into the own network.");

/** Refuses an address from a stranger whose host, as written, is this computer or one beside it. */
export function requireOutsideHost(url: string): void {
  const host = new URL(url).hostname.replace(/^\[|\]$|\.$/g, "");
  const isHere = /(^|\.)localhost$/.test(host) || host === hostname().toLowerCase();
  if (isHere || (isIP(host) && ownNetwork().check(host, familyOf(host)))) throw refused();
}

/** Finds the addresses of a name, and refuses one that leads into the own network: anybody can have such a name. */
export const lookUpOutside: LookupFunction = (host, options, answer) => {
  dns.lookup(host, { ...options, all: true }, (error, addresses) => {
    const network = ownNetwork();
    const isHere = addresses?.some(({ address }) => network.check(address, familyOf(address)));
    if (error || isHere) answer(error ?? refused(), []);
    else if (options.all) answer(null, addresses);
    else answer(null, addresses[0]!.address, addresses[0]!.family);
  });
};

/** Made anew each time: networks come and go. */
function ownNetwork(): BlockList {
  const list = new BlockList();
  const addSubnet = (subnet: string) => {
    const [address = "", prefix] = subnet.split("/");
    list.addSubnet(address, Number(prefix), familyOf(address));
  };
  PRIVATE_SUBNETS.forEach(addSubnet);
  for (const { address, cidr } of Object.values(networkInterfaces()).flatMap((addresses) => addresses ?? [])) {
    const family = familyOf(address);
    list.addAddress(address, family);
    if (cidr && !STAND_INS.check(address, family)) addSubnet(cidr);
  }
  return list;
}

function familyOf(address: string): "ipv4" | "ipv6" {
  return isIP(address) === 6 ? "ipv6" : "ipv4";
}
