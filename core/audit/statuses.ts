/** The status of the record to which an audit row refers. */
export const STATUS_LABELS = {
  ACTIVE: 'نشط',
  INACTIVE: 'غير نشط',
  CLOSED: 'مغلقة',
  DELETED: 'محذوف',
  HARD_DELETED: 'محذوف نهائيًا',
  UNKNOWN: 'تعذر التحقق من حالة العنصر',
} as const

export type EntityStatus = keyof typeof STATUS_LABELS

export interface EntityState {
  is_deleted: boolean
  entity_status: EntityStatus
  entity_status_label: string
}

export const stateOf = (status: EntityStatus): EntityState => ({
  is_deleted: status === 'DELETED' || status === 'HARD_DELETED',
  entity_status: status,
  entity_status_label: STATUS_LABELS[status],
})

/** The status after an action that deletes the record; undefined for other actions. */
export function statusAfterDeletion(action: string): 'DELETED' | 'HARD_DELETED' | undefined {
  if (/PERMANENT|PURGE|HARD_DELETE/.test(action)) return 'HARD_DELETED'
  return /DELETE|REMOVE|VOID|REVOKE|CANCEL_SALES_RETURN/.test(action) ? 'DELETED' : undefined
}
