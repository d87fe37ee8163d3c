export const originOf = (address: string): string | undefined => URL.parse(address)?.origin

export const isWebAddress = (address: string): boolean => /^https?:\/\//i.test(address)

/** Resolves a path or an address to an address on the server; undefined if it leads to another origin. */
export function resolveOnServer(serverUrl: string, target: string): string | undefined {
  if (!target.startsWith('http')) return serverUrl + (target.startsWith('/') ? target : `/${target}`)
  const url = URL.parse(target)
  return url?.origin === originOf(serverUrl) && url
    ? serverUrl + url.pathname + url.search + url.hash
    : undefined
}
