/** The journal of a busy year, loaded again by a page that holds it: what is compared, sent and read. */
import { compare } from '../../tests/bench.ts'
import { fillYear } from '../../tests/busyYear.ts'
import { COMPANY } from '../../tests/company.ts'
import { getJournalEntries } from '../ledger/journal/queries.ts'
import { changesSince } from './listChanges.ts'

fillYear()
const entries = getJournalEntries(COMPANY, {
  fiscal_year_id: 'fy_2026',
  reference_type: 'ALL',
  limit: 20_000,
})
const { version } = changesSince('none', entries)
const [latest, ...others] = entries
const afterPosting = [{ ...latest, id: 'new' }, latest, ...others.slice(1)] as object[]

const sendWhole = () => JSON.parse(JSON.stringify(entries))
const kilobytes = (value: unknown) => Math.ceil(JSON.stringify(value).length / 1000)

for (const [when, rows] of [
  ['unchanged', entries],
  ['after a posting', afterPosting],
] as const)
  compare(
    `20,000 entries ${when}, ${kilobytes(changesSince(version, rows))} of ${kilobytes(rows)} kB`,
    () => JSON.parse(JSON.stringify(changesSince(version, rows))),
    sendWhole,
    0.5,
  )
