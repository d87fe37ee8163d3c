/** The editable lines of a journal entry. */
import { type EntryTotals, entryTotals } from '../../../../core/entries.ts'
import { numberOrZero } from '../../../../core/numbers.ts'
import type { AccountWithBalance } from '../../../../src/ledger/chart/accountList.ts'
import type { JournalLine } from '../../../../src/ledger/journal/queries.ts'
import { getDecimalPlaces, moneyText } from '../../../engines/index.ts'
import {
  createPicker,
  focusAndSelect,
  type Html,
  html,
  icon,
  lineInput,
  type PickerOption,
  readFields,
  removeLine,
  render,
} from '../../../kit/index.ts'
import { accountOption } from '../accountSearch.ts'
import { dayField, onDayEntered } from './entryDay.ts'
import { balanceBadge, PostingAccounts } from './postingAccounts.ts'

/** Texts that differ between the dialogs. */
export interface LineWords {
  account: string
  memo: string
  /** Placeholder of an empty memo. */
  memoHint: string
  add: string
  /** State of the totals. The difference follows after `off`. */
  noAmounts: string
  balanced: string
  off: string
  /** Warning if a line uses an account to which warehouse documents post. */
  ofGoods?: string
}

export const ENTRY_WORDS: LineWords = {
  account: 'الحساب المالي',
  memo: 'ملاحظات السطر',
  memoHint: 'ملاحظة...',
  add: 'إضافة طرف قيد آخر',
  noAmounts: 'أدخل مبالغ القيد',
  balanced: '✓ القيد متوازن بدقة (المدين == الدائن)',
  off: '✗ غير متوازن (الفرق:',
  ofGoods: 'حساب المخزن لقيمة بضاعته فقط. مصروفات الموقع تُسجل على حساب مصروفات.',
}

export interface SentLine {
  account_id: string
  debit: number
  credit: number
  memo: string
  cost_center_id: string
}

type LineFields = Record<keyof SentLine, string>

/** Where a dialog's body shows the lines. */
export const LINES_PLACE = html`<div data-picker="lines"></div>`

/** Editable lines with their totals. Pass the grid to a dialog as one of its `pickers`. */
export class LineGrid {
  readonly id = 'lines'
  readonly element = document.createElement('div')
  readonly #words: LineWords
  readonly #accounts = new PostingAccounts()
  readonly #body: HTMLElement
  #rowsMade = 0
  #onTotals: (totals: EntryTotals) => void = () => {}

  constructor(words: LineWords, lines: readonly JournalLine[] = []) {
    this.#words = words
    this.element.className = 'entry-lines'
    render(this.element, frame(words))
    this.#body = this.element.querySelector('tbody') as HTMLElement
    for (const line of lines.length > 0 ? lines : [undefined, undefined]) this.#addRow(line)
    this.#listen()
    this.#showTotals()
  }

  /** Calls `onTotals` now and whenever the totals change. */
  watch(onTotals: (totals: EntryTotals) => void): void {
    this.#onTotals = onTotals
    this.#showTotals()
  }

  /**
   * Disables submitting while the lines do not balance, and shows account balances on the day in the field
   * `date`.
   */
  attachTo(form: HTMLFormElement): void {
    const submit = form.querySelector('.modal-footer .btn-primary') as HTMLButtonElement
    this.watch(({ isBalanced }) => {
      submit.disabled = !isBalanced
    })
    this.follow(form)
    this.showBalancesOf(dayField(form).value)
    onDayEntered(form, (day) => this.showBalancesOf(day))
  }

  /** Enter in the description goes on to the first line, unless the entry is complete. */
  follow(form: HTMLFormElement): void {
    const description = form.elements.namedItem('description') as HTMLInputElement
    description.addEventListener('keydown', (event) => {
      if (!entryTotals(this.read(), getDecimalPlaces()).isBalanced) this.#moveToNextLine(event)
    })
  }

  /** The lines with an amount. */
  read(): SentLine[] {
    return this.#rows().map(readLine).filter(hasAmount)
  }

