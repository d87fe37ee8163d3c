import { numberOrZero, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { bookDecimals } from '../../company/localization.ts'
import { existingUserId } from '../../company/users.ts'
import { findOwned } from '../../db/owned.ts'
import { insertRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { assertExact } from '../../stock/writer.ts'
import { namedCostCenter } from '../costCenters.ts'
import {
  type CostAllocationType,
  type CostCenter,
  newRecordId,
  type ProductionCostAllocation,
} from '../records.ts'
import { readField, readOptionalAmount } from '../requests.ts'
import { type Movement, postOrderMovement } from './movement.ts'
import { addToOrder, type OrderFigure, type ProductionOrderDetails } from './orders.ts'
import { addToWip, takeFromWip } from './wip.ts'
import type { WipEvent } from './wipEntries.ts'

/** Common to the movements that add costs other than materials. */
const COST_MOVEMENT: Pick<Movement<never, never>, 'statuses' | 'wrongStatus' | 'dateFields'> = {
  statuses: ['RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED', 'COMPLETED'],
  wrongStatus: ({ status }) => `لا يمكن تحميل تكاليف لأمر إنتاج بحالة (${status}).`,
  dateFields: ['date', 'allocationDate'],
}

type NewAllocation = Partial<ProductionCostAllocation> &
  Pick<ProductionCostAllocation, 'cost_type' | 'quantity' | 'rate' | 'amount'>

const insertAllocation = (ctx: Ctx, order: ProductionOrderDetails, allocation: NewAllocation): void =>
  insertRow('production_cost_allocations', {
    id: newRecordId('production_cost_allocations'),
    company_id: ctx.companyId,
    production_order_id: order.id,
    allocated_by: existingUserId(ctx.user.id),
    ...allocation,
  })

/** Used if the cost centre has no rate. */
const DEFAULT_HOURLY_RATES = { labor: 50, machine: 30, overhead: 20 }

interface Hours {
  laborHours: number
  machineHours: number
  costCenter: CostCenter | null
}

const CONVERSION: Movement<Hours, object> = {
  ...COST_MOVEMENT,
  missing: 'أمر التصنيع غير موجود.',
  read: ({ companyId }, order, data) => ({
    laborHours: readOptionalAmount(data, 'laborHours') ?? 0,
    machineHours: readOptionalAmount(data, 'machineHours') ?? 0,
    costCenter:
      namedCostCenter(companyId, readField(data, 'costCenterId')) ??
      findOwned<CostCenter>('cost_centers', companyId, order.cost_center_id) ??
      null,
  }),
  write(ctx, order, { laborHours, machineHours, costCenter }, date) {
    const costs = [
      {
        cost_type: 'LABOR',
        quantity: laborHours,
        rate: costCenter?.hourly_labor_rate || DEFAULT_HOURLY_RATES.labor,
        description: 'أجور عمالة مباشرة',
        notes: 'تسجيل ساعات عمالة تشغيل',
      },
      {
        cost_type: 'MACHINE',
        quantity: machineHours,
        rate: costCenter?.hourly_machine_rate || DEFAULT_HOURLY_RATES.machine,
        description: 'تكلفة تشغيل آلات',
        notes: 'تسجيل ساعات تشغيل آلات',
      },
      {
        cost_type: 'OVERHEAD',
        quantity: laborHours,
        rate: costCenter?.overhead_rate_per_hour || DEFAULT_HOURLY_RATES.overhead,
        description: 'أعباء صناعية غير مباشرة',
        notes: 'تحميل أعباء صناعية على أساس ساعات العمل',
      },
    ] as const
    const amountOf = ({ quantity, rate }: { quantity: number; rate: number }) => quantity * rate
    const labor = amountOf(costs[0])
    const machine = amountOf(costs[1])
    const overhead = amountOf(costs[2])
    const amount = labor + machine + overhead
    const journal_entry_id = addToWip(ctx, order, { event: 'CONVERSION_COST', amount, date })
    for (const cost of costs.filter(({ quantity }) => quantity > 0)) {
      const { id: cost_center_id = null } = costCenter ?? {}
      insertAllocation(ctx, order, {
        ...cost,
        amount: cost.quantity * cost.rate,
        cost_center_id,
        journal_entry_id,
      })
    }
    addToOrder(order.id, {
      actual_labor_hours: laborHours,
      actual_machine_hours: machineHours,
      labor_cost: labor,
      machine_cost: machine,
      overhead_cost: overhead,
    })
    return {
      laborHours,
      machineHours,
      addedLaborCost: labor,
      addedMachineCost: machine,
      addedOverheadCost: overhead,
    }
  },
  event: 'PROD_CONVERSION_COST',
  details: (added) => added,
  changesCosts: true,
}

/** Adds labour and machine hours to an order, at the rates of a cost centre. */
export const recordDirectLaborAndOverhead = (
  ctx: Ctx,
  orderId: string,
  data: RequestData,
): ProductionOrderDetails => postOrderMovement(ctx, orderId, CONVERSION, data)

interface AllocationKind {
  event: WipEvent
  cost: OrderFigure
  hours?: 'actual_labor_hours' | 'actual_machine_hours'
}

const KINDS: Readonly<Record<CostAllocationType, AllocationKind>> = {
  LABOR: { event: 'DIRECT_LABOR', cost: 'labor_cost', hours: 'actual_labor_hours' },
  MACHINE: { event: 'OVERHEAD', cost: 'machine_cost', hours: 'actual_machine_hours' },
  OVERHEAD: { event: 'OVERHEAD', cost: 'overhead_cost' },
  PACKAGING: { event: 'PACKAGING', cost: 'packaging_cost' },
  OTHER_DIRECT: { event: 'OTHER_DIRECT', cost: 'other_direct_cost' },
  SCRAP: { event: 'SCRAP_EXPENSE', cost: 'scrap_cost' },
}

const isCostType = (type: string): type is CostAllocationType => Object.hasOwn(KINDS, type)

const ALLOCATION: Movement<NewAllocation, object> = {
  ...COST_MOVEMENT,
  operation: 'COST_ALLOCATION',
  read({ companyId }, order, data) {
    const cost_type = textOf(readField(data, 'costType')).toUpperCase()
    if (!isCostType(cost_type)) {
      throw new Refusal(
        `نوع التكلفة المحدد (${cost_type}) غير صالح. الأنواع المتاحة: ${Object.keys(KINDS).join(', ')}.`,
      )
    }
    const quantity = readOptionalAmount(data, 'quantity') || 1
    const rate = readOptionalAmount(data, 'rate') ?? 0
    const amountEntered = numberOrZero(data.amount)
    const amount = round(amountEntered > 0 ? amountEntered : quantity * rate, bookDecimals(companyId))
    assertExact(quantity, rate)
    if (!(amount > 0)) throw new Refusal('مبلغ التكلفة المحملة يجب أن يكون رقماً أكبر من الصفر.')
    return {
      cost_type,
      quantity,
      rate,
      amount,
      description: textOf(data.description),
      notes: textOf(data.notes),
      cost_center_id: namedCostCenter(companyId, readField(data, 'costCenterId'))?.id ?? order.cost_center_id,
    }
  },
  write(ctx, order, allocation, date) {
    const { cost_type, quantity, rate, amount, description } = allocation
    const { event, cost, hours } = KINDS[cost_type]
    const post = cost_type === 'SCRAP' ? takeFromWip : addToWip
    const journalEntryId = post(ctx, order, { event, amount, date })
    insertAllocation(ctx, order, { ...allocation, journal_entry_id: journalEntryId })
    addToOrder(order.id, { [cost]: amount, ...(hours ? { [hours]: quantity } : {}) })
    return { costType: cost_type, amount, quantity, rate, description, journalEntryId }
  },
  event: 'PROD_COST_ALLOCATION',
  details: (allocated) => allocated,
  changesCosts: true,
}

/** Adds one cost of a given type to an order. */
export const recordProductionCostAllocation = (
  ctx: Ctx,
  orderId: string,
  data: RequestData,
): ProductionOrderDetails => postOrderMovement(ctx, orderId, ALLOCATION, data)

export const recordPackagingCost = (
  ctx: Ctx,
  orderId: string,
  data: RequestData = {},
): ProductionOrderDetails => recordProductionCostAllocation(ctx, orderId, { ...data, costType: 'PACKAGING' })
