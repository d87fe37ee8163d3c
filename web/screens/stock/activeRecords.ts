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
