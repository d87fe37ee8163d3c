import { Refusal } from '../src/http/refusal.ts'

/**
 * A seeded generator, so that a failing run can be repeated. It returns whole numbers from 0 to `below - 1`.
 */
export function seededNumbers(seed: number): (below: number) => number {
  let state = seed
  return (below) => {
    state = (state * 48271) % 2147483647
    return state % below
  }
}

export const randomBelow = seededNumbers(20260315)

export const pick = <T>(list: readonly T[], draw = randomBelow): T => list[draw(list.length)] as T

/** Performs a random action and returns its name, or undefined if it was refused. */
export function performRandomAction(actions: Readonly<Record<string, () => unknown>>): string | undefined {
  const name = pick(Object.keys(actions))
  try {
    actions[name]?.()
    return name
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    return undefined
  }
}
