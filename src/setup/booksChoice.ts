/**
 * Settles with which books a company goes on if the open ones are an old copy. The sign-in page asks the administrator
 * who signs in first.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { companiesWithBooks, updateUsersOfOldBooks } from '../access/companyCopies.ts'
import { mayChooseBooks, verifiedUser, withKeysOf } from '../access/desktopSignIn.ts'
import { companyWithOldBooks, isLeftToPlatform } from '../access/installation.ts'
import { acceptOpenBooks, newerBooks, workedUntil } from '../access/latestBooks.ts'
import { preserveUsers } from '../access/restored.ts'
import { removeIfPossible } from '../backup/places.ts'
import { centralDb, db } from '../db/connections.ts'
import { folderOf, MOVED_NOTICE } from '../db/dataLocation.ts'
import { applyDecisions, readDecisions } from '../db/decisions.ts'
import { isSameFile } from '../db/files.ts'
import { inList, not } from '../db/sql.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import { openLatestBooks } from './reopen.ts'
import type { BooksChoice } from './types.ts'

/** Describes both books, and opens or accepts those that `body.choice` names. Null if there is no choice any more. */
export function chooseBooks({ body, ipAddress }: Ctx): Promise<BooksChoice | null> {
  const request = { ...body, clientIp: ipAddress }
  return withKeysOf(request, () => {
    const { company, account } = verifiedUser(request)
    if (newerBooks(company.id) && !mayChooseBooks(account))
      throw new Refusal('يختار مدير الشركة وحده بأي البيانات تتابع المنشأة العمل.', { status: 403 })
    return choose(company.id, body.choice)
  })
}

/**
 * The same for the platform administrator, who chooses for all customers. Also null if the company that owns the server has
 * to choose.
 */
export function chooseBooksOfCustomers({ body }: Ctx): BooksChoice | null {
  const companyId = companyWithOldBooks()
  if (!companyId || !isLeftToPlatform()) return null
  const missingCustomers = customersOnlyIn(newerBooks(companyId)?.path)
  const choice = choose(companyId, body.choice)
  return choice && { ...choice, missingCustomers }
}

/** The names of the customers whose books are in this file, but not in the open one. */
function customersOnlyIn(path: string | undefined): string[] {
  const { sql, params } = not(inList('id', companiesWithBooks()))
  return centralDb
    .all<{ name: string }>(
      `SELECT name FROM companies WHERE id IN (SELECT company_id FROM latest_books WHERE path = ?)
         AND status <> 'DELETED' AND ${sql} ORDER BY name`,
      path,
      ...params,
    )
    .map(({ name }) => name)
}

function choose(companyId: string, chosen: unknown): BooksChoice | null {
  const latest = newerBooks(companyId)
  if (!latest) return null
  const state = stateOf(latest.path)
  const mayKeepOpen = companiesWithBooks().includes(companyId) || state === 'UNKNOWN'
  const choice: BooksChoice = {
    latest: { folder: latest.path && folderOf(latest.path), workedUntil: latest.worked_at, state },
    open: mayKeepOpen ? { folder: folderOf(db.getActivePath()), workedUntil: workedUntil(db) } : null,
  }
  if (chosen === 'latest') openLatestBooks(choice.latest.folder, companyId)
  if (chosen === 'open' && choice.open)
    goOnWithOpenBooks(companyId, state === 'READY' ? latest.path : undefined)
  return choice
}

function stateOf(latestPath: string): BooksChoice['latest']['state'] {
  if (!latestPath) return 'UNKNOWN'
  if (isSameFile(latestPath, db.getActivePath())) return 'REPLACED'
  return existsSync(latestPath) ? 'READY' : 'MISSING'
}

/**
 * As after a restore, users keep their present passwords and rights. If the latest books cannot be read, users keep only
 * their system roles, which the program's own file has too. Users whom the platform has
 * suspended since stay suspended.
 */
function goOnWithOpenBooks(companyId: string, latestPath: string | undefined): void {
  if (latestPath) preserveUsers(db.getActivePath(), latestPath)
  else for (const id of new Set([companyId, ...companiesWithBooks()])) updateUsersOfOldBooks(id)
  const decisions = readDecisions()
  if (decisions) applyDecisions(decisions)
  acceptOpenBooks([companyId])
  // Otherwise the next start would follow the notice again.
  removeIfPossible(join(folderOf(db.getActivePath()), MOVED_NOTICE))
}
