/** A keyboard on which time goes by as it does under hands or a scanner, however fast the machine is. */
import type { CDPSession, Page } from 'playwright-core'

export const HAND_MS = 130
const BURST_MS = 45
const SCANNER_MS = 8

/** What the browser calls the keys that write nothing, or something else than their name. */
const KEYS: Record<string, [code: number, text?: string]> = {
  Tab: [9],
  Enter: [13, '\r'],
  Escape: [27],
  ' ': [32, ' '],
  ArrowUp: [38],
  ArrowDown: [40],
  Backspace: [8],
  Delete: [46],
}

/** Where the letters stand on an Arabic keyboard that tests need. */
const PLACES: Record<string, string> = { ' ': 'Space', ش: 'KeyA', ؤ: 'KeyC' }

function placeOf(key: string): string {
  if (/^\d$/.test(key)) return `Digit${key}`
  return /^[a-z]$/.test(key) ? `Key${key.toUpperCase()}` : (PLACES[key] ?? key)
}

export const SHIFT = 8

export class Keyboard {
  readonly #session: CDPSession
  #seconds = Date.now() / 1000
  /** Told of each key before it is pressed. */
  onPress: () => void = () => {}

  private constructor(session: CDPSession) {
    this.#session = session
  }

  static async of(page: Page): Promise<Keyboard> {
    return new Keyboard(await page.context().newCDPSession(page))
  }

  async press(key: string, afterMs = HAND_MS, modifiers = 0): Promise<void> {
    this.#wait(afterMs)
    await Promise.all([this.#move('Down', key, modifiers), this.#move('Up', key, modifiers)])
  }

  #wait(ms: number): void {
    this.onPress()
    this.#seconds += ms / 1000
  }

  #move(to: 'Down' | 'Up', key: string, modifiers = 0): Promise<unknown> {
    const [windowsVirtualKeyCode = 0, text = key.length === 1 ? key : undefined] = KEYS[key] ?? []
    const type = to === 'Up' ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown'
    const event = { key, code: placeOf(key), windowsVirtualKeyCode, modifiers }
    const timestamp = this.#seconds
    return this.#session.send('Input.dispatchKeyEvent', {
      ...event,
      type,
      ...(to === 'Down' && { text }),
      timestamp,
    })
  }

  type(text: string): Promise<void> {
    return this.#pressAll([...text], HAND_MS)
  }

  /** As fast as practised fingers are: each of them leaves its key when the next one is down. */
  async burst(text: string, end = 'Tab'): Promise<void> {
    const keys = [...text, end]
    const moves = keys.flatMap((key, i) => {
      this.#wait(i === 0 ? 2 * HAND_MS : BURST_MS)
      const last = keys[i - 1]
      return [this.#move('Down', key), ...(last ? [this.#move('Up', last)] : [])]
    })
    this.#wait(BURST_MS)
    await Promise.all([...moves, this.#move('Up', end)])
  }

  /** Most scanners press the Enter key behind each code. */
  scan(code: string, end = 'Enter', eachMs = SCANNER_MS): Promise<void> {
    return this.#pressAll([...code, end], eachMs)
  }

  /** They wait in line like those of any keyboard, whether the page is ready for them or not. */
  async #pressAll(keys: readonly string[], eachMs: number): Promise<void> {
    await Promise.all(keys.map((key, i) => this.press(key, i === 0 ? 2 * HAND_MS : eachMs)))
  }
}
