/**
 * A simulated keyboard with realistic timing: the page sees the intervals of a typist or a scanner, however
 * fast the machine is.
 */
import type { CDPSession, Page } from 'playwright-core'

export const TYPING_MS = 130
const BURST_MS = 45
/** How long a finger holds a key. */
const HELD_MS = 70
const SCANNER_MS = 8
/** A key that is held this long repeats. */
const REPEAT_AFTER_MS = 500

/** The browser's codes of keys that enter no text, or a text other than their name. */
const KEYS: Record<string, [code: number, text?: string]> = {
  Tab: [9],
  Enter: [13, '\r'],
  Escape: [27],
  ' ': [32, ' '],
  ArrowUp: [38],
  ArrowDown: [40],
  Delete: [46],
}

/** The physical keys of the characters that tests type on an Arabic keyboard. */
const PHYSICAL_KEYS: Record<string, string> = { ' ': 'Space', ش: 'KeyA', ؤ: 'KeyC' }

function physicalKeyOf(key: string): string {
  if (/^\d$/.test(key)) return `Digit${key}`
  return /^[a-z]$/.test(key) ? `Key${key.toUpperCase()}` : (PHYSICAL_KEYS[key] ?? key)
}

export const CONTROL = 2
export const SHIFT = 8

export class Keyboard {
  readonly #session: CDPSession
  #seconds = Date.now() / 1000
  /** Called before each key press. */
  onPress: () => void = () => {}

  private constructor(session: CDPSession) {
    this.#session = session
  }

  static async of(page: Page): Promise<Keyboard> {
    return new Keyboard(await page.context().newCDPSession(page))
  }

  async press(key: string, afterMs = TYPING_MS, modifiers = 0, heldMs = HELD_MS): Promise<void> {
    this.#wait(afterMs)
    const down = this.#move('Down', key, modifiers)
    this.#seconds += heldMs / 1000
    const repeated = heldMs >= REPEAT_AFTER_MS && this.#move('Down', key, modifiers, true)
    await Promise.all([down, repeated, this.#move('Up', key, modifiers)])
  }

  #wait(ms: number): void {
    this.onPress()
    this.#seconds += ms / 1000
  }

  #move(to: 'Down' | 'Up', key: string, modifiers = 0, autoRepeat = false): Promise<unknown> {
    const [windowsVirtualKeyCode = 0, text = key.length === 1 ? key : undefined] = KEYS[key] ?? []
    const type = to === 'Up' ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown'
    const event = { key, code: physicalKeyOf(key), windowsVirtualKeyCode, modifiers, autoRepeat }
    const timestamp = this.#seconds
    return this.#session.send('Input.dispatchKeyEvent', {
      ...event,
      type,
      ...(to === 'Down' && { text }),
      timestamp,
    })
  }

  type(text: string): Promise<void> {
    return this.#pressAll([...text], TYPING_MS, HELD_MS)
  }

  /** Types as fast as a practised typist, who presses the next key before releasing the last one. */
  async burst(text: string, end = 'Tab'): Promise<void> {
    const keys = [...text, end]
    const moves = keys.flatMap((key, i) => {
      this.#wait(i === 0 ? 2 * TYPING_MS : BURST_MS)
      const last = keys[i - 1]
      return [this.#move('Down', key), ...(last ? [this.#move('Up', last)] : [])]
    })
    this.#wait(BURST_MS)
    await Promise.all([...moves, this.#move('Up', end)])
  }

  /** Types a code as a scanner does. Most scanners press Enter after it. */
  scan(code: string, end = 'Enter', eachMs = SCANNER_MS): Promise<void> {
    return this.#pressAll([...code, end], eachMs, 0)
  }

  /** Scans a code while the computer pauses: before or after the release of the key at `position`. */
  async pausedScan(code: string, position: number, isHeld: boolean): Promise<void> {
    const pauseMs = 4 * TYPING_MS
    await Promise.all(
      [...code, 'Enter'].map((key, i) => {
        const afterMs = i === position + 1 && !isHeld ? pauseMs : SCANNER_MS
        return this.press(key, i === 0 ? pauseMs : afterMs, 0, i === position && isHeld ? pauseMs : 0)
      }),
    )
  }

  /** Sends all keys without waiting for the page: the browser queues them, as it does for a real keyboard. */
  async #pressAll(keys: readonly string[], eachMs: number, heldMs: number): Promise<void> {
    await Promise.all(keys.map((key, i) => this.press(key, i === 0 ? 2 * TYPING_MS : eachMs, 0, heldMs)))
  }
}
