/**
 * Enters days of an earlier fiscal year in all tabs and dialogs that have filters for days. They must show the figures of
 * these days, or say that they cover another year only.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { strFromU8, unzipSync } from 'fflate'
import { db } from '../src/db/connections.ts'
import { getAccountByCode } from '../src/ledger/chart/accounts.ts'
import { makeActive } from '../src/ledger/fiscal/context.ts'
import { createFiscalYear } from '../src/ledger/fiscal/years.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { COMPANY, ctxOf, startServer } from './harness.ts'
import { printIntoFrame } from './outputs.ts'
import { waitForValue } from './waiting.ts'
import { DIALOG, openWalker, SCREEN, SUBMIT } from './walk.ts'

declare const erpModules: Record<string, (id: string) => unknown>
declare function settled(): Promise<void>
/** The last workbook that the page has exported. */
declare let exported: Blob | undefined

fillCompanyWithLongTexts()
// Half of the documents now lie in an earlier fiscal year.
db.run("UPDATE fiscal_years SET end_date = '2026-04-15'")
const year = { name: 'السنة الجديدة', start_date: '2026-04-16', end_date: '2026-12-31' }
makeActive(COMPANY, createFiscalYear(ctxOf(), year).id)
const { url } = await startServer()

type Days = readonly [from: string, to: string]
const EARLIER_YEAR: Days = ['2026-03-01', '2026-04-15']
const BOTH_YEARS: Days = ['2026-03-01', '2026-12-31']
const BEFORE_ALL_DOCUMENTS: Days = ['2019-01-01', '2019-12-31']

const NO_FIGURES = 'هذه الأيام تقع في سنة مالية أخرى'
const SOME_FIGURES = 'بعض هذه الأيام يقع في سنة مالية أخرى'

const walker = await openWalker(url)
const { page } = walker
walker.isReadOnly = true
walker.opensWindows = true

/** Whether the place has filters for days. Dialogs that save something ask for days of their own. */
const hasDays = (place: string): Promise<boolean> =>
  page.evaluate(
    ([fields, submit]) => document.querySelector(fields) !== null && !document.querySelector(submit),
    [`${place} input[type=date]:enabled:read-write`, SUBMIT] as const,
  )

/** Enters the days as filters. Returns the texts of the place without dates. */
const textFor = (place: string, days: Days): Promise<string> =>
  page.evaluate(
    async ([place, days]) => {
      const fields = () => document.querySelectorAll<HTMLInputElement>(`${place} input[type=date]`)
      for (const [i, field] of fields().entries()) field.value = days[i] ?? ''
      for (const i of days.keys()) {
        fields()[i]?.dispatchEvent(new Event('change', { bubbles: true }))
        await settled()
      }
      fields()[0]?.form?.requestSubmit()
      await settled()
      const text = document.querySelector<HTMLElement>(place)?.textContent ?? ''
      return text.replace(/\d{4}-\d\d-\d\d|\d\d\/\d\d\/\d{4}/g, '')
    },
    [place, days] as const,
  )

/** The texts of a printout or workbook, or the message that refuses it. */
async function readOutput(): Promise<{ text: string; hasTable: boolean }> {
  const workbook = await page.evaluate(
    async () => exported && [...new Uint8Array(await exported.arrayBuffer())],
  )
  if (workbook) {
    const texts = unzipSync(Uint8Array.from(workbook))['xl/sharedStrings.xml'] as Uint8Array
    return { text: strFromU8(texts), hasTable: true }
  }
  const paper = page.frames()[1]
  const text = await paper?.locator('body').innerText()
  if (paper && text) return { text, hasTable: (await paper.locator('.print-table').count()) > 0 }
  const messages = page.locator('.toast:is(.toast-error, .toast-warning)')
  return { text: (await messages.allTextContents()).join(), hasTable: false }
}

/** Presses the buttons that print or export the place, and checks that each result contains the warning. */
async function findOutputFaults(place: string, warning: string): Promise<string[]> {
  const faults: string[] = []
  const buttons = page.locator(`${place} button:not(td *):has(use[href$=print], use[href$=export])`)
  for (const button of await buttons.all()) {
    await page.evaluate(() => {
      exported = undefined
      for (const old of document.querySelectorAll('.toast, body > iframe')) old.remove()
    })
    await walker.press(button)
    await waitForValue(async () => (await readOutput()).text, /\S/)
    const { text, hasTable } = await readOutput()
    const name = (await button.getAttribute('title')) ?? (await button.innerText())
    if (!text.includes(warning)) faults.push(`"${name}" does not say "${warning}"`)
    if (hasTable && warning === NO_FIGURES) faults.push(`"${name}" puts out zeros`)
  }
  return faults
}

/** How many reports of a single fiscal year have been found. */
let limitedReports = 0

async function findFaults(place: string): Promise<string[]> {
  const text = await textFor(place, EARLIER_YEAR)
  const hasFigures = text !== (await textFor(place, BEFORE_ALL_DOCUMENTS))
  if (hasFigures) return text.includes(NO_FIGURES) ? ['warns although it shows the figures'] : []
  if (!text.includes(NO_FIGURES)) return ['shows neither figures nor a warning']
  limitedReports++
  const faults = await findOutputFaults(place, NO_FIGURES)
  const zeros = page.locator(place).locator('.figures, .verdict, .table-wrap, .status-card')
  if ((await zeros.count()) > 0) faults.push('shows zeros below the warning')
  const both = await textFor(place, BOTH_YEARS)
  if (!both.includes(SOME_FIGURES)) faults.push('has no warning for days of both years')
  faults.push(...(await findOutputFaults(place, SOME_FIGURES)))
  return faults
}

it('tabs and dialogs show figures for days of an earlier year, or say that they cover another one', async () => {
  const screens = await walker.openApplication()
  await printIntoFrame(walker)
  await page.evaluate(() => {
    const { createObjectURL } = URL
    URL.createObjectURL = (file) => {
      exported = file as Blob
      return createObjectURL(file)
    }
  })
  // Without an account, the general ledger has no figures.
  await page.evaluate(
    (id) => void erpModules.openAccountLedger?.(id),
    getAccountByCode(COMPANY, '121004')?.id ?? '',
  )
  await walker.waitUntilLoaded()

  const faults: string[] = []
  const check = async (place: string, name: string) => {
    if (!(await hasDays(place))) return
    faults.push(...(await findFaults(place)).map((fault) => `${name}: ${fault}`))
  }
  const opened = new Set<string>()
  for (const screen of screens)
    await walker.visitTabs(screen, async (tab) => {
      await check(SCREEN, tab)
      await walker.openDialogs(opened, (kind) => check(DIALOG, `${tab}, ${kind}`))
    })
  assert.deepEqual(faults, [])
  assert.ok(limitedReports >= 6, `Too few reports of a single year found: ${limitedReports}`)
})

it('the trial balance of all years says that opening balances belong to another year', async () => {
  const warning = 'الأرصدة الافتتاحية والختامية ليست أرصدة السنة'
  await walker.open('#/reports/trial-balance')
  await walker.press(page.getByTitle('إعادة ضبط الفلاتر'))
  const text = await textFor(SCREEN, EARLIER_YEAR)
  assert.ok(text.includes(warning))
  assert.deepEqual(await findOutputFaults(SCREEN, warning), [])
})
