import assert from 'node:assert/strict'
import { setTimeout as pause } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'

/** What takes longer on a slow machine that is busy will never come. */
export const LONGEST_MS = 60_000

/** Waits for what tells nobody that it has happened. It gives up, since one test that waits for ever holds up all. */
export async function until(isSo: () => boolean | Promise<boolean>): Promise<void> {
  const end = Date.now() + LONGEST_MS
  while (!(await isSo())) {
    if (Date.now() > end) throw new Error(`After ${LONGEST_MS / 1000} s it is still not so: ${isSo}`)
    await pause(20)
  }
}

/**
 * Reads what a page shows until it is as expected, or a text matches: much is drawn later than the act that brings it. What
 * never comes fails as `assert.deepEqual` does.
 */
export async function becomes<T>(
  read: () => T | Promise<T>,
  expected: T | RegExp,
  message?: string,
): Promise<void> {
  const end = Date.now() + LONGEST_MS
  const isSo = (shown: T) =>
    expected instanceof RegExp ? expected.test(String(shown)) : isDeepStrictEqual(shown, expected)
  let shown = await read()
  while (!isSo(shown) && Date.now() < end) {
    await pause(20)
    shown = await read()
  }
  // Given no message at all, they say what differs.
  const said = message ? [message] : []
  if (expected instanceof RegExp) assert.match(String(shown), expected, ...said)
  else assert.deepEqual(shown, expected, ...said)
}
