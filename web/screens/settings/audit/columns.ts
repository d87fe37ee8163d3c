/** The columns of the audit log, shared by table, details, CSV file and printout. */
import type { AuditNotice } from '../../../../src/company/auditLog.ts'
import { formatDateTime } from '../../../engines/index.ts'
import { badge, type Tone, textWithNote } from '../../../frame/index.ts'
import { bidiWithCodes, type Html, html } from '../../../kit/index.ts'

export interface AuditColumn {
  header: string
  /** The share of the table's width, in per cent. */
  share: number
  text(row: AuditNotice): string
  /** The cell on screen, if it shows more than the text. */
  cell?(row: AuditNotice): Html
}

/** The badge style by kind of action. The first match counts. */
const BADGE_STYLES: readonly [codes: RegExp, colour: string][] = [
  [/^(CREATE|ADD)/, 'badge-success'],
  [/^(UPDATE|EDIT|GENERATE|SET_)/, 'badge-info'],
  [/^(DELETE|REMOVE)|BLOCKED|FAILED/, 'badge-danger'],
  [/^POST/, 'badge-posting'],
  [/^(VOID|CANCEL|REVERSE)|DEACTIVATED/, 'badge-warning'],
  [/LOGIN|LOGOUT/, ''],
]

export const getAuditActionBadgeStyle = (action: string): string =>
  BADGE_STYLES.find(([codes]) => codes.test(action.toUpperCase()))?.[1] ?? 'badge-other'

const STATUS_TONES: Readonly<Record<AuditNotice['entity_status'], Tone>> = {
  ACTIVE: 'success',
  INACTIVE: 'quiet',
  CLOSED: 'warning',
  DELETED: 'danger',
  HARD_DELETED: 'danger',
  UNKNOWN: 'quiet',
}

/** Vouchers, requests and the like have only a number. */
export const recordName = ({ resolved_entity_name, business_code }: AuditNotice): string =>
  resolved_entity_name || business_code

/** The record that was changed, with its present state. */
export function entityCell(row: AuditNotice, status = row.entity_status_label): Html {
  const name = recordName(row)
  return html`<div class="strong">${row.entity_label}</div>
    ${name && html`<div class="cell-note audit-short" title="${name}"><bdi>${name}</bdi></div>`}
    ${badge(status, STATUS_TONES[row.entity_status])}`
}

/** Actions without a user are recorded under the name "System". */
const actor = ({ user_id, user_name }: AuditNotice): string =>
  (!user_id && user_name === 'System' ? '' : user_name) || 'النظام'

export const COLUMNS = {
  time: {
    header: 'التاريخ والوقت',
    share: 11,
    text: ({ created_at }) => formatDateTime(created_at),
    cell: ({ created_at }) => {
      const [date = '', time = ''] = formatDateTime(created_at).split(' — ')
      return textWithNote(date, time)
    },
  },
  user: {
    header: 'المستخدم المنفذ',
    share: 11,
    text: actor,
    cell: (row) => html`<bdi class="strong">${actor(row)}</bdi>`,
  },
  role: {
    header: 'الدور والصلاحية',
    share: 9,
    text: ({ user_role_label }) => user_role_label || 'مدير النظام',
  },
  company: {
    header: 'الشركة',
    share: 8,
    text: ({ company_name }) => company_name || 'الشركة الحالية',
    cell: ({ company_name }) =>
      html`<span class="audit-short" title="${company_name}">${company_name || 'الشركة الحالية'}</span>`,
  },
  action: {
    header: 'نوع العملية',
    share: 12,
    text: ({ action_label }) => action_label,
    cell: ({ action, action_label }) =>
      html`<span class="badge ${getAuditActionBadgeStyle(action)}">${action_label}</span>`,
  },
  module: { header: 'وحدة النظام', share: 10, text: ({ module_label }) => module_label },
  entity: {
    header: 'نوع البيانات المتأثرة',
    share: 11,
    text: (row) => row.entity_label + (recordName(row) && ` (${recordName(row)})`),
    cell: (row) => entityCell(row),
  },
  result: {
    header: 'نتيجة العملية',
    share: 7,
    text: ({ result_badge_label }) => result_badge_label,
    cell: ({ is_failed }) => (is_failed ? badge('فشلت ✕', 'danger') : badge('ناجحة ✓', 'success')),
  },
  summary: { header: 'تفاصيل التغييرات', share: 17, text: ({ summary_ar }) => summary_ar },
} satisfies Record<string, AuditColumn>

export const ALL_COLUMNS: readonly AuditColumn[] = Object.values(COLUMNS)

/** The widths start both the table on screen and the printed one. */
export const columnWidths = html`${ALL_COLUMNS.map(({ share }) => html`<col style="inline-size: ${share}%">`)}`

export const cellOf = (column: AuditColumn, row: AuditNotice): Html =>
  column.cell?.(row) ?? bidiWithCodes(column.text(row))
