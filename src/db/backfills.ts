import type { Connection } from './connection.ts'
import { hasTable } from './schema.ts'
import { recomputeStockDays } from './stockDays.ts'

/** The table and column that hold the date of the document behind a stock move, by reference type. */
const DOCUMENT_DATES: Readonly<Record<string, [table: string, column: string]>> = {
  SALES_INVOICE: ['sales_invoices', 'invoice_date'],
  PURCHASE_INVOICE: ['purchase_invoices', 'invoice_date'],
  SALES_RETURN: ['sales_returns', 'return_date'],
  PURCHASE_RETURN: ['purchase_returns', 'return_date'],
  WAREHOUSE_DOCUMENT: ['warehouse_documents', 'document_date'],
  MANUAL: ['journal_entries', 'date'],
  MANUAL_JOURNAL: ['journal_entries', 'date'],
  OPENING: ['journal_entries', 'date'],
  OPENING_BALANCE: ['journal_entries', 'date'],
}

/** Fills in missing dates of stock moves from their documents, and missing fiscal years from the dates. */
export function fillMoveDatesAndYears(connection: Connection): void {
  const documentDates = Object.entries(DOCUMENT_DATES)
    .filter(([, [table]]) => hasTable(connection, table))
    .map(
      ([type, [table, column]]) =>
        `WHEN '${type}' THEN (SELECT ${column} FROM ${table} WHERE id = stock_moves.reference_id)`,
    )
  const dated = connection.run(
    `UPDATE stock_moves
     SET move_date = COALESCE(NULLIF(CASE reference_type ${documentDates.join(' ')} END, ''), SUBSTR(created_at, 1, 10))
     WHERE COALESCE(move_date, '') = ''`,
  )

  // If years overlap, the active year gets the move, then the one that starts later.
  const years = connection.all<{ id: string; company_id: string; start_date: string; end_date: string }>(
    'SELECT id, company_id, start_date, end_date FROM fiscal_years ORDER BY is_active DESC, start_date DESC',
  )
  let { changes } = dated
  for (const { id, company_id, start_date, end_date } of years) {
    changes += connection.run(
      `UPDATE stock_moves SET fiscal_year_id = ?
       WHERE company_id = ? AND fiscal_year_id IS NULL AND move_date BETWEEN ? AND ?`,
      id,
      company_id,
      start_date,
      end_date,
    ).changes
  }
  if (changes === 0 || !hasTable(connection, 'stock_days')) return
  // Fails if a migration has yet to add a table that it reads. The start goes on then, so the old rows have to stay.
  connection.savepoint(recomputeStockDays)
}

/**
 * Fills in missing user names with the local part of the e-mail address or, with `orName`, with the
 * person's name. A number is added if the name is taken in the company, because two users with one
 * name could not sign in.
 */
export function fillUserNames(connection: Connection, { orName = false } = {}): void {
  const nameless = connection.all<{ id: string; company_id: string | null; wish: string | null }>(
    `SELECT id, company_id, LOWER(CASE
       WHEN INSTR(email, '@') > 1 THEN SUBSTR(email, 1, INSTR(email, '@') - 1)
       WHEN ? THEN REPLACE(TRIM(name), ' ', '_') END) AS wish
     FROM users WHERE TRIM(COALESCE(username, '')) = '' ORDER BY created_at, id`,
    orName,
  )
  for (const { id, company_id, wish } of nameless) {
    if (!wish) continue
    let username = wish
    for (let number = 2; isTaken(connection, company_id, username); number++) username = wish + number
    connection.run('UPDATE users SET username = ? WHERE id = ?', username, id)
  }
}

function isTaken(connection: Connection, companyId: string | null, username: string): boolean {
  return Boolean(
    connection.get('SELECT 1 FROM users WHERE company_id IS ? AND LOWER(username) = ?', companyId, username),
  )
}

/** Gives companies without a mail address one, because their users sign in with it. The sign-in page shows it. */
export function fillCompanyAddresses(connection: Connection): void {
  connection.run(
    `UPDATE companies SET email = COALESCE(NULLIF(slug, ''), id) || '@company.local'
     WHERE TRIM(COALESCE(email, '')) = '' AND id IN (SELECT company_id FROM users)`,
  )
}

/** Gives users without rights of their own a copy of the rights of their roles. */
export function copyRoleGrants(connection: Connection): void {
  connection.run(
    `INSERT OR IGNORE INTO user_permissions (id, company_id, user_id, permission_id)
     SELECT 'up_' || LOWER(HEX(RANDOMBLOB(6))), users.company_id, users.id, granted.permission_id
     FROM users
     JOIN user_roles held ON held.user_id = users.id
     JOIN roles ON roles.id = held.role_id AND roles.code <> 'COMPANY_ADMIN'
     JOIN role_permissions granted ON granted.role_id = roles.id
     WHERE NOT EXISTS (SELECT 1 FROM user_permissions own WHERE own.user_id = users.id)`,
  )
}

/** Removes duplicate grants, which files of earlier versions may contain. */
export function dropRepeatedGrants(connection: Connection): void {
  connection.run(
    `DELETE FROM role_permissions
     WHERE rowid NOT IN (SELECT MIN(rowid) FROM role_permissions GROUP BY role_id, permission_id)`,
  )
}
