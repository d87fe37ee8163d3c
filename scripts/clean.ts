/** Deletes all companies and users from the database except the given ones. */
import { parseArgs } from 'node:util'
import { createSafetyBackup } from '../src/backup/safetyCopy.ts'
import { cleanDatabase, listIds } from '../src/db/clean.ts'
import { Refusal } from '../src/http/refusal.ts'

const IDS = { type: 'string', multiple: true } as const

/** If an option is mistyped, reports it and returns none, so that nothing is deleted. */
function readOptions(): { 'keep-company'?: string[]; 'keep-user'?: string[] } {
  try {
    return parseArgs({ options: { 'keep-company': IDS, 'keep-user': IDS } }).values
  } catch (error) {
    console.error((error as Error).message)
    return {}
  }
}

const { 'keep-company': companies, 'keep-user': users = [] } = readOptions()
try {
  if (!companies)
    throw new Refusal(
      `Name what is to stay: npm run clean -- --keep-company ID [--keep-company ID] [--keep-user ID]\n${listIds()}`,
    )
  createSafetyBackup('clean')
  cleanDatabase({ companies, users })
} catch (error) {
  if (!(error instanceof Refusal)) throw error
  console.error(error.message)
  process.exit(2)
}
