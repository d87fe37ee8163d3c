/**
 * Companies do the same business, but use their own names, codes and notes. These texts must not change any figure. All
 * routes are read, so that new reports are covered too.
 */
import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { it } from 'node:test'
import { api } from '../src/api.ts'
import type { RequestData } from '../src/http/requestFields.ts'
import { UNIVERSAL_CHART_OF_ACCOUNTS } from '../src/ledger/chart/templateChart.ts'
import { REPORTS } from '../src/manufacturing/reports/registry.ts'
import { pathWithId } from './companyRoutes.ts'
import { PASSWORD, startServer } from './harness.ts'
import { EXPENSE_CATEGORIES, MASTER_DATA, type Step, YEARS } from './twoYears.ts'

const server = await startServer()

/** Without `classification.ts`: by the words there, names of accounts may propose their lines in the financial statements. */
const source = globSync('{core,src}/**/*.ts')
  .filter((file) => !/\.(test|bench|fixture)\.ts$|audit|migrations|classification/.test(file))
  .map((file) => readFileSync(file, 'utf8'))
  .join('\n')

const findWords = (pattern: RegExp): string[] => [
  ...new Set(source.match(pattern)?.flatMap((text) => text.match(/[ء-ي]{3,}/g) ?? [])),
]

/** The Arabic words in regular expressions, and in texts after comparing operators and functions. */
const COMPARED_WORDS = findWords(
  /(?<=[ (])\/[^/*\n][^/\n]*\/[a-z]*(?=[,.)\s])|(?:LIKE|includes\(|startsWith\(|===) ?'[^'\n]+/g,
)
/** The source code also compares texts with the words of some lists. */
const LISTED_WORDS = findWords(/'[ء-ي]+'(?=[,\]])/g)

/** The numbers in the source code that could be codes of accounts, except for those of the standard chart. */
const CODES = [...new Set(source.match(/(?<![\w.#])[1-9]\d{2,6}(?![\w.])/g))].filter(
  (number) => !UNIVERSAL_CHART_OF_ACCOUNTS.some(({ code }) => code === number),
)

type Field = 'name' | 'note' | 'code'

/** Writes a company's own text for a field. The number is different for each text. */
type TextWriter = (number: number, field: Field) => string

/** Names have room for the compared words only. They begin with a different one each. */
const writeMisleadingText: TextWriter = (number, field) => {
  if (field === 'code') return `${CODES[number % CODES.length]}${number < CODES.length ? '' : `-${number}`}`
  const first = number % COMPARED_WORDS.length
  const words = [...COMPARED_WORDS.slice(first), ...COMPARED_WORDS.slice(0, first), number]
  return [...words, ...(field === 'note' ? LISTED_WORDS : [])].join(' ')
}

const writeMeaninglessText: TextWriter = (number) => `X${number} `

/** The fields for texts in all forms. Each service reads only its own. */
const TEXT_FIELDS: Readonly<Record<string, Field>> = {
  name: 'name',
  name_ar: 'name',
  title: 'name',
  address: 'note',
  description: 'note',
  location: 'note',
  notes: 'note',
  reason: 'note',
  return_reason: 'note',
}

const MASTER_PATHS = [...new Set(MASTER_DATA.map(({ path }) => path))]

interface StoredRecord {
  path: string
  /** What was sent, except for texts. */
  body: RequestData
  data: RequestData
}

class Company {
  /** The records that every new company has, by their codes. */
  readonly #standardRecords = new Map<string, StoredRecord>()
  /** The company's own records, by the names of their steps. */
  readonly #records = new Map<string, StoredRecord>()
  readonly #ownTexts = new Map<string, string>()
  #writeText?: TextWriter
  #userId = ''

  async signUp(companyName: string): Promise<void> {
    const form = { fullName: 'منى علي', email: `${companyName}@example.com`, password: PASSWORD, companyName }
    const { data } = await server.api<{ user: { id: string } }>('POST', 'auth/register', form, null)
    this.#userId = data.user.id
    await this.#send('POST', 'accounts/template', {})
    for (const path of MASTER_PATHS)
      for (const record of await this.#send<RequestData[]>('GET', path))
        this.#standardRecords.set(String(record.known_as || record.code), { path, body: {}, data: record })
  }

  async run(steps: readonly Step[]): Promise<void> {
    for (const { path, name, body } of steps) {
      const method = path.endsWith('settings') ? 'PUT' : 'POST'
      const address = path.replace(/@[^/]+/, (reference) => this.#valueOf(reference))
      const data = await this.#send<RequestData>(method, address, this.#formOf(path, name, body))
      if (name) this.#records.set(name, { path, body, data })
    }
  }

  /**
   * Renames all master data, and changes the prefixes of document numbers. Later documents also contain the company's own
   * texts.
   */
  async rename(writeText: TextWriter): Promise<void> {
    this.#writeText = writeText
    const prefixes = ['invoice_prefix', 'purchase_prefix', 'production_prefix']
    const settings = prefixes.map((setting) => [setting, this.#textFor(setting, 'code')])
    await this.#send('PUT', 'settings', Object.fromEntries(settings))
    for (const [name, { path, body, data }] of [...this.#standardRecords, ...this.#records])
      if (MASTER_PATHS.includes(path))
        await this.#send('PUT', `${path}/${data.id}`, this.#formOf(path, name, body))
  }

  /** Reads the figures of all routes in each year, also for each record of the company. */
  async readFigures(): Promise<Set<string>> {
    const routes = api.flatMap((section) => (section.prefix === '/api/tenant/' ? section.routes : []))
    const paths = routes
      .filter(({ methods }) => methods.includes('GET'))
      .map((route) => route.paths[0] as string)
      .filter((path) => !/audit|diagnostics/.test(path))
    const figures: string[] = []
    for (const year of ['2025', '2026']) {
      await this.#send('POST', `fiscal-years/${this.#valueOf(`@${year}`)}/view`)
      for (const path of paths)
        for (const [name, id] of this.#recordsFor(path)) {
          const { data } = await server.api('GET', `tenant/${pathWithId(path, id)}`, undefined, this.#userId)
          figures.push(...figuresIn(data, `${year} ${path} ${name}`))
        }
    }
    return new Set(figures)
  }

  #recordsFor(path: string): (readonly [name: string, id: string])[] {
    if (!path.includes(':')) return [['', '']]
    if (path.startsWith('manufacturing-reports')) return REPORTS.map(({ key }) => [key, key])
    return [...this.#records]
      .filter(([, record]) => path.startsWith(`${record.path}/:`))
      .map(([name, { data }]) => [name, String(data.id)])
  }

  async #send<T>(method: string, path: string, body?: unknown): Promise<T> {
    const { success, message, data } = await server.api<T>(method, `tenant/${path}`, body, this.#userId)
    assert.ok(success, `${method} ${path} ${JSON.stringify(body)}: ${message}`)
    return data
  }

  /** Adds texts to what a step sends. The program proposes the codes of master data until the company has its own. */
  #formOf(path: string, name: string, body: RequestData): RequestData {
    const texts = Object.entries(TEXT_FIELDS).map(([field, kind]) => [
      field,
      this.#textFor(name || path, kind),
    ])
    const form = { ...Object.fromEntries(texts), ...(this.#fill(body) as RequestData) }
    // The program knows the roots of the chart of accounts by their codes, which have a single digit.
    if (!this.#writeText || !MASTER_PATHS.includes(path) || /^\d$/.test(name)) return form
    const code = this.#textFor(name, 'code')
    return { ...form, code, sku: code }
  }

  /** Replaces references by ids, and Arabic texts by the company's own. */
  #fill(value: unknown): unknown {
    if (Array.isArray(value)) return value.map((one) => this.#fill(one))
    if (value && typeof value === 'object')
      return Object.fromEntries(Object.entries(value).map(([field, one]) => [field, this.#fill(one)]))
    if (typeof value !== 'string') return value
    if (value.startsWith('@')) return this.#valueOf(value)
    return /[ء-ي]/.test(value) && !EXPENSE_CATEGORIES.includes(value) ? this.#textFor(value) : value
  }

  #textFor(text: string, field: Field = 'name'): string {
    if (!this.#writeText) return text
    const key = `${field} ${text}`
    const own = this.#ownTexts.get(key) ?? this.#writeText(this.#ownTexts.size, field)
    this.#ownTexts.set(key, own)
    return own
  }

  /** The id of a record for `@name`, or another value for a reference such as `@sale.lines.0.id`. */
  #valueOf(reference: string): string {
    const [name = '', ...fields] = reference.slice(1).split('.')
    let value: unknown = (this.#records.get(name) ?? this.#standardRecords.get(name))?.data
    for (const field of fields.length > 0 ? fields : ['id']) value = (value as RequestData)[field]
    return String(value)
  }
}

/**
 * Returns a line for each figure in a response, and for each code such as "LIABILITY". All figures of a list item are in
 * one line. Lists are sorted, because users decide the order of names and codes.
 */
function figuresIn(answer: unknown, place: string): string[] {
  // The number of a database row.
  if (place.endsWith('.last_move')) return []
  if (Array.isArray(answer))
    return [
      `${place}: ${answer.length} rows`,
      ...answer.map((row) => `${place} { ${figuresIn(row, '').join(' ')} }`).sort(),
    ]
  if (answer && typeof answer === 'object')
    return Object.entries(answer).flatMap(([field, value]) => figuresIn(value, `${place}.${field}`))
  const isFigure = typeof answer === 'string' ? /^[A-Z_]+$/.test(answer) : answer !== null
  return isFigure ? [`${place}: ${answer}`] : []
}

const plain = new Company()
await plain.signUp('plain')
for (const steps of [MASTER_DATA, ...YEARS]) await plain.run(steps)
const expected = await plain.readFigures()

async function assertSameFigures(company: Company): Promise<void> {
  const found = await company.readFigures()
  assert.ok(found.size > 5000, `Only ${found.size} figures were found.`)
  const wrong = [...found.difference(expected)]
  const missing = [...expected.difference(found)]
  assert.deepEqual({ wrong, missing }, { wrong: [], missing: [] })
}

it('names, codes and notes that resemble texts of the source code change no figure', async () => {
  const company = new Company()
  await company.signUp('misleading')
  await company.rename(writeMisleadingText)
  for (const steps of [MASTER_DATA, ...YEARS]) await company.run(steps)
  await assertSameFigures(company)
})

it('creating records in another order, and renaming all of them after a year, changes no figure', async () => {
  const company = new Company()
  await company.signUp('renamed')
  const [firstYear = [], ...laterYears] = YEARS
  for (const path of MASTER_PATHS)
    await company.run(MASTER_DATA.filter((step) => step.path === path).reverse())
  await company.run(firstYear)
  await company.rename(writeMeaninglessText)
  for (const steps of laterYears) await company.run(steps)
  await assertSameFigures(company)
})
