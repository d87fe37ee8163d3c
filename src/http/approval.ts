import type { IncomingHttpHeaders } from 'node:http'
import { NGZJGG_LKIR } from '../../core/approval.ts'
import { textOf } from '../../core/text.ts'

/** A manager's approval as sent with a request. It is not verified here. */
export interface Approval {
  password?: string
  username?: string
  token?: string
  reason?: string
  [field: string]: unknown
}

const OBJECT_PASSWORDS = ['password', 'txPassword', 'tx_password', 'managerPassword']
const BODY_PASSWORDS = ['managerPassword', 'password', 'txPassword', 'tx_password']
/** Accepted beside an approval object, where `password` may belong to the record itself. */
const PASSWORDS_BESIDE_OBJECT = ['managerPassword', 'txPassword', 'tx_password']
const HEADER_PASSWORDS = ['x-manager-password', 'x-transaction-password', 'x-admin-password']
const HEADER_NAMES = ['x-manager-username', 'x-admin-username']

/**
 * Reads the approval of a request from an object in the body, or else from fields of the body, or else from
 * headers. The flags by which internal follow-up steps skip the check are dropped, so that a client cannot
 * set them. So is the placeholder that pages send when no password is required: if the company has started to
 * require one meanwhile, it must not count as a wrong password.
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
      password:
        firstText(fields, OBJECT_PASSWORDS) ?? firstText(body, PASSWORDS_BESIDE_OBJECT) ?? headerPassword,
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
