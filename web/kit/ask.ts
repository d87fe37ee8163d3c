/** The keys that press a button, as long as they are down. */
const pressed = new Set<string>()

if (typeof document !== 'undefined') {
  addEventListener('keydown', ({ code, key }) => ['Enter', ' '].includes(key) && pressed.add(code), true)
  addEventListener('keyup', ({ code }) => pressed.delete(code), true)
  addEventListener('blur', () => pressed.clear())
}

/** Asks by the browser's own question, once the key is up that has led to it: held down, it would answer too. */
export async function ask(question: string): Promise<boolean> {
  while (pressed.size > 0)
    await new Promise((changed) => {
      for (const event of ['keyup', 'blur']) addEventListener(event, changed, { once: true })
    })
  return confirm(question)
}
