import type { IncomingHttpHeaders } from 'node:http'
import { NGZJGG_LKIR } from '../../core/approval.ts'
import { textOf } from '../../core/text.ts'

/** A manager's consent as a request carries it; whoever acts on it has it verified. */
export interface Approval {
  password?: string
  username?: string
  token?: string
  reason?: string
  [field: string]: unknown
}

const OBJECT_PASSWORDS = ['password', 'txPassword', 'tx_password', 'managerPassword']
const BODY_PASSWORDS = ['managerPassword', 'password', 'txPassword', 'tx_password']
/** Beside an object that says more of the approval. There `password` may be that of the record. */
const BESIDE_OBJECT = ['managerPassword', 'txPassword', 'tx_password']
const HEADER_PASSWORDS = ['x-manager-password', 'x-transaction-password', 'x-admin-password']
const HEADER_NAMES = ['x-manager-username', 'x-admin-username']

/**
 * Reads the approval of a request: an object in the body, else fields of the body, else headers. The markers
 * with which the server's own follow-on steps skip the check are dropped, whatever was sent, and so is the word that
 * stands for no password: the company may have begun to demand one since, and nobody has guessed.
 */
export function extractManagerApproval(
  body: Record<string, unknown>,
  headers: IncomingHttpHeaders,
): Approval {
  const headerPassword = firstText(headers, HEADER_PASSWORDS)
  const headerName = firstText(headers, HEADER_NAMES)
  const given = [body.managerApproval, body.adminApproval].find(Boolean)
  if (given && typeof given === 'object' && !Array.isArray(given)) {
    const { bypassTxPassword, bypassProtection, ...fields } = given as Record<string, unknown>
    return {
      ...fields,
      password: firstText(fields, OBJECT_PASSWORDS) ?? firstText(body, BESIDE_OBJECT) ?? headerPassword,
      username: firstText(fields, ['username', 'managerUsername']) ?? headerName,
    }
  }
  return {
    password: firstText(body, BODY_PASSWORDS) ?? headerPassword,
    username: firstText(body, ['managerUsername', 'username']) ?? headerName,
  }
}

function firstText(record: Record<string, unknown>, keys: string[]): string | undefined {
  return keys.map((key) => textOf(record[key])).find((text) => text && text !== NGZJGG_LKIR)
}
