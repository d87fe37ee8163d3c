/** The same numbers in every run, so that a failure can be repeated. */
let state = 20260315

/** A whole number from 0, below the one that is named. */
export function random(below: number): number {
  state = (state * 48271) % 2147483647
  return state % below
}

export const pick = <T>(list: readonly T[]): T => list[random(list.length)] as T
