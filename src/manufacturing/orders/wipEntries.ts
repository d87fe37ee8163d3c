/** The journal entries by which costs enter and leave the work in progress (WIP). */
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { existingUserId } from '../../company/users.ts'
import type { Ctx } from '../../http/context.ts'
import { ensureAccount } from '../../ledger/chart/guaranteed.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { generatePrefixedEntryNumber } from '../../ledger/journal/numbers.ts'
import { insertEntry, type NewLine } from '../../ledger/journal/writer.ts'
import { resolveWarehouseAccount } from '../../stock/documents/accounts.ts'
import '../documentKinds.ts'
import type { ProductionOrder } from '../records.ts'
import { postsManufacturing } from '../settings.ts'

/** Codes of the accounts that manufacturing uses besides the stock accounts of the warehouses. */
export const ACCOUNTS = { wip: '1250', variance: '5030', accrued: '233000' } as const

type Role = 'stock' | keyof typeof ACCOUNTS
type Side = readonly [role: Role, memo: string]

interface WipEntry {
  description: string
  debit: Side
  credit: Side
}

const materialsBack = (order: string): WipEntry => ({
  description: `إرجاع/عكس خامات من أمر التصنيع ${order} وتخفيض الإنتاج تحت التشغيل`,
  debit: ['stock', `مدين: مخزون المواد الخام (أمر ${order})`],
  credit: ['wip', `دائن: إنتاج تحت التشغيل (أمر ${order})`],
})

const labor = (order: string): WipEntry => ({
  description: `تحميل تكاليف العمالة والتشغيل لأمر التصنيع ${order} في الإنتاج تحت التشغيل`,
  debit: ['wip', `مدين: إنتاج تحت التشغيل (أجور وتشغيل أمر ${order})`],
  credit: ['accrued', `دائن: أجور ومصروفات صناعية محملة (أمر ${order})`],
})

const overhead = (order: string): WipEntry => ({
  description: `تحميل تكاليف الآلات والمصاريف الصناعية غير المباشرة لأمر التصنيع ${order}`,
  debit: ['wip', `مدين: إنتاج تحت التشغيل (تكاليف آلات وأعباء أمر ${order})`],
  credit: ['accrued', `دائن: تكاليف صناعية غير مباشرة محملة (أمر ${order})`],
})

const loss = (order: string): WipEntry => ({
  description: `إثبات انحرافات وخسائر تصنيع لأمر ${order}`,
  debit: ['variance', `مدين: مصروف انحرافات وتالف التصنيع (أمر ${order})`],
  credit: ['wip', `دائن: تسوية إنتاج تحت التشغيل (أمر ${order})`],
})

