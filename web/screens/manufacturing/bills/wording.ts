/** Texts of bills of materials, on screen and in print. */
import type { BomView, getBoms } from '../../../../src/manufacturing/bills/bills.ts'
import { badge, numberText, type Tone } from '../../../frame/index.ts'
import type { Html } from '../../../kit/index.ts'
import { formatProductUnit } from '../../stock/units.ts'

export type ListedBom = ReturnType<typeof getBoms>[number]

type Named = Pick<BomView, 'version' | 'yield_quantity' | 'output_unit' | 'is_active'>

export const versionOf = ({ version }: Pick<Named, 'version'>): string => `v${version || '1.0'}`

/** The quantity of one batch with its unit. */
export const batchSize = ({ yield_quantity, output_unit }: Omit<Named, 'version' | 'is_active'>): string =>
  `${numberText(yield_quantity || 1)} ${formatProductUnit(output_unit || 'kg')}`

const STATES: Record<'active' | 'inactive', readonly [text: string, tone: Tone]> = {
  active: ['نشطة للتصنيع', 'success'],
  inactive: ['معطلة', 'danger'],
}

const stateOf = ({ is_active }: Pick<Named, 'is_active'>) => STATES[is_active ? 'active' : 'inactive']
export const stateText = (bom: Pick<Named, 'is_active'>): string => stateOf(bom)[0]
export const stateBadge = (bom: Pick<Named, 'is_active'>): Html => badge(...stateOf(bom))
