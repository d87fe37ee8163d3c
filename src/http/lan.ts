import { isIPv6, SocketAddress } from 'node:net'
import { networkInterfaces } from 'node:os'

export interface LanAddress {
  name: string
  address: string
}

/** What a host says of itself has a few hundred. Whoever is asked may be no host. */
export const MOST_STATUS_BYTES = 64 * 1024

const OWN = '127.0.0.1'

/** One spelling for an address that has several, as those of the newer kind do. */
export function plainAddress(address = OWN): string {
  const spelled = isIPv6(address) ? new SocketAddress({ address, family: 'ipv6' }).address : address
  const plain = spelled.replace(/^::ffff:/, '')
  return plain === '::1' || plain === 'localhost' ? OWN : plain
}

/** Where other workstations of the local network reach this machine. */
export function lanAddresses(): LanAddress[] {
  return Object.entries(networkInterfaces()).flatMap(([name, addresses]) =>
    (addresses ?? [])
      .filter(({ family, internal }) => family === 'IPv4' && !internal)
      .map(({ address }) => ({ name, address })),
  )
}
