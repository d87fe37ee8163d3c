import type { Ctx } from '../../http/context.ts'
import { endpoint } from '../../http/endpoint.ts'
import { can, type Guard } from '../../http/guards.ts'
import { Refusal } from '../../http/refusal.ts'
import { type Route, row } from '../../http/routes.ts'
import { documentKinds, kindOfEntry } from '../documentKinds.ts'
import { cancellationDayRow } from '../fiscal/cancellationDay.ts'
import { inActiveYear } from '../fiscal/context.ts'
import {
  createJournalEntry,
  deleteJournalEntry,
  type EntryData,
  MISSING_ENTRY,
  POSTED_NOT_DELETABLE,
  updateJournalEntry,
} from './entries.ts'
import { getGeneralLedger } from './generalLedger.ts'
import { postJournalEntry, reverseJournalEntry, undoneEntry } from './posting.ts'
import { entryList, getJournalEntry } from './queries.ts'
import { asksForPosting, sentEntry, sentFilters, sentLedgerFilters, sentReason } from './requests.ts'
import { getTrialBalance } from './trialBalance.ts'

const canView = can('accounting.journal.view')
const canPost = can('accounting.journal.post')

/** Posting an entry on creation also requires the right to post. */
const canCreate: Guard[] = [
  can('accounting.journal.create'),
  (ctx) => !asksForPosting(ctx.body) || canPost(ctx),
]

/** `reference_type` overrides the type in the request. */
const list = (reference_type?: string) =>
  endpoint(({ companyId, query }) => {
    const filters = sentFilters(query)
    return entryList(companyId, reference_type ? { ...filters, reference_type } : filters)
  })

const create = (message: string, reference_type?: string) =>
  endpoint(
    (ctx) => {
      const entry = { ...sentEntry(ctx.body), ...(reference_type && { reference_type }) }
      const written = { ...entry, reference_type: manualEntryType(entry) }
      return createJournalEntry(ctx, written, { withApproval: true })
    },
    { status: 201, message },
  )

/**
 * The type of a manual entry. Refuses the types of documents, because such an entry would change accounts,
 * but neither parties nor stock.
 */
function manualEntryType({ reference_type = 'MANUAL' }: EntryData): string {
  const kind = kindOfEntry(reference_type.toUpperCase())
  if (kind?.isByHand) return reference_type
  // Names that earlier versions used for entries of the daily journal.
  if (kind?.list === 'manual') return 'MANUAL'
  const types = documentKinds().flatMap(({ isByHand, entries = [] }) => (isByHand ? entries : []))
  throw new Refusal(
    `لا يمكن تسجيل قيد من نوع (${reference_type}) يدوياً، لأن مستنده هو الذي ينشئه. الأنواع المتاحة: ${types.join(' و')}.`,
  )
}

function reverse(ctx: Ctx) {
  const { reason, date } = sentReason(ctx.body)
  return reverseJournalEntry(ctx, ctx.params.id, reason, { date })
}

/** A posted entry can never be deleted, so it is refused before a manager is asked for approval. */
function remove(ctx: Ctx) {
  const entry = getJournalEntry(ctx.companyId, ctx.params.id)
  if (entry?.status === 'POSTED') throw new Refusal(POSTED_NOT_DELETABLE)
  return entry && deleteJournalEntry(ctx, entry.id)
}

export const journalRows: Route[] = [
  row('GET', 'opening-entries', canView, list('OPENING')),
  row('POST', 'opening-entries', canCreate, create('تم حفظ القيد الافتتاحي بنجاح.', 'OPENING')),
  row('GET', 'adjustment-entries', canView, list('ADJUSTMENT')),
  row('POST', 'adjustment-entries', canCreate, create('تم حفظ قيد التسوية بنجاح.', 'ADJUSTMENT')),
  row('GET', 'journal-entries', canView, list()),
  row('POST', 'journal-entries', canCreate, create('تم حفظ قيد اليومية بنجاح.')),
  row(
    'POST',
    'journal-entries/:id/post',
    canPost,
    endpoint((ctx) => postJournalEntry(ctx, ctx.params.id), {
      message: 'تم ترحيل قيد اليومية للأستاذ العام بنجاح.',
    }),
  ),
  row(
    'POST',
    'journal-entries/:id/(reverse|cancel)',
    can('accounting.journal.cancel'),
    endpoint(inActiveYear(reverse), { message: ({ message }) => message }),
  ),
  cancellationDayRow('journal-entries', can('accounting.journal.cancel'), ({ companyId, params }) => {
    const entry = getJournalEntry(companyId, params.id)
    return entry && undoneEntry(entry)
  }),
  row(
    'GET',
    'journal-entries/:id',
    canView,
    endpoint(({ companyId, params }) => getJournalEntry(companyId, params.id), { missing: MISSING_ENTRY }),
  ),
  row(
    'PUT',
    'journal-entries/:id',
    can('accounting.journal.edit'),
    endpoint((ctx) => updateJournalEntry(ctx, ctx.params.id, sentEntry(ctx.body)), {
      message: 'تم تحديث قيد اليومية بنجاح.',
    }),
  ),
  row(
    'DELETE',
    'journal-entries/:id',
    can('accounting.journal.delete'),
    endpoint(remove, { missing: MISSING_ENTRY, message: (deleted) => deleted?.message ?? '' }),
  ),
  row(
    'GET',
    'trial-balance',
    can('accounting.report.view'),
    endpoint(({ companyId, query: { dateFrom, dateTo } }) =>
      getTrialBalance(companyId, { dateFrom, dateTo }),
    ),
  ),
  row(
    'GET',
    'general-ledger',
    can('accounting.report.view', 'accounting.account.view'),
    endpoint(({ companyId, query }) => getGeneralLedger(companyId, sentLedgerFilters(companyId, query))),
  ),
]
