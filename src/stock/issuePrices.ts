import { sum } from '../../core/aggregates.ts'

/*
 * Part of the replay in `costByMoves.ts`: finds out what goods have cost when they left, and which issues to production
 * were recorded at another cost.
 */

/** An issue to production whose recorded cost differs from what its moves now say. `unitCost` is the correct one. */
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
  /** The production order, if it has taken the goods at the average cost of the day. */
  takenBy: string | null
  /** Left by a warehouse document, a count or a manual move. */
  isWithoutSale: boolean
}

interface Taken {
  move: LeavingMove
  quantity: number
  /** Value of the goods that were in stock when they left, plus that of later arrivals that have covered the rest. */
  worth: number
  /** Quantity that was not in stock yet: negative stock, still to be priced by goods that arrive later. */
  lacking: number
}

/**
 * Collects the goods that leave without a sale. They cost the average of that moment; goods that left before they were
 * in stock cost what the next arrivals do.
 */
export class IssuePrices {
  readonly #issues: Taken[] = []
  readonly #short: Taken[] = []

  /** Records goods that leave while `held` pieces are in stock. Without a `cost`, they cost what the move says. */
  leave(move: LeavingMove, quantity: number, held: number, cost: number | undefined): void {
    const lacking = quantity - Math.min(quantity, Math.max(0, held))
    const isPriced = move.takenBy || move.isWithoutSale
    if (lacking <= 0 && !isPriced) return
    const taken = { move, quantity, worth: (quantity - lacking) * (cost ?? move.unitCost), lacking }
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

  /**
   * Issues to production recorded at a wrong cost. `cost` is the final one, for goods that never arrived.
   * Differences that `rounded` makes 0 are too small to correct.
   */
  mispriced(
    productId: string,
    cost: number | undefined,
    rounded: (amount: number) => number,
  ): MispricedIssue[] {
    return this.#issues.flatMap(({ move, quantity, worth, lacking }) => {
      const { id: moveId, day, takenBy: orderId, unitCost } = move
      const price = (worth + lacking * (cost ?? unitCost)) / quantity
      return orderId && rounded(quantity * (price - unitCost))
        ? [{ moveId, orderId, productId, day, unitCost: price }]
        : []
    })
  }

  /** By how much the cost of goods that left without a sale is lower than their moves say. */
  savedWithoutSale(cost: number | undefined): number {
    const withoutSale = this.#issues.filter(({ move }) => move.isWithoutSale)
    const savedOn = ({ move: { unitCost }, quantity, worth, lacking }: Taken) =>
      quantity * unitCost - worth - lacking * (cost ?? unitCost)
    return sum(withoutSale, savedOn, 4)
  }
}
