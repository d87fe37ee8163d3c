/** What a workstation learns about its host from a pairing code. Nothing in it is secret. */
export interface Pairing {
  host: string
  port: number
  companyId: string | null
  companyName: string | null
  /** When the code was made, in milliseconds. */
  ts: number
}

/** The code that people type or paste on another workstation: Base64 of the UTF-8 JSON. */
export function pairingCodeOf(pairing: Pairing): string {
  return btoa(String.fromCharCode(...new TextEncoder().encode(JSON.stringify(pairing))))
}

/** What a code says, or nothing when it is damaged or no code at all. */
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
 * Where the text leads by which somebody means his host: an address with or without a port, or a pairing code.
 * Nothing when it leads nowhere. Hosts speak plain HTTP, whatever was typed.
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
