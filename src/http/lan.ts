import { createSocket } from 'node:dgram'
import { lookup } from 'node:dns/promises'
import { BlockList, isIPv4, isIPv6, SocketAddress } from 'node:net'
import { networkInterfaces } from 'node:os'

export interface LanAddress {
  name: string
  address: string
  /** The range of addresses in the same network, such as 192.168.1.5/24. */
  network: string | null
}

/**
 * The status of a host has a few hundred bytes. The server asked may be any other, so
 * its response is limited.
 */
export const MAX_STATUS_BYTES = 64 * 1024

export const LOOPBACK = '127.0.0.1'

/** Normalizes an address, because IPv6 addresses have several spellings. */
export function plainAddress(address = LOOPBACK): string {
  const spelled = isIPv6(address) ? new SocketAddress({ address, family: 'ipv6' }).address : address
  const plain = spelled.replace(/^::ffff:/, '')
  return plain === '::1' || plain === 'localhost' ? LOOPBACK : plain
}

/** This computer's IPv4 addresses in the local network. */
export function lanAddresses(): LanAddress[] {
  return Object.entries(networkInterfaces()).flatMap(([name, addresses]) =>
    (addresses ?? [])
      .filter(({ family, internal }) => family === 'IPv4' && !internal)
      .map(({ address, cidr }) => ({ name, address, network: cidr })),
  )
}

/** `HOST`, if it makes the server listen only at one address. */
export function onlyHost(): string | undefined {
  const { HOST = '' } = process.env
  return ['', '0.0.0.0', '::'].includes(HOST) ? undefined : HOST
}

/**
 * Where the server opens its port first. With `HOST`, that is the loopback address, because this computer's own
 * window and browser look for the server there.
 */
export const firstListeningAddress = (): string | undefined =>
  onlyHost() ? LOOPBACK : process.env.HOST || undefined

/**
 * The address that `host` stands for. If this computer no longer has it, but another one in the same network, its router
 * has replaced it. Undefined if the name is unknown.
 */
export async function currentAddressOf(host: string): Promise<string | undefined> {
  const { address = '' } = await lookup(host, 4).catch(() => ({ address: undefined }))
  const own = lanAddresses()
  const now =
    own.find((one) => one.address === address) ?? own.find(({ network }) => isInNetwork(address, network))
  return now?.address ?? (address || undefined)
}

function isInNetwork(address: string, network: string | null): boolean {
  const [start = '', prefix] = network?.split('/') ?? []
  if (!isIPv4(address) || !isIPv4(start)) return false
  const range = new BlockList()
  range.addSubnet(start, Number(prefix))
  return range.check(address)
}

/** With `HOST`, the address at which the server accepts other computers. Undefined while it accepts none. */
let openedAddress: string | undefined

export function setOpenedAddress(address: string): void {
  openedAddress = address
}

/** The addresses at which other computers reach the server. */
export const reachableAddresses = (): LanAddress[] =>
  lanAddresses().filter(({ address }) => !onlyHost() || address === openedAddress)

/** An address reserved for documentation, which no computer has. */
const UNUSED_ADDRESS = '192.0.2.1'

/**
 * The address under which other computers reach the server. Connecting a UDP socket reveals the network
 * interface in use without sending anything. If there is no route, the first address that was not
 * self-assigned (169.254) is used.
 */
export async function primaryLanAddress(): Promise<string | undefined> {
  const addresses = reachableAddresses().map(({ address }) => address)
  const used = await localAddressTowards(UNUSED_ADDRESS)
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
