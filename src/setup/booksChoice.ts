/**
 * Settles with which books a company goes on if the open ones are an old copy. The sign-in page asks the administrator
 * who signs in first.
 */
import { existsSync } from 'node:fs'
import { companiesWithBooks, updateUsersOfOldBooks } from '../access/companyCopies.ts'
import { mayChooseBooks, verifiedUser, withKeysOf } from '../access/desktopSignIn.ts'
import { isCustomer } from '../access/installation.ts'
import { acceptOpenBooks, newerBooks, workedUntil } from '../access/latestBooks.ts'
import { preserveUsers } from '../access/restored.ts'
import { db } from '../db/connections.ts'
import { folderOf } from '../db/dataLocation.ts'
import { isSameFile } from '../db/files.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import { openLatestBooks } from './reopen.ts'
import type { BooksChoice } from './types.ts'

/** Describes both books, and opens or accepts those that `body.choice` names. Null if there is no choice any more. */
export function chooseBooks({ body, ipAddress }: Ctx): Promise<BooksChoice | null> {
  const request = { ...body, clientIp: ipAddress }
  return withKeysOf(request, () => {
    const { company, account } = verifiedUser(request)
    const latest = newerBooks(company.id)
    if (!latest) return null
    if (!mayChooseBooks(account))
      throw new Refusal('يختار مدير الشركة وحده بأي البيانات تتابع المنشأة العمل.', { status: 403 })

    const state = stateOf(latest.path)
    const choice: BooksChoice = {
      latest: { folder: latest.path && folderOf(latest.path), workedUntil: latest.worked_at, state },
      open: mayKeepOpenBooks(company.id, state)
        ? { folder: folderOf(db.getActivePath()), workedUntil: workedUntil(db) }
        : null,
    }
    if (body.choice === 'latest') openLatestBooks(choice.latest.folder, company.id)
    if (body.choice === 'open' && choice.open)
      goOnWithOpenBooks(company.id, state === 'READY' ? latest.path : undefined)
    return choice
  })
}

/** One of several customers may open the latest books of all, but not go on with older ones while those are at hand. */
function mayKeepOpenBooks(companyId: string, latest: BooksChoice['latest']['state']): boolean {
  const inFile = companiesWithBooks()
  const isForOthers = inFile.length > 1 && isCustomer(companyId)
  return (inFile.includes(companyId) || latest === 'UNKNOWN') && !(isForOthers && latest === 'READY')
}

function stateOf(latestPath: string): BooksChoice['latest']['state'] {
  if (!latestPath) return 'UNKNOWN'
  if (isSameFile(latestPath, db.getActivePath())) return 'REPLACED'
  return existsSync(latestPath) ? 'READY' : 'MISSING'
}

/**
 * As after a restore, users keep their present passwords and rights. If the latest books cannot be read, users keep only
 * their system roles, which the program's own file has too.
 */
function goOnWithOpenBooks(companyId: string, latestPath: string | undefined): void {
  if (latestPath) preserveUsers(db.getActivePath(), latestPath)
  else updateUsersOfOldBooks(companyId)
  acceptOpenBooks([companyId])
}
