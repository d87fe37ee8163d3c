/** Computes the cost of a batch in the page, before the bill is saved. */
import { numberOrZero, safeDivide } from '../../../../core/numbers.ts'

/** A component for one batch. */
export interface Component {
  quantity: number
  /** In percent, on top of the quantity. */
  scrap: number
  unitCost: number
  isPackaging: boolean
}

export interface Batch {
  yieldQuantity: number
  labor: number
  overhead: number
}

/** Quantity and cost of a component, with its scrap separately. */
export function componentFigures({ quantity, scrap, unitCost }: Omit<Component, 'isPackaging'>) {
  const scrapQuantity = (quantity * scrap) / 100
  const baseCost = quantity * unitCost
  const scrapCost = scrapQuantity * unitCost
  return { needed: quantity + scrapQuantity, baseCost, scrapCost, cost: baseCost + scrapCost }
}

/** `componentFigures` for a stored line of a bill. */
export const lineFigures = (line: { quantity: unknown; scrap_percentage: unknown; standard_cost: unknown }) =>
  componentFigures({
    quantity: numberOrZero(line.quantity),
    scrap: numberOrZero(line.scrap_percentage),
    unitCost: numberOrZero(line.standard_cost),
  })

/** Not rounded, because a tenth of a cent per batch adds up over a thousand batches. */
const totalOf = <Row>(rows: readonly Row[], read: (row: Row) => number): number =>
  rows.reduce((total, row) => total + read(row), 0)

export function estimateBatch({ yieldQuantity, labor, overhead }: Batch, components: readonly Component[]) {
  const figures = components.map((component) => ({ ...component, ...componentFigures(component) }))
  const baseCost = (isPackaging: boolean) =>
    totalOf(figures, (one) => (one.isPackaging === isPackaging ? one.baseCost : 0))
  const materials = baseCost(false)
  const packaging = baseCost(true)
  const scrap = totalOf(figures, ({ scrapCost }) => scrapCost)
  const total = materials + packaging + scrap + labor + overhead
  return { materials, packaging, scrap, labor, overhead, total, unit: safeDivide(total, yieldQuantity) }
}

/** The materials and the cost of any quantity. */
export function scaleBatch<One extends Component>(
  batch: Batch,
  components: readonly One[],
  quantity: number,
) {
  const ratio = quantity / batch.yieldQuantity
  const lines = components.map((component) => ({
    ...component,
    ...componentFigures({ ...component, quantity: component.quantity * ratio }),
  }))
  const base = totalOf(lines, ({ baseCost }) => baseCost)
  const scrap = totalOf(lines, ({ scrapCost }) => scrapCost)
  return { ratio, lines, base, scrap, total: base + scrap + (batch.labor + batch.overhead) * ratio }
}
