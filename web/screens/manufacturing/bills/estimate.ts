/** What a batch costs by its components, before the server has seen them. */
import { numberOrZero, safeDivide } from '../../../../core/numbers.ts'

/** A component as it counts: for one batch, without its scrap. */
export interface Component {
  quantity: number
  /** In per cent, on top of the quantity. */
  scrap: number
  unitCost: number
  isPackaging: boolean
}

export interface Batch {
  yieldQuantity: number
  labor: number
  overhead: number
}

/** What a component takes and costs, with its scrap apart. */
export function componentFigures({ quantity, scrap, unitCost }: Omit<Component, 'isPackaging'>) {
  const scrapQuantity = (quantity * scrap) / 100
  const [baseCost, scrapCost] = [quantity * unitCost, scrapQuantity * unitCost]
  return { needed: quantity + scrapQuantity, baseCost, scrapCost, cost: baseCost + scrapCost }
}

/** The same of a stored line of a bill. */
export const lineFigures = (line: { quantity: unknown; scrap_percentage: unknown; standard_cost: unknown }) =>
  componentFigures({
    quantity: numberOrZero(line.quantity),
    scrap: numberOrZero(line.scrap_percentage),
    unitCost: numberOrZero(line.standard_cost),
  })

/** Unrounded: a spice may cost a tenth of a cent in each of a thousand batches. */
const totalOf = <Row>(rows: readonly Row[], read: (row: Row) => number): number =>
  rows.reduce((total, row) => total + read(row), 0)

export function estimateBatch({ yieldQuantity, labor, overhead }: Batch, components: readonly Component[]) {
  const figures = components.map((component) => ({ ...component, ...componentFigures(component) }))
  const baseCost = (isPackaging: boolean) =>
    totalOf(figures, (one) => (one.isPackaging === isPackaging ? one.baseCost : 0))
  const [materials, packaging, scrap] = [
    baseCost(false),
    baseCost(true),
    totalOf(figures, ({ scrapCost }) => scrapCost),
  ]
  const total = materials + packaging + scrap + labor + overhead
  return { materials, packaging, scrap, labor, overhead, total, unit: safeDivide(total, yieldQuantity) }
}

/** What another quantity than a batch would take and cost. */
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
  const [base, scrap] = [
    totalOf(lines, ({ baseCost }) => baseCost),
    totalOf(lines, ({ scrapCost }) => scrapCost),
  ]
  return { ratio, lines, base, scrap, total: base + scrap + (batch.labor + batch.overhead) * ratio }
}
