import { createSocket } from 'node:dgram'
import { isIPv6, SocketAddress } from 'node:net'
import { networkInterfaces } from 'node:os'

export interface LanAddress {
  name: string
  address: string
}

/**
 * The status of a host has a few hundred bytes. The server asked may be any other, so
 * its response is limited.
 */
export const MAX_STATUS_BYTES = 64 * 1024

const LOOPBACK = '127.0.0.1'

/** Normalizes an address, because IPv6 addresses have several spellings. */
export function plainAddress(address = LOOPBACK): string {
  const spelled = isIPv6(address) ? new SocketAddress({ address, family: 'ipv6' }).address : address
  const plain = spelled.replace(/^::ffff:/, '')
  return plain === '::1' || plain === 'localhost' ? LOOPBACK : plain
}

/** The IPv4 addresses under which other computers in the local network can reach this one. */
export function lanAddresses(): LanAddress[] {
  return Object.entries(networkInterfaces()).flatMap(([name, addresses]) =>
    (addresses ?? [])
      .filter(({ family, internal }) => family === 'IPv4' && !internal)
      .map(({ address }) => ({ name, address })),
  )
}

/** An address reserved for documentation, which no computer has. */
const UNUSED_ADDRESS = '192.0.2.1'

/**
 * The address under which other computers reach this one: the one in `HOST`, if the server listens only there.
 * Otherwise, connecting a UDP socket reveals the network interface in use without sending anything. If there is
 * no route, the first address that was not self-assigned (169.254) is used.
 */
export async function primaryLanAddress(): Promise<string | undefined> {
  const addresses = lanAddresses().map(({ address }) => address)
  const { HOST = '' } = process.env
  const used = addresses.includes(HOST) ? HOST : await localAddressTowards(UNUSED_ADDRESS)
  return addresses.find((address) => address === used) ?? addresses.find((one) => !one.startsWith('169.254'))
}

function localAddressTowards(target: string): Promise<string | undefined> {
  return new Promise((resolve) => {
    const socket = createSocket('udp4')
    const end = (address?: string) => {
      socket.close()
      resolve(address)
    }
    socket.once('error', () => end()).once('connect', () => end(socket.address().address))
    socket.connect(9, target)
  })
}
