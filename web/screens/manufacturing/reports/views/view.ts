import type { Figure } from '../figures.ts'

/** The description of a report, used on screen, in print and in workbooks. */
export interface View {
  title: string
  cards: readonly Figure[]
  columns: readonly Figure[]
  /** The columns of the workbook. */
  sheet: readonly Pick<Figure, 'label' | 'field' | 'inSheet' | 'isCentredInSheet'>[]
}
