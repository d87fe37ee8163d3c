import type { IncomingMessage } from 'node:http'
import { textOf } from '../../core/text.ts'
import { plainAddress } from './lan.ts'

/** Headers in which a proxy names the client's address, in order of precedence. */
const HEADERS = ['cf-connecting-ip', 'x-real-ip']

/**
 * The client's address. Any client can send the headers of a proxy, so they only count if the request comes
 * from a proxy in `QORVELIUM_TRUSTED_PROXIES`.
 */
export function getClientIp(req?: IncomingMessage): string {
  const peer = plainAddress(req?.socket.remoteAddress)
  const proxies = trustedProxies()
  if (!req || !proxies.includes(peer)) return peer
  const named = HEADERS.map((name) => textOf(textOf(req.headers[name]).split(',')[0])).find(Boolean)
  const client = named ? addressIn(named) : forwardedFor(req, proxies)
  return isAddress(client) ? client : peer
}

/**
 * Each proxy appends the address that it received the request from. So the last address that is not a trusted
 * proxy is the client, and everything before it is unverified.
 */
function forwardedFor({ headers }: IncomingMessage, proxies: readonly string[]): string {
  const addresses = textOf(headers['x-forwarded-for']).split(',').map(addressIn)
  return addresses.findLast((address) => !proxies.includes(address)) ?? addresses[0] ?? ''
}

const trustedProxies = (): string[] =>
  (process.env.QORVELIUM_TRUSTED_PROXIES ?? '').split(',').map((address) => plainAddress(address.trim()))

/** Removes brackets and port from an address in a header. */
function addressIn(text: string): string {
  const address = text.trim()
  const bracketed = /^\[(.*?)\]/.exec(address)?.[1]
  return plainAddress(bracketed ?? address.replace(/^([^:]*):[^:]*$/, '$1'))
}

const isAddress = (text: string): boolean =>
  /^[\da-f:]+$/i.test(text) ||
  (/^\d+(\.\d+){3}$/.test(text) && text.split('.').every((part) => Number(part) <= 255))
