import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { Refusal } from '../../http/refusal.ts'
import { type DocumentKind, documentKinds, kindOfEntry } from '../documentKinds.ts'
import { postedAs } from './checks.ts'
import type { JournalEntry } from './writer.ts'

/**
 * Refuses to reverse an entry by hand if it belongs to a document, even indirectly through a reversal. Only
 * the accounts would change, while the document, its party and its stock would stay as they are.
 */
export function assertReversibleByHand(entry: JournalEntry): void {
  const { company_id, reference_type, reference_id } = entry
  const reversed =
    reference_type === 'REVERSAL' && findOwned<JournalEntry>('journal_entries', company_id, reference_id)
  if (reversed) {
    assertReversibleByHand(reversed)
    return
  }
  const type = postedAs(entry)
  if (type === 'PRODUCT_OPENING') assertNoOpeningStock(entry)
  else assertNoDocument(entry)
}

/** An entry of an unknown type may belong to any document, so all kinds are searched. */
function assertNoDocument(entry: JournalEntry): void {
  const named = kindOfEntry(entry.reference_type)
  if (named?.isManualEntry || named?.undoneBy === 'JOURNAL') return
  for (const kind of named?.table ? [named] : documentKinds()) {
    const document = documentOf(entry, kind)
    if (!document) continue
    const { name, number, undoneBy } = kind
    const label = number ? `${name} رقم ${document[number]}` : name
    const advice = undoneBy ? 'يرجى تصحيحه بقيد تسوية.' : 'يرجى فتح المستند وإلغاؤه من شاشته.'
    throw new Refusal(`هذا القيد أنشأه مستند (${label}) ولا يمكن عكسه من دفتر اليومية. ${advice}`)
  }
}

const documentOf = ({ company_id, reference_id }: JournalEntry, { table }: DocumentKind) =>
  table ? findOwned<Record<string, unknown>>(table, company_id, reference_id) : undefined

function assertNoOpeningStock({ id, company_id, reference_id }: JournalEntry): void {
  const product = db.get<{ name: string }>(
    `SELECT product.name FROM stock_moves move JOIN products product ON product.id = move.product_id
     WHERE move.company_id = ? AND (move.id = ? OR move.reference_id = ?)`,
    company_id,
    reference_id,
    id,
  )
  if (!product) return
  throw new Refusal(
    `هذا القيد أنشأه الرصيد المخزني الافتتاحي للصنف (${product.name}) ولا يمكن عكسه من دفتر اليومية. يرجى تصحيح الكمية أو التكلفة من شاشة تعديل الصنف: «تصحيح الرصيد الافتتاحي».`,
  )
}
