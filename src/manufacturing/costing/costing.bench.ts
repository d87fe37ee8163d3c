/** Costs 10,000 orders with 20 materials each, and lists them with these costs. */
import { reportTime } from '../../../tests/bench.ts'
import { addBusyWorkshop } from '../../../tests/busyWorkshop.ts'
import { COMPANY } from '../../../tests/company.ts'
import { db } from '../../db/connections.ts'
import { getProductionOrders } from '../orders/orders.ts'
import { loadOrderCostingInputs } from './inputs.ts'
import { costOrder } from './orderCosting.ts'

addBusyWorkshop(10_000, 20)

const ids = db.all<{ id: string }>('SELECT id FROM production_orders').map(({ id }) => id)

function measure(name: string, work: () => unknown, agreedMs: number): void {
  const times = Array.from({ length: 7 }, () => {
    const start = performance.now()
    work()
    return performance.now() - start
  })
  reportTime(name, times, agreedMs)
}

const costAll = () => {
  for (const input of loadOrderCostingInputs(COMPANY, ids).values()) costOrder(input)
}
measure('costing 10,000 orders', costAll, 900)
measure('the list of 10,000 orders', () => getProductionOrders(COMPANY), 1000)
