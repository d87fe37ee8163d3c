/** Deletes all companies and users from the database except the given ones. */
import { parseArgs } from 'node:util'
// Makes a safety copy before migrations change the data.
import '../src/backup/safetyCopy.ts'
import { cleanDatabase } from '../src/db/clean.ts'
import { Refusal } from '../src/http/refusal.ts'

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
try {
  cleanDatabase({ companies, users })
} catch (error) {
  if (!(error instanceof Refusal)) throw error
  console.error(error.message)
  process.exit(2)
}
