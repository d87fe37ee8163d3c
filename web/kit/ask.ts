/** Keyboards repeat a key that is held down, the first time after one second at most. */
const MAX_KEY_REPEAT_GAP_MS = 1100

/**
 * The time of the last keydown of the Enter key. Its keyup may never arrive, because another window can have
 * the focus by then.
 */
let enterDownAt = Number.NEGATIVE_INFINITY

if (typeof document !== 'undefined') {
  const trackEnter = ({ type, key }: KeyboardEvent) => {
    if (key === 'Enter') enterDownAt = type === 'keydown' ? performance.now() : Number.NEGATIVE_INFINITY
  }
  for (const event of ['keydown', 'keyup'] as const) addEventListener(event, trackEnter, true)
}

/**
 * Asks through the browser's `confirm`. Waits until the Enter key is released first, because a held key would
 * answer the question.
 */
export async function askToConfirm(question: string): Promise<boolean> {
  while (performance.now() - enterDownAt < MAX_KEY_REPEAT_GAP_MS)
    await new Promise((next) => setTimeout(next, 20))
  return confirm(question)
}
