/** The dialogs that add, edit and delete customers and suppliers. */
import type { Party } from '../../../src/parties/kinds.ts'
import {
  act,
  approvalField,
  callApi,
  callMember,
  changesTo,
  closeModal,
  type FieldValues,
  type Html,
  hasMember,
  hasModalUnsavedChanges,
  html,
  icon,
  inputField,
  notice,
  openForm,
  render,
  selectField,
  selectOptions,
  showToast,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { withRight } from '../../shell/session.ts'
import { assertFiscalYearModifiable } from '../fiscal/model.ts'
import { tradeChanged } from '../trade/changes.ts'
import { SIDES } from '../trade/sides.ts'
import { CUSTOMER, type PartyDialogKind, SUPPLIER } from './kinds.ts'
import type { PartnerType } from './statement/account.ts'

type Texts = Record<string, string>

const pathOf = ({ side }: PartyDialogKind, id = ''): string => `tenant/${SIDES[side].paths.parties}/${id}`

const refreshList = ({ side }: PartyDialogKind) => tradeChanged(side, SIDES[side].partiesTab, null)

/** The end of each field's id, with the name that the server uses. */
const FIELDS = {
  name: 'name',
  phone: 'phone',
  email: 'email',
  tax: 'tax_number',
  address: 'address',
} as const

function identity(kind: PartyDialogKind, prefix: string, party?: Party, name?: string): Html {
  const { texts } = kind
  const input = (id: keyof typeof FIELDS, label: string, hint: string, more = {}) =>
    inputField({
      id: `${prefix}-${id}`,
      label,
      value: party?.[FIELDS[id]],
      more: html`${!party && html`placeholder="${hint}"`} ${id === 'name' && html`autofocus`}`,
      ...more,
    })
  return html`${input('name', party ? texts.storedName : texts.name, texts.nameHint, { required: true, wide: true, ...(name ? { value: name } : {}) })}
    ${input('phone', 'رقم الهاتف', '010XXXXXXXX', { type: 'phone' })}
    ${input('email', 'البريد الإلكتروني', texts.mailHint, { type: 'email' })}
    ${input('tax', 'الرقم الضريبي', 'EG-XXXXXXXXX', { type: 'code' })}
    ${input('address', 'العنوان', texts.addressHint)}`
}

function groupField({ group }: PartyDialogKind, prefix: string, party?: Party): Html {
  const { id, label, hint, choices, abroad, field: column } = group
  const [home, foreign] = choices
  const isAbroad = abroad.includes(String(party?.[column] ?? '').toUpperCase())
  const named = choices.map((choice) => ({
    id: choice.id,
    name: `${choice.name} (${party ? '' : 'تحت الحساب الرئيسي '}${choice.parent})`,
  }))
  return selectField({
    id: `${prefix}-${id}`,
    label,
    required: true,
    wide: true,
    hint: party ? undefined : hint,
    options: selectOptions(named, { stored: (isAbroad ? foreign : home).id }),
  })
}

/** The entered values under the server's names. */
function detailsOf({ group }: PartyDialogKind, prefix: string, fields: FieldValues<object>): Texts {
  const entered = fields as Texts
  const details = Object.entries(FIELDS).map(([id, name]) => [name, entered[`${prefix}-${id}`] ?? ''])
  return { ...Object.fromEntries(details), [group.field]: entered[`${prefix}-${group.id}`] ?? '' }
}

/** Returns the new record to a form that waits for it. */
async function add(kind: PartyDialogKind, name?: string): Promise<Party | undefined> {
  if (!assertFiscalYearModifiable()) return undefined
  const { prefix, texts } = kind
  const takesAdvances = kind === CUSTOMER
  const saved = await openForm<Texts, Party>({
    title: texts.add,
    icon: 'plus',
    body: html`<div class="form-grid">
      ${groupField(kind, prefix)}
      ${identity(kind, prefix, undefined, name)}
      ${
        takesAdvances &&
        html`<label class="check field-wide"><input type="checkbox" id="cust-create-advance" name="cust-create-advance">
          إنشاء حساب دفعات مقدمة مرتبط تلقائياً (تحت 233001)</label>`
      }
    </div>`,
    submit: { label: texts.save, busy: 'جاري الحفظ...' },
    onSubmit: (fields) =>
      callApi<Party>('POST', pathOf(kind).slice(0, -1), {
        ...detailsOf(kind, prefix, fields),
        ...(takesAdvances ? { create_advance_account: Boolean(fields['cust-create-advance']) } : {}),
      }),
    done: texts.added,
  })
  if (saved) await tradeChanged(kind.side, SIDES[kind.side].partiesTab, kind.mutation)
  return saved?.data
}

async function edit(kind: PartyDialogKind, id: string): Promise<void> {
  const { texts } = kind
  const prefix = `edit-${kind.prefix}`
  const answer = await callApi<Party | null>('GET', pathOf(kind, id))
  if (!answer.ok && !answer.status) return showToast(answer.message, 'error')
  if (!answer.ok || !answer.data?.id) return showToast(texts.missing, 'error')
  const party = answer.data
  const saved = await openForm<Texts, Party>({
    title: `${texts.edit} (${party.name})`,
    icon: 'edit',
    body: html`<div class="form-grid">
      ${inputField({ id: `${prefix}-code`, label: texts.code, type: 'code', value: party.code, more: html`readonly` })}
      ${groupField(kind, prefix, party)}
      ${
        party.account_code &&
        accountRow(
          texts.account,
          `${party.account_code} — ${party.account_name || party.name}`,
          kind.statement,
          party.id,
          party.account_id ?? '',
          party.name,
        )
      }
      ${kind === CUSTOMER && html`<div class="field-wide" id="cust-advance-row">${advanceRow(party)}</div>`}
      ${identity(kind, prefix, party)}
      ${approvalField({
        id: `${prefix}-manager-pwd`,
        label: 'كلمة مرور مدير النظام (لتأكيد الصلاحية الإدارية)',
        required: false,
        wide: true,
        more: html`placeholder="أدخل كلمة مرور مدير النظام..."`,
      })}
    </div>`,
    submit: { label: 'حفظ التعديلات', busy: 'جاري الحفظ...' },
    onSubmit: (fields, drawn) => {
      const password = fields[`${prefix}-manager-pwd`]
      return callApi<Party>('PUT', pathOf(kind, id), {
        ...changesTo(party, detailsOf(kind, prefix, drawn), detailsOf(kind, prefix, fields)),
        ...(password ? { managerApproval: { password } } : {}),
      })
    },
    done: texts.edited,
  })
  if (saved) await refreshList(kind)
}

type StatementArguments = [type: PartnerType, partyId: string, accountId: string, name: string]

/** An account of the party, with a button for its statement. */
const accountRow = (label: string, text: string, ...statement: StatementArguments): Html =>
  html`<div class="field field-wide"><span class="field-label">${label}</span>
    <div class="account-row"><span class="strong"><bdi>${text}</bdi></span>
      ${
        hasMember('openPartnerAccountActivityModal') &&
        html`<button type="button" class="btn btn-sm" ${act('click', openStatement, statement)}
          >${icon('reports')}حركة الحساب</button>`
      }</div></div>`

async function openStatement(statement: StatementArguments): Promise<void> {
  if (hasModalUnsavedChanges() && !closeModal()) return
  await callMember('openPartnerAccountActivityModal', ...statement)
}

function advanceRow(party: Party): Html {
  const { id, name, advance_account_id, advance_account_code: code, advance_account_name: account } = party
  if (code)
    return accountRow(
      'حساب الدفعات المقدمة (تحت 233001)',
      `${code} — ${account || 'دفعات مقدمة'}`,
      'CUSTOMER_ADVANCE',
      id,
      advance_account_id ?? '',
      account || name,
    )
  return html`<div class="field"><span class="field-label">حساب الدفعات المقدمة (دليل الحسابات)</span>
    <button type="button" class="btn" ${act('click', createCustomerAdvanceAccount, id)}
      >${icon('plus')}ربط / إنشاء حساب دفعات مقدمة (تحت 233001)</button></div>`
}

/** Redraws only the account's row, so that the open form keeps its input. */
async function createCustomerAdvanceAccount(id: string): Promise<void> {
  const row = document.getElementById('cust-advance-row')
  const made = await callApi('POST', `${pathOf(CUSTOMER, id)}/advance-account`)
  if (!made.ok) return showToast(made.message || 'فشل إنشاء حساب الدفعات المقدمة', 'error')
  showToast('تم إنشاء وربط حساب الدفعات المقدمة بنجاح.', 'success')
  const answer = await callApi<Party>('GET', pathOf(CUSTOMER, id))
  if (answer.ok && row?.isConnected) render(row, advanceRow(answer.data))
  await refreshList(CUSTOMER)
}

async function remove(kind: PartyDialogKind, id: string, name: string): Promise<void> {
  const { texts, prefix } = kind
  const field = `del-${prefix}-manager-pwd`
  const deleted = await openForm<Texts, unknown>({
    title: `${texts.remove} (${name})`,
    icon: 'delete',
    body: html`${notice('danger', 'warning', html`<b>تحذير أمني:</b> ${texts.warning}`)}
      ${approvalField({
        id: field,
        label: 'كلمة مرور مدير النظام (مطلوبة لحذف السجلات الرئيسية)',
        more: html`placeholder="أدخل كلمة مرور مدير النظام..."`,
      })}`,
    submit: { label: 'تأكيد الحذف نهائياً', busy: 'جاري الحذف...', danger: true },
    onSubmit: ({ [field]: password }) =>
      callApi('DELETE', pathOf(kind, id), { managerApproval: { password: password ?? '' } }),
  })
  if (!deleted) return
  showToast(deleted.message || texts.removed, 'success')
  await refreshList(kind)
}

export const members = addMembers(
  { createCustomerAdvanceAccount },
  withRight('sales.customer.create', { openAddCustomerModal: (name?: string) => add(CUSTOMER, name) }),
  withRight('sales.customer.edit', { openEditCustomerModal: (id: string) => edit(CUSTOMER, id) }),
  withRight('sales.customer.delete', {
    deleteCustomer: (id: string, name: string) => remove(CUSTOMER, id, name),
  }),
  withRight('purchasing.supplier.create', { openAddSupplierModal: (name?: string) => add(SUPPLIER, name) }),
  withRight('purchasing.supplier.edit', { openEditSupplierModal: (id: string) => edit(SUPPLIER, id) }),
  withRight('purchasing.supplier.delete', {
    deleteSupplier: (id: string, name: string) => remove(SUPPLIER, id, name),
  }),
)
