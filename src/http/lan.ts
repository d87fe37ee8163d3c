import { createSocket } from 'node:dgram'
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

/** An address that nobody has. */
const ANYWHERE = '192.0.2.1'

/**
 * Where others reach this machine: the address by which it reaches its network. A socket knows it once it is connected, and
 * sends nothing for that. Without a way out it is the first that somebody else has given to the machine.
 */
export async function primaryLanAddress(): Promise<string | undefined> {
  const addresses = lanAddresses().map(({ address }) => address)
  const used = await addressTowards(ANYWHERE)
  return addresses.find((address) => address === used) ?? addresses.find((one) => !one.startsWith('169.254'))
}

function addressTowards(target: string): Promise<string | undefined> {
  return new Promise((tell) => {
    const socket = createSocket('udp4')
    const end = (address?: string) => {
      socket.close()
      tell(address)
    }
    socket.once('error', () => end()).once('connect', () => end(socket.address().address))
    socket.connect(9, target)
  })
}
