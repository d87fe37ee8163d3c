/**
 * What a form offers for something new: no warehouse that is switched off, and no archived product. A record keeps those
 * that it has `stored`.
 */
export function inUse<T extends { id: string; is_active: number }>(
  rows: readonly T[],
  ...stored: readonly unknown[]
): T[] {
  return rows.filter(({ id, is_active }) => is_active || stored.includes(id))
}

/** The same for what is scanned. */
export const isInUse = ({ is_active }: { is_active: number }): boolean => Boolean(is_active)
