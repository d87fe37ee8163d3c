/**
 * Measures how long it takes to find the changes in the latest journal entries of a large company, for a page
 * that has their previous version.
 */
import { reportTime } from '../../tests/bench.ts'
import { fillYear } from '../../tests/busyYear.ts'
import { COMPANY } from '../../tests/company.ts'
import { db } from '../db/connections.ts'
import { entryList } from '../ledger/journal/queries.ts'
import { changesSince } from './listChanges.ts'

fillYear()

const latest = (): object[] => {
  const [part] = entryList(COMPANY, { reference_type: 'ALL' }).parts().take(1)
  return part?.rows ?? []
}
const kilobytes = (value: unknown) => Math.ceil(JSON.stringify(value).length / 1000)

let { version } = await changesSince('none', latest())
const times: number[] = []
let sent = 0
for (let i = 0; i < 30; i++) {
  db.run("UPDATE journal_entries SET status = 'POSTED', notes = ? WHERE id = 'je_100000'", `${i}`)
  const start = performance.now()
  const changes = await changesSince(version, latest())
  sent = kilobytes(changes)
  times.push(performance.now() - start)
  version = changes.version
}
reportTime(`the latest entries after a posting, ${sent} of ${kilobytes(latest())} kB`, times, 20)
