/** The lists and dialogs of lots and serial numbers. */
import type { LotAnswer } from '../../../src/stock/lots/lots.ts'
import type { PastEvent, SerialAnswer } from '../../../src/stock/lots/serials.ts'
import type { Product } from '../../../src/stock/products/products.ts'
import type { Warehouse } from '../../../src/stock/warehouses/warehouses.ts'
import { formatMovementDateTime } from '../../engines/index.ts'
import { badge, callButton, type Words, wordBadge } from '../../frame/index.ts'
import {
  answerView,
  callApi,
  callOnClick,
  cancelButton,
  createPicker,
  type Html,
  html,
  inputField,
  latest,
  loadRows,
  modalHeader,
  openForm,
  openModal,
  pickerField,
  render,
  renderTable,
  selectField,
  selectOptions,
  showToast,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { isActive, withoutInactive } from './activeRecords.ts'
import { stockChanged } from './changes.ts'
import { productOption } from './productOption.ts'
import { findNewProduct } from './scans.ts'

const QUALITY: Words = {
  RELEASED: { text: 'مفرج عنه للتداول', tone: 'success' },
  QUARANTINE: { text: 'حجر صحي/فحص', tone: 'warning' },
  REJECTED: { text: 'مرفوض جودة', tone: 'danger' },
}

const SERIAL_STATES: Words = {
  IN_STOCK: { text: 'بالمستودع جاهز', tone: 'success' },
  ISSUED: { text: 'منصرف للتشغيل', tone: 'warning' },
  SOLD: { text: 'مباع للعميل', tone: 'info' },
  SCRAPPED: { text: 'تالف/كهنة', tone: 'danger' },
}

/** Loads and draws a list that has no search, sorting or export. */
async function drawTable<Row>(
  view: HTMLElement,
  { path, tab, empty, head, row }: TableView<Row>,
): Promise<void> {
  const isLatest = latest(view)
  const answer = await callApi<Row[]>('GET', `tenant/${path}`)
  if (!isLatest() || !view.isConnected) return
  let rows: readonly Row[] = []
  const content = answerView(answer, { empty, retry: callOnClick('switchInvTab', tab) }, (found) => {
    rows = found
    return html`<section class="card list"><div class="table-wrap"></div></section>`
  })
  render(view, content)
  const place = view.querySelector('.table-wrap')
  if (!place) return
  renderTable(place, {
    rows,
    drawRow: row,
    drawTable: (first) =>
      html`<table class="table"><thead><tr>${head.map((label) => html`<th>${label}</th>`)}</tr></thead
        ><tbody>${first.map(row)}</tbody></table>`,
  })
}

interface TableView<Row> {
  path: string
  tab: 'lots' | 'serials'
  empty: { title: string; text: string; actions: Html }
  head: readonly string[]
  row(row: Row): Html
}

export const drawLots = (view: HTMLElement): Promise<void> =>
  drawTable<LotAnswer>(view, {
    path: 'lots',
    tab: 'lots',
    empty: {
      title: 'لا توجد تشغيلات أو دفعات مسجلة',
      text: 'قم بتسجيل تشغيلة لتتبع تواريخ الإنتاج والصلاحية وحسابات الصرف الأقدم أولاً (FEFO).',
      actions: callButton({ text: 'تسجيل أول تشغيلة', call: 'openCreateLotModal', isMain: true }),
    },
    head: [
      'رقم التشغيلة',
      'المنتج',
      'المستودع',
      'تاريخ الإنتاج',
      'تاريخ الانتهاء',
      'حالة الصلاحية',
      'حالة الجودة',
      'الكمية المتاحة',
    ],
    row: (lot) => html`<tr>
      <td class="code strong">${lot.lot_number}</td>
      <td><span class="strong">${lot.product_name}</span> (${lot.product_sku})</td>
      <td>${lot.warehouse_name || '-'}</td>
      <td class="code">${lot.mfg_date || '-'}</td>
      <td class="code strong">${lot.exp_date || '-'}</td>
      <td>${expiryOf(lot)}</td>
      <td>${QUALITY[lot.qc_status] ? wordBadge(QUALITY, lot.qc_status) : lot.qc_status}</td>
      <td>${lot.quantity_available} ${lot.product_unit || 'PCS'}</td>
    </tr>`,
  })

function expiryOf({ is_expired, is_expiring_soon }: LotAnswer): Html {
  if (is_expired) return badge('منتهي الصلاحية', 'danger')
  return is_expiring_soon ? badge('يقترب من الانتهاء', 'warning') : badge('ساري الصلاحية', 'success')
}

export const drawSerials = (view: HTMLElement): Promise<void> =>
  drawTable<SerialAnswer>(view, {
    path: 'serials',
    tab: 'serials',
    empty: {
      title: 'لا توجد أرقام تسلسلية مسجلة',
      text: 'قم بتسجيل أرقام تسلسلية للأجهزة والمعدات لتتبع دورة حياتها من الاستلام حتى البيع والضمان.',
      actions: callButton({ text: 'تسجيل أول رقم تسلسلي', call: 'openRegisterSerialModal', isMain: true }),
    },
    head: ['الرقم التسلسلي', 'المنتج', 'المستودع الحالي', 'التشغيلة', 'الحالة', 'الإجراءات'],
    row: (serial) => html`<tr>
      <td class="code strong">${serial.serial_number}</td>
      <td class="strong">${serial.product_name}</td>
      <td>${serial.warehouse_name || '-'}</td>
      <td>${serial.lot_number || '-'}</td>
      <td>${SERIAL_STATES[serial.status] ? wordBadge(SERIAL_STATES, serial.status) : serial.status}</td>
      <td><button type="button" class="btn btn-sm" ${callOnClick('openSerialHistoryModal', serial.id)}
        >سجل التتبع الكامل</button></td>
    </tr>`,
  })

async function openSerialHistoryModal(id: string): Promise<void> {
  const answer = await callApi<{ serial: SerialAnswer; events: PastEvent[] }>(
    'GET',
    `tenant/serials/${id}/history`,
  )
  if (!answer.ok) return showToast(answer.message, 'error')
  const { serial, events } = answer.data
  void openModal(
    html`${modalHeader({
      title: `تتبع دورة حياة الرقم التسلسلي: ${serial.serial_number}`,
      note: `المنتج: ${serial.product_name} | الحالة: ${serial.status}`,
    })}
      <div class="modal-body">${events.map(
        ({ event_type, created_at, notes }, index) => html`<section class="card serial-event">
          <div><b>${index + 1}. ${event_type}</b> <bdi>${formatMovementDateTime(created_at)}</bdi></div><p>${notes || '-'}</p></section>`,
      )}</div>
      <footer class="modal-footer">${cancelButton('إغلاق')}</footer>`,
    'modal-md',
  )
}

interface Lists {
  products: Product[]
  warehouses: Warehouse[]
}

async function loadLists(): Promise<Lists> {
  const [products, warehouses] = await Promise.all([
    loadRows<Product>('products'),
    loadRows<Warehouse>('warehouses'),
  ])
  return { products: withoutInactive(products), warehouses: withoutInactive(warehouses) }
}

/** After the product, the focus moves to the field for the scanned lot or serial number. */
const productPicker = (products: Product[], number: 'lotNumber' | 'serialNumber') =>
  createPicker<Product>({
    id: 'productId',
    placeholder: 'ابحث باسم المنتج أو الكود...',
    noMatchText: 'لا توجد منتجات مطابقة للبحث',
    required: true,
    rows: products,
    show: (product) => productOption(product),
    findCode: (code) => findNewProduct(code, products, isActive),
    next: () => document.getElementById(number) as HTMLInputElement,
  })

const warehouseField = (warehouses: readonly Warehouse[]): Html =>
  selectField({
    id: 'warehouseId',
    label: 'المستودع',
    options: selectOptions(warehouses, { stored: '', none: '-- غير محدد --' }),
  })

type Texts = Record<string, string>

async function openCreateLotModal(): Promise<void> {
  const { products, warehouses } = await loadLists()
  const saved = await openForm<Texts, LotAnswer>({
    title: 'تسجيل تشغيلة جديدة',
    icon: 'plus',
    pickers: [productPicker(products, 'lotNumber')],
    body: html`<div class="form-grid">
      ${pickerField({ id: 'productId', label: 'المنتج', required: true, wide: true })}
      ${inputField({ id: 'lotNumber', label: 'رقم التشغيلة', type: 'scanned', required: true })}
      ${warehouseField(warehouses)}
      ${inputField({ id: 'mfgDate', label: 'تاريخ الإنتاج', type: 'date' })}
      ${inputField({ id: 'expDate', label: 'تاريخ الانتهاء', type: 'date' })}
      ${inputField({ id: 'initialQuantity', label: 'الكمية', type: 'amount', value: '0' })}
      ${selectField({
        id: 'qcStatus',
        label: 'حالة الجودة',
        options: selectOptions(
          Object.entries(QUALITY).map(([id, { text = id }]) => ({ id, name: text })),
          { stored: 'RELEASED' },
        ),
      })}
      ${inputField({ id: 'notes', label: 'ملاحظات', wide: true })}
    </div>`,
    submit: { label: 'حفظ التشغيلة', busy: 'جاري الحفظ...' },
    onSubmit: (fields) => callApi<LotAnswer>('POST', 'tenant/lots', fields),
    done: 'تم تسجيل التشغيلة بنجاح.',
  })
  if (saved) await stockChanged('lots')
}

async function openRegisterSerialModal(): Promise<void> {
  const { products, warehouses } = await loadLists()
  const saved = await openForm<Texts, SerialAnswer>({
    title: 'تسجيل رقم تسلسلي جديد',
    icon: 'plus',
    pickers: [productPicker(products, 'serialNumber')],
    body: html`<div class="form-grid">
      ${pickerField({ id: 'productId', label: 'المنتج', required: true, wide: true })}
      ${inputField({ id: 'serialNumber', label: 'الرقم التسلسلي', type: 'scanned', required: true })}
      ${warehouseField(warehouses)}
      ${inputField({ id: 'notes', label: 'ملاحظات', wide: true })}
    </div>`,
    submit: { label: 'حفظ الرقم', busy: 'جاري الحفظ...' },
    onSubmit: (fields) => callApi<SerialAnswer>('POST', 'tenant/serials', fields),
    done: 'تم تسجيل الرقم التسلسلي بنجاح.',
  })
  if (saved) await stockChanged('serials')
}

export const members = addMembers({ openSerialHistoryModal, openCreateLotModal, openRegisterSerialModal })
