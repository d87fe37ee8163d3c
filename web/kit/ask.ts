/** Keyboards repeat a key that is held down, the first time after a second at the latest. */
const LONGEST_SILENCE_MS = 1100

/** When the Enter key was last heard to be down. Its release may never be heard: another window can have got it. */
let heardAt = Number.NEGATIVE_INFINITY

if (typeof document !== 'undefined') {
  const hear = ({ type, key }: KeyboardEvent) => {
    if (key === 'Enter') heardAt = type === 'keydown' ? performance.now() : Number.NEGATIVE_INFINITY
  }
  for (const event of ['keydown', 'keyup'] as const) addEventListener(event, hear, true)
}

/** Asks by the browser's own question, once the Enter key is up that may have led to it: held down, it would answer too. */
export async function ask(question: string): Promise<boolean> {
  while (performance.now() - heardAt < LONGEST_SILENCE_MS) await new Promise((next) => setTimeout(next, 20))
  return confirm(question)
}
