import type { IncomingMessage } from 'node:http'
import { textOf } from '../../../core/text.ts'
import { plainAddress } from '../../http/lan.ts'

/** By which a proxy says for whom it asks; the first that says anything counts. */
const HEADERS = ['cf-connecting-ip', 'x-real-ip', 'x-forwarded-for']

/**
 * The address that a request comes from. Anybody can send the headers of a proxy, so only those are believed that the
 * settings name.
 */
export function getClientIp(req?: IncomingMessage): string {
  const peer = plainAddress(req?.socket.remoteAddress)
  if (!req || !trustedProxies().includes(peer)) return peer
  const named = HEADERS.map((name) => textOf(textOf(req.headers[name]).split(',')[0])).find(Boolean)
  const client = plainAddress(withoutPort(named ?? ''))
  return isAddress(client) ? client : peer
}

const trustedProxies = (): string[] =>
  (process.env.QORVELIUM_TRUSTED_PROXIES ?? '').split(',').map((address) => plainAddress(address.trim()))

function withoutPort(address: string): string {
  const bracketed = /^\[(.*?)\]/.exec(address)?.[1]
  return bracketed ?? address.replace(/^([^:]*):[^:]*$/, '$1')
}

const isAddress = (text: string): boolean =>
  /^[\da-f:]+$/i.test(text) ||
  (/^\d+(\.\d+){3}$/.test(text) && text.split('.').every((part) => Number(part) <= 255))
