/** Texts of bills of materials, on screen and in print. */
import { normalizeUnit } from '../../../../core/units.ts'
import type { BomView, getBoms } from '../../../../src/manufacturing/bills/bills.ts'
import { badge, numberText, type Tone } from '../../../frame/index.ts'
import type { Html } from '../../../kit/index.ts'
import { formatProductUnit } from '../../stock/units.ts'

export type ListedBom = ReturnType<typeof getBoms>[number]

type Named = Pick<
  BomView,
  'version' | 'yield_quantity' | 'output_unit' | 'finished_product_unit' | 'is_active'
>

export const versionOf = ({ version }: Pick<Named, 'version'>): string => `v${version || '1.0'}`

/**
 * The unit in which a bill counts its product. Bills store kilograms or pieces, but a product with any other unit, such as
 * metres, is counted in that unit.
 */
export function batchUnit(stored: string | null | undefined, productUnit: string | null | undefined): string {
  const isStorable = !productUnit || ['kg', 'piece'].includes(normalizeUnit(productUnit))
  return formatProductUnit(isStorable ? stored || 'kg' : productUnit)
}

/** The quantity of one batch with its unit. */
export const batchSize = (bom: Omit<Named, 'version' | 'is_active'>): string =>
  `${numberText(bom.yield_quantity || 1)} ${batchUnit(bom.output_unit, bom.finished_product_unit)}`

const STATES: Record<'active' | 'inactive', readonly [text: string, tone: Tone]> = {
  active: ['نشطة للتصنيع', 'success'],
  inactive: ['معطلة', 'danger'],
}

const stateOf = ({ is_active }: Pick<Named, 'is_active'>) => STATES[is_active ? 'active' : 'inactive']
export const stateText = (bom: Pick<Named, 'is_active'>): string => stateOf(bom)[0]
export const stateBadge = (bom: Pick<Named, 'is_active'>): Html => badge(...stateOf(bom))
