import type { IncomingMessage } from 'node:http'
import { textOf } from '../../core/text.ts'
import { plainAddress } from './lan.ts'

/** By which a proxy says for whom it asks; the first that says anything counts. */
const HEADERS = ['cf-connecting-ip', 'x-real-ip']

/**
 * The address that a request comes from. Anybody can send the headers of a proxy, so only those are believed that the
 * settings name.
 */
export function getClientIp(req?: IncomingMessage): string {
  const peer = plainAddress(req?.socket.remoteAddress)
  const proxies = trustedProxies()
  if (!req || !proxies.includes(peer)) return peer
  const named = HEADERS.map((name) => textOf(textOf(req.headers[name]).split(',')[0])).find(Boolean)
  const client = named ? addressIn(named) : forwardedFor(req, proxies)
  return isAddress(client) ? client : peer
}

/** Each proxy adds whom it asks for at the end. What stands before the last stranger is only his own word. */
function forwardedFor({ headers }: IncomingMessage, proxies: readonly string[]): string {
  const addresses = textOf(headers['x-forwarded-for']).split(',').map(addressIn)
  return addresses.findLast((address) => !proxies.includes(address)) ?? addresses[0] ?? ''
}

const trustedProxies = (): string[] =>
  (process.env.QORVELIUM_TRUSTED_PROXIES ?? '').split(',').map((address) => plainAddress(address.trim()))

/** An address as headers have it, perhaps with a port. */
function addressIn(text: string): string {
  const address = text.trim()
  const bracketed = /^\[(.*?)\]/.exec(address)?.[1]
  return plainAddress(bracketed ?? address.replace(/^([^:]*):[^:]*$/, '$1'))
}

const isAddress = (text: string): boolean =>
  /^[\da-f:]+$/i.test(text) ||
  (/^\d+(\.\d+){3}$/.test(text) && text.split('.').every((part) => Number(part) <= 255))
