/** What a picker needs to know: its rows, how they look, and what follows from a choice. */
import type { Answer } from './api.ts'

/** A row as the list shows it. */
export interface PickerOption {
  id: string
  name: string
  code?: string | null
  /**
   * Other numbers of the row, such as a barcode or telephone. Searches find them like the code, but they are
   * not shown.
   */
  numbers?: readonly (string | null | undefined)[]
  note?: string | null
  /** Prices or quantities. They are shown but not searched. */
  figures?: string | null
  /** The text in the field after choosing the row, if not the name. */
  chosenText?: string
  /** Shown below the field after choosing the row, if not the code. */
  about?: string | null
}

export interface PickerSettings<T> {
  id: string
  /** The name under which the form gets the chosen id, if not `id`. For table lines that share a name. */
  name?: string
  /** The label for screen readers if there is no visible one, as in a table. */
  label?: string
  placeholder?: string
  /** The message if no row matches. */
  noMatchText?: string
  required?: boolean
  /** Whether the form starts in this field, although there are others before it. */
  autofocus?: boolean
  /** All rows, a promise of them, or a function that asks the server for the rows matching a text. */
  rows:
    | readonly T[]
    | Promise<Answer<readonly T[]>>
    | ((query: string, from: number) => Promise<Answer<readonly T[]>>)
  /**
   * The number of rows per answer, if the server sends them in parts. Further parts are loaded on scrolling.
   */
  partSize?: number
  show(row: T): PickerOption
  /**
   * Ranks the matching rows, lowest first; null leaves a row out. Without it the best match comes first, and
   * rows from the server keep their order, after those whose whole code or name was typed.
   */
  rank?(row: T, typed: string): number | null
  /** Whether the Enter key chooses the first of several matches, instead of only a single one. */
  takesFirst?: boolean
  /**
   * Looks up a barcode that no loaded row has, because a colleague may have just added it. Reports itself if
   * there is none. With it, the Enter key does not choose a row by a part of its number.
   */
  findCode?(code: string): Promise<T | undefined>
  /**
   * For table lines: gets the row of the next scanned code, which keeps the current choice. Without it the
   * next scan replaces the choice.
   */
  onNextScan?(row: T): void
  /**
   * Gets a text that matches no row when the user presses Enter or leaves the field, unless a row was chosen
   * before. Without it, and for codes, the form refuses such a text.
   */
  onText?(text: string): void
  /** Whether emptying the field keeps the choice. */
  keepsChoice?: boolean
  /** Whether `onChoose` passes each choice on and empties the field, so that the next choice does not replace it. */
  isEmptiedByChoice?: boolean
  /** The most rows that are listed. Users have to search for the others. */
  limit?: number
  /** The text below the rows if there are more than `limit`. */
  more?(shown: number, all: number): string
  /** A text above the rows that helps to choose. */
  hint?(): string
  chosen?: T | null
  /** The stored choice of a record, if only its id and name are known. */
  stored?: PickerOption | null
  /**
   * The field that gets the focus after a choice. Enter moves there at once, even if the rows are still
   * loading.
   */
  next?(): HTMLInputElement
  /**
   * Called with each new choice, and with null when the user leaves the field empty. Typing alone does not
   * change the choice.
   */
  onChoose?(row: T | null): void
}
