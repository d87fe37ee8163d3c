import { round } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { requireApproval } from '../access/approval.ts'
import { auditChange } from '../audit/changes.ts'
import { auditBy } from '../audit/recorder.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import { isReferenced } from '../db/schema.ts'
import type { Row } from '../db/sql.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import {
  dropLinkedAccount,
  ensureCustomerAdvanceAccount,
  ensureLinkedAccount,
} from '../ledger/chart/linked.ts'
import { isCodeTaken, nextPartyCode } from './codes.ts'
import type { Party, PartyKind } from './kinds.ts'
import { getParty } from './parties.ts'

const CONTACT = ['phone', 'email', 'tax_number', 'address'] as const

export function createParty(ctx: Ctx, kind: PartyKind, data: RequestData): Party {
  const { companyId } = ctx
  const { table, holder, texts } = kind
  const name = textOf(data.name)
  if (!name) throw new Refusal(texts.nameless)
  const code = textOf(data.code) || nextPartyCode(companyId, kind)
  if (isCodeTaken(companyId, kind, code)) throw new Refusal(texts.codeTaken(code))

  return db.transaction(() => {
    const id = newRowId(kind.idPrefix, table)
    insertRow(table, { id, company_id: companyId, code, name, ...valuesOf(kind, data) })
    ensureLinkedAccount(companyId, holder, id)
    if (holder === 'customer' && data.create_advance_account === true)
      ensureCustomerAdvanceAccount(companyId, id)
    const party = getParty(companyId, kind, id) as Party
    record(ctx, kind, 'CREATE', id, {
      code,
      name,
      [kind.group]: party[kind.group],
      account_id: party.account_id,
    })
    return party
  })
}

/** Fields missing from the form keep their value. The code cannot be changed. */
export function updateParty(ctx: Ctx, kind: PartyKind, id: string, data: RequestData): Party {
  const { companyId } = ctx
  const stored = approvedParty(ctx, kind, 'UPDATE', id)
  const name = textOf(data.name) || stored.name
  if (data.name !== undefined && !textOf(data.name) && !kind.keepsNameWhenEmpty)
    throw new Refusal(kind.texts.nameless)

  return auditChange(ctx, actOn(kind, 'UPDATE', id), () => {
    updateRow(kind.table, id, { name, ...valuesOf(kind, data, stored) })
    // Renames the accounts, and moves them in the chart if the group has changed.
    ensureLinkedAccount(companyId, kind.holder, id)
    if (stored.advance_account_id) ensureCustomerAdvanceAccount(companyId, id)
    return getParty(companyId, kind, id) as Party
  })
}

function valuesOf(kind: PartyKind, data: RequestData, stored?: Party): Row {
  const { group, groupOf, ownValues } = kind
  return {
    ...Object.fromEntries(CONTACT.map((field) => [field, textOf(data[field] ?? stored?.[field])])),
    ...ownValues?.(data),
    [group]: groupOf(textOf(data[group]) || stored?.[group]),
  }
}

/** Deletes a party without history, and its accounts if they have no entries. */
export function deleteParty(ctx: Ctx, kind: PartyKind, id: string): { success: true } {
  const party = approvedParty(ctx, kind, 'DELETE', id)
  assertSettled(kind, party)
  db.transaction(() => {
    // Write the audit record first, while the name can still be read.
    record(ctx, kind, 'DELETE', id)
    db.run(`DELETE FROM ${kind.table} WHERE id = ?`, id)
    dropLinkedAccount(ctx.companyId, party.account_id)
    dropLinkedAccount(ctx.companyId, party.advance_account_id)
  })
  return { success: true }
}

function assertSettled(kind: PartyKind, party: Party): void {
  const { table, holder, invoices, texts } = kind
  if (db.get(`SELECT 1 FROM ${invoices} WHERE ${holder}_id = ?`, party.id)) throw new Refusal(texts.invoiced)
  // Check records before balances: otherwise a user would settle the balance first and only then learn that the party
  // cannot be deleted at all.
  if (isReferenced(db, table, party.id, kind.tablesKeptOnDeletion)) throw new Refusal(texts.recorded)
  const open = kind.balancesToSettle
    .map((balance) => party[balance])
    .find((balance) => Math.abs(balance) > 0.001)
  if (open) throw new Refusal(texts.unsettled(round(party.balance || open, 4)))
}

type Act = 'CREATE' | 'UPDATE' | 'DELETE'

const actOn = ({ module, entityType }: PartyKind, act: Act, entityId: string) => ({
  action: `${act}_${entityType.toUpperCase()}`,
  module,
  entityType,
  entityId,
})

function approvedParty(ctx: Ctx, kind: PartyKind, act: Act, id: string): Party {
  requireApproval(ctx, actOn(kind, act, id))
  const party = getParty(ctx.companyId, kind, id)
  if (!party) throw new Refusal(kind.texts.unknown)
  return party
}

function record(ctx: Ctx, kind: PartyKind, act: Act, entityId: string, newValues?: object): void {
  auditBy(ctx, { ...actOn(kind, act, entityId), newValues })
}
