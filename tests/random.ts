import { Refusal } from '../src/http/refusal.ts'

/** The same numbers in every run, so that a failure can be repeated. */
export function numbersFrom(seed: number): (below: number) => number {
  let state = seed
  return (below) => {
    state = (state * 48271) % 2147483647
    return state % below
  }
}

/** A whole number from 0, below the one that is named. */
export const random = numbersFrom(20260315)

export const pick = <T>(list: readonly T[], draw = random): T => list[draw(list.length)] as T

/** Does one of some acts and gives its name, or nothing where it was refused. */
export function actAtRandom(acts: Readonly<Record<string, () => unknown>>): string | undefined {
  const name = pick(Object.keys(acts))
  try {
    acts[name]?.()
    return name
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    return undefined
  }
}
