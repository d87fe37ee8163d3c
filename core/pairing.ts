import { isolateLeftToRight } from './text.ts'

/** The address of a host, which a pairing code passes to a workstation. None of it is secret. */
export interface Pairing {
  host: string
  port: number
  companyId: string | null
  companyName: string | null
  /** The time at which the code was made, in milliseconds. */
  ts: number
}

/** The code that users copy to another workstation: Base64 of the UTF-8 JSON. */
export function pairingCodeOf(pairing: Pairing): string {
  return btoa(String.fromCharCode(...new TextEncoder().encode(JSON.stringify(pairing))))
}

/** Undefined if the code is damaged or no pairing code. */
export function readPairingCode(code: string): Partial<Pairing> | undefined {
  try {
    const bytes = Uint8Array.from(atob(code.trim()), (character) => character.charCodeAt(0))
    const pairing: unknown = JSON.parse(new TextDecoder().decode(bytes))
    return pairing && typeof pairing === 'object' ? pairing : undefined
  } catch {
    return undefined
  }
}

export interface ServerAddress {
  host: string
  port: number
  url: string
}

/**
 * Reads the host that a user has typed: an address with or without a port, or a pairing code. Undefined if it
 * is neither. The URL is always plain HTTP, because hosts serve nothing else.
 */
export function readServerAddress(text: string, usualPort = 3000): ServerAddress | undefined {
  const code = readPairingCode(text)
  const address = code?.host && code.port ? `${code.host}:${code.port}` : text.trim()
  const authority = address.replace(/^https?:\/\//i, '').replace(/[/?#].*$/s, '')
  const port = Number(/:(\d+)$/.exec(authority)?.[1]) || usualPort
  try {
    const { hostname: host } = new URL(`http://${authority}`)
    return { host, port, url: `http://${host}:${port}` }
  } catch {
    return undefined
  }
}

/** Shown in place of the host's addresses if it has none that other computers can use. */
export const UNREACHABLE_HOST = `لا تستطيع الأجهزة الأخرى الاتصال بهذا الجهاز الآن. تأكد من اتصاله بالشبكة، ومن أن متغير البيئة ${isolateLeftToRight('HOST')}، إن كان محدداً، يحتوي على عنوانه الحالي.`
