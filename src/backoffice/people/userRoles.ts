import { textOf } from '../../../core/text.ts'
import { generateId } from '../../access/passwords.ts'
import { deleteObsoleteCopies } from '../../company/grants.ts'
import { centralDb, type Db, db } from '../../db/connections.ts'

interface Role {
  id: string
  company_id: string | null
}

/**
 * Finds a role by id or code. A role of the user's own company comes before a system role; it may exist in
 * the company file only.
 */
export function findRole(companyId: string | null, name: unknown): Role | undefined {
  const named = textOf(name)
  const found = [db, centralDb].flatMap((file) =>
    file.all<Role>(
      `SELECT id, company_id FROM roles
       WHERE (id = ? OR code = ?) AND (company_id IS NULL OR company_id = ?) ORDER BY company_id IS NULL`,
      named,
      named,
      companyId,
    ),
  )
  return found.find(({ company_id }) => company_id) ?? found[0]
}

/**
 * Replaces all roles of a user by this one, in a file that contains both. Permissions that were granted to
 * the user himself stay.
 */
export function setRole(file: Db, userId: string, role: Role | undefined): void {
  file.run('DELETE FROM user_roles WHERE user_id = ?', userId)
  file.run(
    `INSERT INTO user_roles (id, user_id, role_id)
     SELECT ?, users.id, roles.id FROM users, roles WHERE users.id = ? AND roles.id = ?`,
    generateId(),
    userId,
    role?.id,
  )
  deleteObsoleteCopies({ sql: '?', params: [userId] }, file)
}
