/** Removes every company and user from the database but those that are named. */
import { parseArgs } from 'node:util'
// Keeps what there was before migrations change it.
import '../src/backup/safetyCopy.ts'
import { cleanDatabase } from '../src/db/clean.ts'

const { values } = parseArgs({
  options: {
    'keep-company': { type: 'string', multiple: true },
    'keep-user': { type: 'string', multiple: true },
  },
})
const { 'keep-company': companies, 'keep-user': users = [] } = values
if (!companies) {
  console.error(
    'Name what is to stay: npm run clean -- --keep-company ID [--keep-company ID] [--keep-user ID]',
  )
  process.exit(2)
}
cleanDatabase({ companies, users })
