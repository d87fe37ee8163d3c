import assert from 'node:assert/strict'
import { setTimeout as pause } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'

/** A wait that takes longer has failed, even on a slow and busy machine. */
export const LONGEST_MS = 60_000

/**
 * Waits for a condition that no event announces. Gives up after `LONGEST_MS`, so that one test cannot block
 * all others.
 */
export async function waitUntil(condition: () => boolean | Promise<boolean>): Promise<void> {
  const end = Date.now() + LONGEST_MS
  while (!(await condition())) {
    if (Date.now() > end) throw new Error(`Still not true after ${LONGEST_MS / 1000} s: ${condition}`)
    await pause(20)
  }
}

/**
 * Reads what a page shows until it equals `expected` or matches it, because pages are redrawn some time after
 * an action. Fails like an assertion after `LONGEST_MS`.
 */
export async function waitForValue<T>(
  read: () => T | Promise<T>,
  expected: T | RegExp,
  message?: string,
): Promise<void> {
  const end = Date.now() + LONGEST_MS
  const isExpected = (shown: T) =>
    expected instanceof RegExp ? expected.test(String(shown)) : isDeepStrictEqual(shown, expected)
  let shown = await read()
  while (!isExpected(shown) && Date.now() < end) {
    await pause(20)
    shown = await read()
  }
  // Without a message of their own, assertions describe the difference.
  const said = message ? [message] : []
  if (expected instanceof RegExp) assert.match(String(shown), expected, ...said)
  else assert.deepEqual(shown, expected, ...said)
}
