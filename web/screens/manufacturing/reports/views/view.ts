import type { Figure } from '../figures.ts'

/** All that the page, its paper and its workbook know of a report. */
export interface View {
  title: string
  cards: readonly Figure[]
  columns: readonly Figure[]
  /** The columns of its workbook. */
  sheet: readonly Pick<Figure, 'label' | 'field' | 'inSheet' | 'isCentredInSheet'>[]
}
