import type { Ctx } from '../../http/context.ts'
import { endpoint } from '../../http/endpoint.ts'
import { can, type Guard } from '../../http/guards.ts'
import { Refusal } from '../../http/refusal.ts'
import { type Route, route } from '../../http/routes.ts'
import { documentKinds, kindOfEntry } from '../documentKinds.ts'
import { cancellationDayRoute } from '../fiscal/cancellationDay.ts'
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
import { entryToUndo, postJournalEntry, reverseJournalEntry } from './posting.ts'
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
      return createJournalEntry(ctx, written, { allowsApproval: true })
    },
    { status: 201, message },
  )

/**
 * The type of a manual entry. Refuses the types of documents, because such an entry would change accounts,
 * but neither parties nor stock.
 */
function manualEntryType({ reference_type = 'MANUAL' }: EntryData): string {
  const kind = kindOfEntry(reference_type.toUpperCase())
  if (kind?.isManualEntry) return reference_type
  // Names that earlier versions used for entries of the daily journal.
  if (kind?.list === 'manual') return 'MANUAL'
  const types = documentKinds().flatMap(({ isManualEntry, entries = [] }) => (isManualEntry ? entries : []))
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

export const journalRoutes: Route[] = [
  route('GET', 'opening-entries', canView, list('OPENING')),
  route('POST', 'opening-entries', canCreate, create('تم حفظ القيد الافتتاحي بنجاح.', 'OPENING')),
  route('GET', 'adjustment-entries', canView, list('ADJUSTMENT')),
  route('POST', 'adjustment-entries', canCreate, create('تم حفظ قيد التسوية بنجاح.', 'ADJUSTMENT')),
  route('GET', 'journal-entries', canView, list()),
  route('POST', 'journal-entries', canCreate, create('تم حفظ قيد اليومية بنجاح.')),
  route(
    'POST',
    'journal-entries/:id/post',
    canPost,
    endpoint((ctx) => postJournalEntry(ctx, ctx.params.id), {
      message: 'تم ترحيل قيد اليومية للأستاذ العام بنجاح.',
    }),
  ),
  route(
    'POST',
    'journal-entries/:id/(reverse|cancel)',
    can('accounting.journal.cancel'),
    endpoint(inActiveYear(reverse), { message: ({ message }) => message }),
  ),
  cancellationDayRoute('journal-entries', can('accounting.journal.cancel'), ({ companyId, params }) => {
    const entry = getJournalEntry(companyId, params.id)
    return entry && entryToUndo(entry)
  }),
  route(
    'GET',
    'journal-entries/:id',
    canView,
    endpoint(({ companyId, params }) => getJournalEntry(companyId, params.id), { missing: MISSING_ENTRY }),
  ),
  route(
    'PUT',
    'journal-entries/:id',
    can('accounting.journal.edit'),
    endpoint((ctx) => updateJournalEntry(ctx, ctx.params.id, sentEntry(ctx.body)), {
      message: 'تم تحديث قيد اليومية بنجاح.',
    }),
  ),
  route(
    'DELETE',
    'journal-entries/:id',
    can('accounting.journal.delete'),
    endpoint(remove, { missing: MISSING_ENTRY, message: (deleted) => deleted?.message ?? '' }),
  ),
  route(
    'GET',
    'trial-balance',
    can('accounting.report.view'),
    endpoint(({ companyId, query: { dateFrom, dateTo } }) =>
      getTrialBalance(companyId, { dateFrom, dateTo }),
    ),
  ),
  route(
    'GET',
    'general-ledger',
    can('accounting.report.view', 'accounting.account.view'),
    endpoint(({ companyId, query }) => getGeneralLedger(companyId, sentLedgerFilters(companyId, query))),
  ),
]
