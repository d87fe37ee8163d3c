/**
 * Drops inactive warehouses and archived products from what a form offers, except those that its record already has,
 * whose ids are `stored`.
 */
export function withoutInactive<T extends { id: string; is_active: number }>(
  rows: readonly T[],
  ...stored: readonly unknown[]
): T[] {
  return rows.filter(({ id, is_active }) => is_active || stored.includes(id))
}

/** The same test for a single scanned product. */
export const isActive = ({ is_active }: { is_active: number }): boolean => Boolean(is_active)

/** The warehouse that forms propose: the main one, or the only one. Otherwise the user has to choose. */
export const usualWarehouse = <T extends { is_default: number }>(warehouses: readonly T[]): T | undefined =>
  warehouses.find(({ is_default }) => is_default) ?? (warehouses.length === 1 ? warehouses[0] : undefined)
