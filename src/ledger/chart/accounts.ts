export type AccountType = 'ASSET' | 'LIABILITY' | 'EQUITY' | 'REVENUE' | 'EXPENSE'

export interface Account {
  id: string
  company_id: string
  code: string
  name_ar: string
  name_en: string | null
  type: AccountType
  category: string | null
  parent_id: string | null
  is_parent: number
  is_posting: number
  is_system: number
  is_active: number
  /** Kept on the account's normal side. Reconcile before showing it. */
  balance: number
}
