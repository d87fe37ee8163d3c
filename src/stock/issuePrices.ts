import { sum } from '../../core/aggregates.ts'

/** Goods that production has taken at another cost than they have by all that is written now. */
export interface MispricedIssue {
  moveId: string
  orderId: string
  productId: string
  day: string
  unitCost: number
}

interface LeavingMove {
  id: string
  day: string
  unitCost: number
  /** The production order that has taken the goods at what they cost. */
  takenBy: string | null
  /** Whether the goods have left without a sale, by a warehouse document, a count or a manual move. */
  isUnsold: boolean
}

interface Taken {
  move: LeavingMove
  quantity: number
  /** What of it was there has cost so much. */
  worth: number
  /** How much of it has come only later. */
  lacking: number
}

/**
 * What production pays for the goods of a product, while somebody follows its moves: what they cost when they leave. Those that
 * are taken before they are there cost what the next ones do that come.
 */
export class IssuePrices {
  readonly #issues: Taken[] = []
  readonly #short: Taken[] = []

  /** Goods that leave a shelf on which there are so many at that cost. */
  leave(move: LeavingMove, quantity: number, held: number, cost: number): void {
    const lacking = quantity - Math.min(quantity, Math.max(0, held))
    const isPriced = move.takenBy || move.isUnsold
    if (lacking <= 0 && !isPriced) return
    const taken = { move, quantity, worth: (quantity - lacking) * (cost || move.unitCost), lacking }
    if (isPriced) this.#issues.push(taken)
    if (lacking > 0) this.#short.push(taken)
  }

  arrive(quantity: number, cost: number): void {
    let left = quantity
    while (left > 0 && this.#short[0]) {
      const [first] = this.#short
      const part = Math.min(left, first.lacking)
      first.worth += part * cost
      first.lacking -= part
      left -= part
      if (first.lacking <= 0) this.#short.shift()
    }
  }

  /** Those that have been written at another price, at what a piece costs in the end. */
  mispriced(productId: string, cost: number, isWorth: (amount: number) => unknown): MispricedIssue[] {
    return this.#issues.flatMap(({ move, quantity, worth, lacking }) => {
      const { id: moveId, day, takenBy: orderId, unitCost } = move
      const price = (worth + lacking * (cost || unitCost)) / quantity
      return orderId && isWorth(quantity * (price - unitCost))
        ? [{ moveId, orderId, productId, day, unitCost: price }]
        : []
    })
  }

  /** How much less the goods that left without a sale have cost than their moves say. */
  savedOnUnsold(cost: number): number {
    const unsold = this.#issues.filter(({ move }) => move.isUnsold)
    const savedOn = ({ move: { unitCost }, quantity, worth, lacking }: Taken) =>
      quantity * unitCost - worth - lacking * (cost || unitCost)
    return sum(unsold, savedOn, 4)
  }
}