  async showBalancesOf(day: string): Promise<void> {
    await this.#accounts.loadBalancesOf(day)
    for (const row of this.#rows()) this.#showBalance(row)
    this.#showTotals()
  }

  #rows(): HTMLTableRowElement[] {
    return [...this.#body.children] as HTMLTableRowElement[]
  }

  #addRow(line?: JournalLine): HTMLTableRowElement {
    const row = document.createElement('tr')
    render(row, cells(this.#words, line))
    const accounts = this.#accounts
    const picker = createPicker<AccountWithBalance>({
      id: `line-${++this.#rowsMade}`,
      name: 'account_id',
      label: this.#words.account,
      placeholder: 'ابحث برقم أو اسم الحساب...',
      noMatchText: 'لا توجد حسابات مطابقة للبحث أو أن الحساب رئيسي غير قابل للترحيل',
      get rows() {
        return accounts.offered
      },
      show: chosenOption,
      takesFirst: true,
      stored: line && storedOption(line),
      next: () => inputOf(row, 'debit'),
      onChoose: () => {
        this.#showBalance(row)
        this.#showTotals()
      },
    })
    row.cells[0]?.prepend(picker.element)
    accountInput(row).dataset.missing = 'يرجى تحديد الحساب المالي لكل طرف يحتوي على مبالغ.'
    this.#body.append(row)
    return row
  }

  #showBalance(row: HTMLTableRowElement): void {
    const account = this.#accounts.find(readLine(row).account_id)
    // Users who may only choose accounts get no balances.
    render(
      row.querySelector('.entry-balance') as Element,
      html`${account?.balance_nature && balanceBadge(account)}`,
    )
  }

  #listen(): void {
    this.#body.addEventListener('input', () => this.#showTotals())
    this.#body.addEventListener('click', ({ target }) => {
      const button = (target as Element).closest('button')
      if (button) this.#remove(button.closest('tr') as HTMLTableRowElement)
    })
    this.#body.addEventListener('keydown', (event) => this.#moveToNextLine(event))
    this.#addButton().addEventListener('click', () => focusAccount(this.#addRow()))
  }

  /** Enter moves to the next line, and adds one after the last. It must not submit an unfinished entry. */
  #moveToNextLine(event: KeyboardEvent): void {
    const { key, target, defaultPrevented } = event
    if (key !== 'Enter' || defaultPrevented || !(target instanceof HTMLInputElement)) return
    event.preventDefault()
    const line = target.closest('tr')
    const next = line ? (line.nextElementSibling as HTMLTableRowElement | null) : this.#rows()[0]
    focusAccount(next ?? this.#addRow())
  }

  #remove(row: HTMLTableRowElement): void {
    removeLine(row, this.#addButton())
    this.#showTotals()
  }

  #addButton(): HTMLButtonElement {
    return this.element.querySelector('.entry-add') as HTMLButtonElement
  }

  #showTotals(): void {
    const lines = this.#rows().map((row) => {
      const line = readLine(row)
      // An amount without an account is reported when the form is submitted.
      accountInput(row).required = hasAmount(line)
      return line
    })
    const totals = entryTotals(lines, getDecimalPlaces())
    const { ofGoods } = this.#words
    const namesGoods = lines.some(({ account_id }) => this.#accounts.find(account_id)?.keeps_goods)
    render(
      this.element.querySelector('.entry-totals') as Element,
      html`${ofGoods && namesGoods && html`<span class="entry-warning text-warning">${icon('warning')}${ofGoods}</span>`}${totalsText(totals, this.#words)}`,
    )
    this.#onTotals(totals)
  }
}

const frame = ({ account, memo, add }: LineWords): Html => html`
  <table class="table">
    <thead><tr>
      <th>${account}</th><th class="num">مدين (Debit)</th><th class="num">دائن (Credit)</th><th>${memo}</th><th><span class="unseen">الإجراءات</span></th>
    </tr></thead>
    <tbody data-lines></tbody>
  </table>
  <button type="button" class="btn btn-quiet entry-add">${icon('plus')}${add}</button>
  <p class="entry-totals" role="status"></p>`

function cells({ memo, memoHint }: LineWords, line?: JournalLine): Html {
  const amount = (name: 'debit' | 'credit', label: string) =>
    html`<td>${lineInput({
      name,
      label,
      type: 'amount',
      least: 0,
      value: line?.[name] || '',
      more: html`placeholder="${(0).toFixed(getDecimalPlaces())}"`,
    })}</td>`
  return html`<td class="entry-account"><span class="entry-balance"></span></td>
    ${amount('debit', 'مدين')} ${amount('credit', 'دائن')}
    <td>${lineInput({ name: 'memo', label: memo, value: line?.memo, more: html`placeholder="${memoHint}"` })}</td>
    <td class="table-actions">
      <input type="hidden" name="cost_center_id" value="${line?.cost_center_id}">
      <button type="button" class="btn btn-sm btn-quiet text-danger" title="حذف السطر" aria-label="حذف السطر">${icon('close')}</button>
    </td>`
}

/** Without the balance, which is shown beside the field and changes with the date. */
const chosenOption = (account: AccountWithBalance): PickerOption => ({
  ...accountOption(account),
  chosenText: `${account.code} — ${account.name_ar}`,
})

/** A stored line shows its account even if that takes no more entries. */
const storedOption = ({ account_id, account_code, account_name }: JournalLine): PickerOption => ({
  id: account_id,
  name: `${account_code} — ${account_name}`,
})

function readLine(row: HTMLTableRowElement): SentLine {
  const { account_id, debit, credit, memo, cost_center_id } = readFields<LineFields>(row)
  return { account_id, debit: numberOrZero(debit), credit: numberOrZero(credit), memo, cost_center_id }
}

const hasAmount = ({ debit, credit }: SentLine): boolean => debit > 0 || credit > 0

const inputOf = (row: HTMLTableRowElement, name: string): HTMLInputElement =>
  row.querySelector(`[name="${name}"]`) as HTMLInputElement

const accountInput = (row: HTMLTableRowElement): HTMLInputElement =>
  row.querySelector('.picker-input') as HTMLInputElement

const focusAccount = (row: HTMLTableRowElement): void => focusAndSelect(accountInput(row))

function totalsText(totals: EntryTotals, { noAmounts, balanced, off }: LineWords): Html {
  const { debit, credit, difference, isBalanced } = totals
  const isEmpty = debit === 0 && credit === 0
  const state = isEmpty
    ? html`<span class="text-soft">${noAmounts}</span>`
    : isBalanced
      ? html`<span class="text-success">${balanced}</span>`
      : html`<span class="text-danger">${off} ${moneyText(Math.abs(difference))})</span>`
  return html`<span>إجمالي المدين: <b>${moneyText(debit)}</b></span><span aria-hidden="true">|</span
    ><span>إجمالي الدائن: <b>${moneyText(credit)}</b></span>${state}`
}
