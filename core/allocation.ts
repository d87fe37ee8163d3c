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
  decimals: number,
  receiver: 'largest' | 'withinWeights' = 'largest',
): number[] {
  const totalWeight = total === 0 ? 0 : sum(weights, undefined, 4)
  if (totalWeight <= 0) return weights.map(() => 0)
  const parts = weights.map((weight) => ({
    weight,
    share: round(total * safeDivide(weight, totalWeight), decimals),
    limit: receiver === 'largest' ? total : weight,
  }))
  distributeResidual(parts, round(total - sum(parts, 'share', decimals), decimals), decimals)
  return parts.map(({ share }) => share)
}

function distributeResidual(parts: readonly Part[], residual: number, decimals: number): void {
  const absorbable = ({ share, limit }: Part, amount: number) =>
    Math.max(-share, Math.min(amount, round(limit - share, decimals)))
  const candidates = parts.filter((part) => absorbable(part, residual) === residual)
  // With many small parts, the difference can be more than any single part can take. Then it is spread over
  // several.
  const receivers =
    candidates.length > 0 ? [candidates.reduce((a, b) => (b.weight > a.weight ? b : a))] : parts
  let left = residual
  for (const part of receivers) {
    const absorbed = absorbable(part, left)
    part.share = round(part.share + absorbed, decimals)
    left = round(left - absorbed, decimals)
  }
}
