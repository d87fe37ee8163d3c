import { sum } from './aggregates.ts'
import { round, safeDivide } from './numbers.ts'

interface Part {
  weight: number
  share: number
  limit: number
}

/**
 * Splits an amount in proportion to the weights. Each share is rounded, and the part with the largest weight
 * takes the rounding difference. With `withinWeights`, as for discounts, no share exceeds its weight. If the
 * weights add up to nothing, all shares are 0.
 */
export function allocate(
  total: number,
  weights: readonly number[],
  places: number,
  receiver: 'largest' | 'withinWeights' = 'largest',
): number[] {
  const whole = total === 0 ? 0 : sum(weights, undefined, 4)
  if (whole <= 0) return weights.map(() => 0)
  const parts = weights.map((weight) => ({
    weight,
    share: round(total * safeDivide(weight, whole), places),
    limit: receiver === 'largest' ? total : weight,
  }))
  settle(parts, round(total - sum(parts, 'share', places), places), places)
  return parts.map(({ share }) => share)
}

function settle(parts: readonly Part[], residual: number, places: number): void {
  const bearable = ({ share, limit }: Part, amount: number) =>
    Math.max(-share, Math.min(amount, round(limit - share, places)))
  const able = parts.filter((part) => bearable(part, residual) === residual)
  // With many small parts, the difference can be more than any single part can take. Then it is spread over
  // several.
  const bearers = able.length > 0 ? [able.reduce((a, b) => (b.weight > a.weight ? b : a))] : parts
  let left = residual
  for (const part of bearers) {
    const borne = bearable(part, left)
    part.share = round(part.share + borne, places)
    left = round(left - borne, places)
  }
}