/** Texts and accounts of each event's journal entry, given the order's number. */
const ENTRIES = {
  MATERIAL_ISSUE: (order: string): WipEntry => ({
    description: `رسملة تكلفة خامات منصرفة لأمر التصنيع ${order} في حساب إنتاج تحت التشغيل`,
    debit: ['wip', `مدين: إنتاج تحت التشغيل (أمر ${order})`],
    credit: ['stock', `دائن: مخزون المواد الخام (أمر ${order})`],
  }),
  MATERIAL_RETURN: materialsBack,
  MATERIAL_REVERSAL: materialsBack,
  CONVERSION_COST: labor,
  DIRECT_LABOR: labor,
  OVERHEAD: overhead,
  MACHINE_TIME: overhead,
  PACKAGING: (order: string): WipEntry => ({
    description: `تحميل تكلفة مواد التعبئة والتغليف لأمر التصنيع ${order}`,
    debit: ['wip', `مدين: إنتاج تحت التشغيل (تعبئة وتغليف أمر ${order})`],
    credit: ['accrued', `دائن: مستلزمات وتكاليف تعبئة محملة (أمر ${order})`],
  }),
  OTHER_DIRECT: (order: string): WipEntry => ({
    description: `تحميل تكاليف مباشرة إضافية لأمر التصنيع ${order}`,
    debit: ['wip', `مدين: إنتاج تحت التشغيل (تكاليف مباشرة أمر ${order})`],
    credit: ['accrued', `دائن: مصاريف صناعية مستحقة/محملة (أمر ${order})`],
  }),
  ALLOCATION_REVERSAL: (order: string): WipEntry => ({
    description: `عكس التكاليف المحملة آلياً على أمر التصنيع ${order} بعد إلغائه`,
    debit: ['accrued', `مدين: تكاليف صناعية محملة (أمر ${order})`],
    credit: ['wip', `دائن: إنتاج تحت التشغيل (أمر ${order})`],
  }),
  FG_RECEIPT: (order: string): WipEntry => ({
    description: `استلام منتج تام الصنع وتخفيض الإنتاج تحت التشغيل لأمر ${order}`,
    debit: ['stock', `مدين: مخزون المنتجات التامة (أمر ${order})`],
    credit: ['wip', `دائن: إنتاج تحت التشغيل (أمر ${order})`],
  }),
  FG_REVERSAL: (order: string): WipEntry => ({
    description: `عكس استلام منتج تام وإعادة تكلفته إلى الإنتاج تحت التشغيل لأمر ${order}`,
    debit: ['wip', `مدين: إنتاج تحت التشغيل (أمر ${order})`],
    credit: ['stock', `دائن: مخزون المنتجات التامة (أمر ${order})`],
  }),
  VARIANCE_REVERSAL: (order: string): WipEntry => ({
    description: `عكس انحرافات إقفال أمر ${order} بعد عكس استلام منتجه`,
    debit: ['wip', `مدين: إنتاج تحت التشغيل (أمر ${order})`],
    credit: ['variance', `دائن: مصروف انحرافات وتالف التصنيع (أمر ${order})`],
  }),
  SCRAP_EXPENSE: loss,
  VARIANCE_FLUSH: loss,
  RECOVERABLE_SCRAP: (order: string): WipEntry => ({
    description: `إثبات قيمة خردة وهالك مسترد لأمر ${order}`,
    debit: ['stock', `مدين: مخزون خردة ومواد مستردة (أمر ${order})`],
    credit: ['wip', `دائن: تخفيض تكلفة الإنتاج تحت التشغيل (أمر ${order})`],
  }),
} satisfies Record<string, (order: string) => WipEntry>

export type WipEvent = keyof typeof ENTRIES

export interface WipPosting {
  event: WipEvent
  amount: number
  /**
   * The part of `amount` that the order no longer holds in work in progress; it is posted to the variance
   * account.
   */
  beyondWip?: number
  date: string
  /** The warehouse whose stock account is used. */
  warehouseId?: string | null
}

/**
 * Posts the journal entry of an event and returns its id. Returns null if the company does not post
 * manufacturing to the ledger, or if the amount rounds to 0. Call it inside the movement's transaction.
 */
export function postWipJournalEntry(
  ctx: Ctx,
  order: Pick<ProductionOrder, 'id' | 'order_number'>,
  { event, amount, beyondWip = 0, date, warehouseId }: WipPosting,
): string | null {
  const { companyId } = ctx
  const decimals = bookDecimals(companyId)
  const total = round(amount, decimals)
  if (!(total > 0) || !postsManufacturing(companyId)) return null

  const { fiscalYear, period } = assertOpenFor(ctx, 'PRODUCTION_ORDER', date)
  const accountOf = (role: Role): string | undefined =>
    (role === 'stock'
      ? resolveWarehouseAccount(companyId, warehouseId ?? null)
      : ensureAccount(companyId, ACCOUNTS[role])
    )?.id
  const { description, debit, credit } = ENTRIES[event](order.order_number)
  const debited = accountOf(debit[0])
  const credited = accountOf(credit[0])
  if (!debited || !credited) return null

  const beyond = round(beyondWip, decimals)
  const lines: NewLine[] = [{ account_id: debited, debit: total, memo: debit[1] }]
  if (total > beyond)
    lines.push({ account_id: credited, credit: round(total - beyond, decimals), memo: credit[1] })
  if (beyond > 0) {
    const memo = `دائن: انحرافات التصنيع - ما يزيد عن رصيد الإنتاج تحت التشغيل (أمر ${order.order_number})`
    lines.push({ account_id: ensureAccount(companyId, ACCOUNTS.variance).id, credit: beyond, memo })
  }
  const author = existingUserId(ctx.user.id) ?? null
  return insertEntry(
    {
      company_id: companyId,
      entry_number: generatePrefixedEntryNumber(companyId, 'JE-MFG-'),
      date,
      description,
      reference_type: 'PRODUCTION_ORDER',
      reference_id: order.id,
      fiscal_year_id: fiscalYear?.id,
      period_id: period?.id,
      created_by: author,
      posted_by: author,
    },
    lines,
    'je_mfg_',
  )
}
