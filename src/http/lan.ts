import { networkInterfaces } from 'node:os'

export interface LanAddress {
  name: string
  address: string
}

/** Where other workstations of the local network reach this machine. */
export function lanAddresses(): LanAddress[] {
  return Object.entries(networkInterfaces()).flatMap(([name, addresses]) =>
    (addresses ?? [])
      .filter(({ family, internal }) => family === 'IPv4' && !internal)
      .map(({ address }) => ({ name, address })),
  )
}
