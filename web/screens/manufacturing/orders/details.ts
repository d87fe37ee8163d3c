/** Shows a production order and the steps that are possible next. */
import { sum } from '../../../../core/aggregates.ts'
import { COST_TYPES } from '../../../../core/choices.ts'
import { isolateLeftToRight } from '../../../../core/text.ts'
import type { ProductionOrderDetails } from '../../../../src/manufacturing/orders/orders.ts'
import { getDecimalPlaces, getLocalDateString, moneyText } from '../../../engines/index.ts'
import { badge, figureCard, numberText, textWithNote } from '../../../frame/index.ts'
import {
  act,
  callMember,
  callOnClick,
  cancelButton,
  closeModal,
  fact,
  type Html,
  hasMember,
  html,
  icon,
  latest,
  type MemberFor,
  modalHeader,
  notice,
  openModal,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { formatProductUnit } from '../../stock/units.ts'
import { costCard } from './costCard.ts'
import { loadOrder, wasIssued } from './orders.ts'
import { type Step, stepsOf } from './progress.ts'

type Order = ProductionOrderDetails

async function openProductionOrderDetailsModal(id: string): Promise<void> {
  const isLatest = latest(openProductionOrderDetailsModal)
  const order = await loadOrder(id)
  if (!order || !isLatest()) return
  const hasMaterials = wasIssued(order)
  const isReleasedOrStarted = ['RELEASED', 'IN_PROGRESS'].includes(order.status)
  void openModal(
    html`${modalHeader({
      title: `أمر إنتاج: ${order.order_number}`,
      note: `المنتج المستهدف: ${order.product_name} (${isolateLeftToRight(order.product_sku || '-')}) | الوصفة: ${order.bom_name} v${order.bom_version || '1.0'}`,
      icon: 'manufacturing',
    })}
      <div class="modal-body">
        ${stages(order, hasMaterials)}
        ${
          !hasMaterials &&
          isReleasedOrStarted &&
          notice(
            'warning',
            'warning',
            html`<b>تنبيه مسار التشغيل:</b> استلام المنتج التام معطل حالياً حتى يتم صرف المواد الخام المطلوبة من المستودع إلى خط الإنتاج أولاً.`,
          )
        }
        ${
          order.notes &&
          notice('info', 'info', html`<b>ملاحظات التشغيل:</b> <span class="keep-lines">${order.notes}</span>`)
        }
        ${keyFigures(order)}
        ${materials(order)}
        ${order.receipts.length > 0 && receipts(order)}
        ${costCard(order)}
        ${allocations(order)}
      </div>
      <footer class="modal-footer">${cancelButton('إغلاق')}${actions(order, hasMaterials)}</footer>`,
    'modal-xl',
  )
}

type StageState = 'done' | 'current' | 'waiting'

function stages(order: Order, hasMaterials: boolean): Html {
  const { status } = order
  const isReleased = status !== 'DRAFT' && status !== 'CANCELLED'
  const isReleasedOrStarted = status === 'RELEASED' || status === 'IN_PROGRESS'
  const isComplete = status === 'COMPLETED'
  const issue: StageState = hasMaterials ? 'done' : isReleasedOrStarted ? 'current' : 'waiting'
  const receive: StageState = isComplete ? 'done' : hasMaterials ? 'current' : 'waiting'
  const captions = {
    issue: { done: 'تم صرف الخامات ✓', current: 'بانتظار الصرف', waiting: 'مرحلة لاحقة' },
    receive: {
      done: 'مكتمل بالكامل ✓',
      current: `متاح للاستلام (${numberText(order.max_receivable_quantity)})`,
      waiting: 'معطل حتى صرف الخامات',
    },
  }
  const stage = (title: string, state: StageState, caption: string) =>
    html`<li data-state="${state}" ${state === 'current' && html`aria-current="step"`}><b>${title}</b><small>${caption}</small></li>`
  return html`<section>
    <h3 class="card-title">مسار أمر التشغيل (3 مراحل متتالية): ${badge(status)}</h3>
    <ol class="order-stages">
      ${stage('إطلاق الأمر', isReleased ? 'done' : 'current', status === 'DRAFT' ? 'بانتظار الإطلاق' : 'تم الإطلاق ✓')}
      ${stage('صرف الخامات', issue, captions.issue[issue])}
      ${stage('استلام المنتج التام', receive, captions.receive[receive])}
    </ol>
  </section>`
}

function keyFigures(order: Order): Html {
  const { source_warehouse_name: source, finished_warehouse_name: destination } = order
  return html`<div class="figures figures-row">
      ${figureCard('الكمية المستهدفة', html`${numberText(order.target_quantity)} ${formatProductUnit(order.product_unit)}`)}
      ${figureCard('الكمية المستلمة فعلياً', numberText(order.produced_quantity))}
      ${figureCard('المتبقي للإنجاز', numberText(order.remaining_quantity))}
      ${figureCard('نسبة إنجاز التشغيل', `${order.progress_percentage}%`)}
    </div>
    <dl class="facts">
      ${fact('مستودع صرف الخامات:', source)}
      ${fact('مستودع استلام المنتج التام:', destination || source)}
      ${fact('تاريخ البدء:', order.start_date)}
      ${fact('تاريخ الإتمام المستهدف:', order.end_date)}
    </dl>`
}

const emptyRow = (columns: number, text: string): Html =>
  html`<tr><td class="table-empty" colspan="${columns}">${text}</td></tr>`

function materials({ materialIssues: lines }: Order): Html {
  return html`<h3 class="card-title">احتياجات المواد الخام وأرصدة المستودع (Material Requirements)</h3>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>المادة الخام</th><th>الكمية المخططة</th><th>المصروف فعلياً</th><th>المتبقي للصرف</th><th>المتاح بالمستودع</th
        ><th>عجز الرصيد</th><th>حالة التوفر</th></tr></thead>
      <tbody>${lines.map((line) => {
        const { warehouse_available_quantity: available, shortage_quantity: shortage } = line
        const isShort = available < line.remaining_to_issue
        return html`<tr>
          <td>${textWithNote(line.raw_material_name, line.raw_material_sku)}</td>
          <td>${numberText(line.planned_quantity)} ${formatProductUnit(line.raw_material_unit)}</td>
          <td>${numberText(line.issued_quantity)}</td><td>${numberText(line.remaining_to_issue)}</td>
          <td class="${isShort && 'text-danger'}">${numberText(available)}</td>
          <td>${shortage > 0 ? numberText(shortage) : '-'}</td>
          <td>${shortage > 0 ? badge(`عجز (${numberText(shortage)})`, 'danger') : badge('متوفر بالمستودع', 'success')}</td>
        </tr>`
      })}${lines.length === 0 && emptyRow(7, 'لا توجد مكونات مسجلة')}</tbody>
    </table></div>`
}

/** Only the latest receipt can be reversed. */
function receipts({ id, receipts: lines }: Order): Html {
  const undo = hasMember('openReverseReceiptModal')
  return html`<h3 class="card-title">دفعات استلام المنتج التام (Finished Goods Receipts)</h3>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>تاريخ الاستلام</th><th>الكمية المستلمة</th><th>المستودع المستلم</th><th>رقم التشغيلة (Lot)</th><th>المستلم</th>${undo && html`<th class="table-actions">الإجراءات</th>`}</tr></thead>
      <tbody>${lines.map(
        (
          { receipt_date, received_at, quantity, warehouse_name, lot_number, received_by_name, notes },
          i,
        ) => html`<tr>
          <td class="nowrap"><bdi>${receipt_date || getLocalDateString(received_at)}</bdi></td><td class="strong">${numberText(quantity)}</td>
          <td>${textWithNote(warehouse_name || '-', notes)}</td><td><bdi>${lot_number || '-'}</bdi></td><td>${received_by_name || '-'}</td>
          ${
            undo &&
            html`<td class="table-actions">${i === 0 && html`<button type="button" class="btn btn-sm btn-quiet" ${act('click', closeAndCall, 'openReverseReceiptModal', id)}>${icon('undo')}عكس الاستلام</button>`}</td>`
          }</tr>`,
      )}</tbody>
    </table></div>`
}

const COST_NAMES: Readonly<Record<string, string>> = COST_TYPES

function allocations({ costAllocations: lines }: Order): Html {
  return html`<h3 class="card-title">سجل التحميلات الآلية والتفصيلية (Traceable Cost Allocations)</h3>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>التاريخ</th><th>نوع التكلفة</th><th>البيان / الوصف</th><th class="num">الكمية / الساعات</th><th class="num">المعدل</th
        ><th class="num">المبلغ المحمل</th><th>مركز التكلفة</th><th>المسجل</th></tr></thead>
      <tbody>${lines.map(
        (line) => html`<tr>
          <td class="nowrap">${getLocalDateString(line.created_at)}</td><td>${COST_NAMES[line.cost_type] ?? line.cost_type}</td>
          <td>${line.description || '-'}</td><td class="num">${numberText(line.quantity || 1)}</td>
          <td class="num">${moneyText(line.rate)}</td><td class="num strong">${moneyText(line.amount)}</td>
          <td>${line.cost_center_name || '-'}</td><td>${line.allocated_by_name || '-'}</td></tr>`,
      )}${lines.length === 0 && emptyRow(8, 'لا توجد تحميلات تفصيلية مسجلة بعد.')}</tbody>
      ${
        lines.length > 0 &&
        html`<tfoot><tr class="total"><td colspan="5">إجمالي التكاليف الإضافية المحملة:</td>
          <td class="num">${moneyText(sum(lines, 'amount', getDecimalPlaces()))}</td><td colspan="2"></td></tr></tfoot>`
      }
    </table></div>`
}

type OrderMember = MemberFor<[orderId: string]>

const MEMBERS: Record<Step, OrderMember> = {
  release: 'handleReleaseProductionOrder',
  issue: 'openIssueMaterialsModal',
  receive: 'openReceiveFinishedGoodsModal',
  cancel: 'handleCancelProductionOrder',
}

/** The first of the steps is the primary button. It comes last in the footer. */
function actions(order: Order, hasMaterials: boolean): Html {
  const { id, status, produced_quantity: produced } = order
  const steps = stepsOf({ status, hasMaterials, produced }).filter((step) => hasMember(MEMBERS[step]))
  const isBlocked = !hasMaterials && ['IN_PROGRESS', 'PARTIALLY_COMPLETED'].includes(status)
  const labels: Record<Step, string> = {
    release: 'إطلاق الأمر للتشغيل (المرحلة 1)',
    issue: hasMaterials
      ? 'صرف خامات إضافية'
      : isBlocked
        ? 'صرف الخامات أولاً (المرحلة 2)'
        : 'صرف الخامات (المرحلة 2)',
    receive: 'استلام المنتج التام (المرحلة 3)',
    cancel: 'إلغاء الأمر',
  }
  const button = (step: Step, i: number) =>
    step === 'cancel'
      ? html`<button type="button" class="btn btn-danger" ${callOnClick(MEMBERS.cancel, id)}>${labels.cancel}</button>`
      : html`<button type="button" class="btn ${i === 0 && 'btn-primary'}" ${act('click', closeAndCall, MEMBERS[step], id)}>${labels[step]}</button>`
  const secondaryButton = (member: OrderMember, label: string) =>
    hasMember(member) &&
    html`<button type="button" class="btn" ${act('click', closeAndCall, member, id)}>${label}</button>`
  return html`${status === 'PARTIALLY_COMPLETED' && secondaryButton('openCloseProductionOrderModal', 'إقفال الأمر')}${
    hasMaterials && steps.includes('issue') && secondaryButton('openReturnMaterialsModal', 'إرجاع خامات')
  }${
    isBlocked &&
    html`<button type="button" class="btn" disabled title="لا يمكن استلام المنتج التام قبل صرف الخامات">استلام المنتج التام (معطل حتى صرف الخامات)</button>`
  }${steps.map(button).reverse()}`
}

function closeAndCall(member: OrderMember, id: string): unknown {
  closeModal(true)
  return callMember(member, id)
}

export const members = addMembers(withRight('manufacturing.order.view', { openProductionOrderDetailsModal }))
