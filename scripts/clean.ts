/** Deletes all companies and users from the database except the given ones. */
import { createInterface } from 'node:readline'
import { parseArgs } from 'node:util'
import { createSafetyBackup } from '../src/backup/safetyCopy.ts'
import { assertExist, cleanDatabase, companiesWithoutAdmin, listIds, usersOf } from '../src/db/clean.ts'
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

async function isConfirmed(question: string): Promise<boolean> {
  console.log(`${question} Type "yes" to continue:`)
  for await (const answer of createInterface({ input: process.stdin }))
    return answer.trim().toLowerCase() === 'yes'
  return false
}

const { 'keep-company': companies, 'keep-user': namedUsers } = readOptions()
try {
  if (!companies)
    throw new Refusal(
      `Name what is to stay: npm run clean -- --keep-company ID [--keep-company ID] [--keep-user ID]\n${listIds()}`,
    )
  const kept = { companies, users: namedUsers ?? usersOf(companies) }
  assertExist(kept)
  const locked = companiesWithoutAdmin(kept)
  const question = `None of the kept users is an active administrator of ${locked.join(', ')}. Nobody could manage it any more.`
  if (locked.length > 0 && !(await isConfirmed(question))) throw new Refusal('Nothing was removed.')
  createSafetyBackup('clean')
  cleanDatabase(kept)
} catch (error) {
  if (!(error instanceof Refusal)) throw error
  console.error(error.message)
  process.exit(2)
}
