/**
 * A company with long names, amounts in millions and records in every list, for tests of layouts and of all
 * screens. Many Arabic names and addresses begin with Latin letters, and must still read from right to left.
 */
import { addDays } from '../core/dates.ts'
import { db } from '../src/db/connections.ts'
import { createAttendanceRecord } from '../src/hr/attendance/creation.ts'
import { createEmployee } from '../src/hr/employees/maintenance.ts'
import { approveLeaveRequest } from '../src/hr/leave/decisions.ts'
import { upsertEmployeeLeaveBalance } from '../src/hr/leave/grants.ts'
import { createLeaveRequest } from '../src/hr/leave/requests.ts'
import { getLeaveTypes } from '../src/hr/leave/types.ts'
import { DEPARTMENTS, POSITIONS } from '../src/hr/organisation/lists.ts'
import { createMaster } from '../src/hr/organisation/masters.ts'
import { createWorkShift } from '../src/hr/shifts/maintenance.ts'
import { getKnownAccount } from '../src/ledger/chart/accounts.ts'
import { createJournalEntry } from '../src/ledger/journal/entries.ts'
import { createBom } from '../src/manufacturing/bills/maintenance.ts'
import { issueMaterialsToProduction } from '../src/manufacturing/orders/issue.ts'
import { releaseProductionOrder } from '../src/manufacturing/orders/lifecycle.ts'
import { createProductionOrder } from '../src/manufacturing/orders/planning.ts'
import { receiveFinishedGoods } from '../src/manufacturing/orders/receipt.ts'
import { CUSTOMERS, SUPPLIERS } from '../src/parties/kinds.ts'
import { createParty } from '../src/parties/maintenance.ts'
import { createDocument } from '../src/stock/documents/drafts.ts'
import { postDocument } from '../src/stock/documents/posting.ts'
import { createLot } from '../src/stock/lots/lots.ts'
import { registerSerial } from '../src/stock/lots/serials.ts'
import { createProduct } from '../src/stock/products/creation.ts'
import { createWarehouse } from '../src/stock/warehouses/maintenance.ts'
import { createExpense } from '../src/trading/expenses.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { createReturn } from '../src/trading/returns/creation.ts'
import { getInvoiceReturnableItems } from '../src/trading/returns/returnable.ts'
import { SIDES } from '../src/trading/sides.ts'
import { createPayment } from '../src/trading/vouchers/creation.ts'
import { COMPANY } from './company.ts'
import { fillRealisticYear } from './demoYear.ts'
import { ctxOf } from './users.ts'

const ctx = ctxOf()

/**
 * Twelve records share these six places, so a place comes back at i + 6. Names of parties and
 * departments therefore also contain i + 1, which tells the two apart.
 */
const PLACES = [
  'القاهرة الجديدة',
  'برج العرب الجديدة',
  'العاشر من رمضان',
  'السادس من أكتوبر',
  'دمياط',
  'أسيوط',
]
const NOTE =
  'يسلم على دفعات أسبوعية حسب جدول التوريد المعتمد من إدارة المشروعات، مع مراجعة شهادات المنشأ والجودة لكل دفعة قبل دخولها المخزن الرئيسي.'

/** Makes 12 records, a few more than a laptop shows of a list. */
const makeTwelve = <T>(make: (i: number, place: string) => T): T[] =>
  Array.from({ length: 12 }, (_, i) => make(i, PLACES[i % PLACES.length] as string))

/**
 * Spreads the records nine days apart: 0 gives 2026-03-01, 1 gives 2026-03-10 and 11 gives
 * 2026-06-08.
 */
const dayOf = (i: number) => addDays('2026-03-01', i * 9)

/**
 * The order of the steps follows the ids: products need the warehouses, and invoices, stock
 * documents and bills of materials need the products. The realistic year is filled first, outside
 * the transaction that holds the rest.
 */
export function fillCompanyWithLongTexts(): void {
  fillRealisticYear()
  db.transaction(() => {
    // The cast restores what `map` loses from the type: PLACES has six entries, so there are at
    // least the two warehouses that addStockDocuments takes apart as `main` and `shop`.
    const stores = PLACES.map((place) =>
      createWarehouse(ctx, { name: `LG المخزن المركزي للخامات والمنتجات التامة - فرع ${place}` }),
    ).map(({ id }) => id) as [string, string, ...string[]]
    const products = addProducts(stores)
    addTrade(products, stores[0])
    addStockDocuments(products, stores)
    addProductionOrders(products, stores)
    addJournalEntries()
    addEmployees()
  })
}

/**
 * Returns the ids in the order of creation. The other steps pick from them by index, so there must
 * be one for each i from 0 to 11.
 */
function addProducts(warehouse_ids: readonly string[]): string[] {
  return makeTwelve((i, place) => {
    // Adding 10 to i keeps two digits, so each barcode has 13 characters, from 6221234567810 to
    // 6221234567821. For i = 0, 3, 6 and 9 the minimum of 95,000 lies above the stock of about
    // 90,000, so lists also have products that run short.
    const { id } = createProduct(ctx, {
      name: `LG كابل نحاس معزول متعدد الأقطاب مقاوم للحريق ${16 * (i + 1)} مم² - توريد ${place}`,
      sku: `CBL-XLPE-2026-${String(i + 1).padStart(4, '0')}`,
      barcode: `62212345678${10 + i}`,
      category: 'كابلات ومهمات كهربائية للجهد المتوسط',
      cost_price: 18_234.56 + i,
      sale_price: 24_321.11 + i,
      unit: 'piece',
      pack_unit: 'كرتونة',
      pieces_per_pack: 12,
      stock_quantity: 90_000 + i,
      min_quantity: i % 3 ? 50 : 95_000,
      warehouse_ids,
      warehouse_id: warehouse_ids[0],
    })
    return id
  })
}

/**
 * Runs the same steps for sales and purchases. `side` supplies what differs: the names of the
 * party and price fields, and the type of voucher. The warehouse is the one that addProducts
 * passes for the initial stock, so sales have goods to draw on.
 */
function addTrade(products: readonly string[], warehouse_id: string): void {
  for (const side of [SIDES.sales, SIDES.purchases]) {
    const kind = side.name === 'sales' ? CUSTOMERS : SUPPLIERS
    const word = side.name === 'sales' ? 'للمقاولات العمومية والتجارة' : 'لصناعة الكابلات والمهمات الكهربائية'
    makeTwelve((i, place) => {
      const party = createParty(ctx, kind, {
        name: `LG الشركة المصرية الحديثة ${word} (فرع ${place} ${i + 1}) Co.`,
        phone: '01001234567, 0222345678',
        email: `accounts.payable.department${i}@modern-egyptian-contracting.example.com`,
        tax_number: '100-200-300',
        address: `B${i + 1} شارع 9، الدور 3`,
        credit_limit: 75_000_000,
      })
      // Takes five neighbouring products and wraps around at the end: invoice 9 has products 9,
      // 10, 11, 0 and 1. No product occurs twice in one invoice.
      const items = [0, 1, 2, 3, 4].map((line) => ({
        product_id: products[(i + line) % products.length],
        quantity: 40 + i,
        [side.priceColumn]: 24_321.11 + line,
        discount_rate: 2.5,
        tax_rate: 14,
      }))
      // Invoice 11 is not posted. As 11 is neither even nor divisible by 3, it also gets no
      // payment and no return below. Whoever leaves another invoice unposted should keep it out of
      // both conditions.
      const { id, total_amount } = createInvoice(ctx, side, {
        [side.partyId]: party.id,
        invoice_date: dayOf(i),
        warehouse_id,
        items,
        notes: NOTE,
        auto_post: i !== 11,
      })
      // Invoices 2, 6 and 10 are paid in full, 0, 4 and 8 by a third, and the odd ones not at all.
      // Invoices 0 and 6 are also returned in part, but only afterwards, so the amount here comes
      // from the total as invoiced.
      if (i % 2 === 0)
        createPayment(ctx, {
          type: side.voucher,
          invoice_id: id,
          amount: i % 4 ? total_amount : total_amount / 3,
          date: dayOf(i),
          notes: NOTE,
        })
      // Returns a quantity of 2 from each line of invoices 0, 3, 6 and 9. Their lines hold at
      // least 40, so the return stays partial. The ids of the lines have to be read first, because
      // a return refers to the original lines.
      if (i % 3 === 0) {
        const { lines } = getInvoiceReturnableItems(COMPANY, side, id)
        createReturn(ctx, side, {
          original_invoice_id: id,
          return_date: dayOf(i),
          warehouse_id,
          reason: NOTE,
          lines: lines.map((line) => ({ original_line_id: line.id, loose_quantity: 2 })),
        })
      }
    })
  }
  // Stands after the loop over the sides, so that expenses are added once and not for sales and
  // purchases each.
  makeTwelve((i, place) =>
    createExpense(ctx, {
      category: 'إيجار',
      description: `إيجار معرض ومخزن فرع ${place} عن الربع ${i + 1}، ${NOTE}`,
      amount: 1_234_567.89 + i,
      date: dayOf(i),
    }),
  )
}

function addStockDocuments(
  products: readonly string[],
  [main, shop]: readonly [string, string, ...string[]],
): void {
  makeTwelve((i) => {
    // The type goes round with i: 0 is a receipt, 1 an issue, 2 a transfer, 3 a receipt again.
    // Receipts have `main` as their destination, the others `shop`, so a transfer has two
    // different warehouses.
    const { id } = createDocument(ctx, {
      docType: ['RECEIPT', 'ISSUE', 'TRANSFER'][i % 3],
      documentDate: dayOf(i),
      sourceWarehouseId: main,
      destinationWarehouseId: i % 3 ? shop : main,
      notes: NOTE,
      items: [0, 1, 2, 3, 4].map((line) => ({
        productId: products[(i + line) % products.length],
        quantity: 150 + line,
        unitCost: 18_234.56,
      })),
    })
    // Number 11, a transfer, is left unposted, so the list also has a document that can still be
    // edited or posted.
    if (i !== 11) postDocument(ctx, id)
  })
  // Gives each of the twelve products one lot and one serial number, both in `main`.
  makeTwelve((i) => {
    const productId = products[i] as string
    createLot(ctx, {
      productId,
      lotNumber: `LOT-2026-SUPPLIER-${1000 + i}`,
      initialQuantity: 1500,
      warehouseId: main,
    })
    registerSerial(ctx, { productId, serialNumber: `SN-2026-XLPE-0000${1000 + i}`, warehouseId: main })
  })
}

/**
 * Leaves three orders at each of four stages, chosen by the remainder of i divided by 4. Every
 * stage builds on the one before, so the early returns below must keep their order.
 */
function addProductionOrders(products: readonly string[], [main, shop]: readonly string[]): void {
  makeTwelve((i, place) => {
    // The finished product is a new one and not from `products`, so no bill can contain its own
    // product.
    const product = createProduct(ctx, {
      name: `LG لوحة توزيع كهربائية رئيسية ${400 * (i + 1)} أمبير - طراز ${place}`,
      sku: `PNL-MDB-2026-${1000 + i}`,
      category: 'لوحات توزيع',
      sale_price: 1_950_000.5,
      unit: 'piece',
    })
    // Six components with 12 each per piece make 300 of each for an order of 25, before scrap.
    const bill = createBom(ctx, {
      name: `تركيبة لوحة التوزيع الرئيسية ${400 * (i + 1)} أمبير المعتمدة لمشروعات ${place}`,
      finishedProductId: product.id,
      yieldQuantity: 1,
      outputUnit: 'piece',
      laborCost: 42_345.67,
      overheadCost: 18_765.43,
      items: [0, 1, 2, 3, 4, 5].map((line) => ({
        rawMaterialId: products[(i + line) % products.length],
        quantity: 12,
        scrapPercentage: 2.5,
      })),
    })
    const { id } = createProductionOrder(ctx, {
      bomId: bill.id,
      quantity: 25,
      startDate: dayOf(i),
      sourceWarehouseId: main,
      destinationWarehouseId: shop,
      notes: NOTE,
    })
    // Remainder 0 stops at the planned order, 1 after the release, and 2 after the issue of
    // materials. Only orders 3, 7 and 11 go on to receive goods.
    if (i % 4 === 0) return
    releaseProductionOrder(ctx, id)
    if (i % 4 === 1) return
    issueMaterialsToProduction(ctx, id, { date: dayOf(i) })
    if (i % 4 === 2) return
    // Receives 10 of 25, so that these orders are only partly finished.
    receiveFinishedGoods(ctx, id, { date: dayOf(i), quantity: 10 })
  })
}

/** Adds opening, adjustment and manual entries with several lines. */
function addJournalEntries(): void {
  const account = (code: string) => getKnownAccount(COMPANY, code)?.id ?? ''
  // Each entry must balance: the debits are 1, 2 and 3 times 8,234,321.11, and the credit is 6
  // times that, 49,405,926.66. Another part would need another factor in the credit. The last of
  // the twelve entries of each type is a draft.
  for (const reference_type of ['OPENING', 'ADJUSTMENT', 'MANUAL'])
    makeTwelve((i, place) =>
      createJournalEntry(ctx, {
        date: dayOf(i),
        description: `تسوية مستحقات مشروع ${place}: ${NOTE}`,
        reference_type,
        status: i === 11 ? 'DRAFT' : 'POSTED',
        lines: [
          ...[1, 2, 3].map((part) => ({
            account_id: account('121004'),
            debit: 8_234_321.11 * part,
            memo: NOTE,
          })),
          { account_id: account('211000'), credit: 8_234_321.11 * 6, memo: NOTE },
        ],
      }),
    )
}

/**
 * Gives each employee a department, a position in it and a shift of their own, which must exist
 * first because the employee refers to them by id.
 */
function addEmployees(): void {
  const [leave] = getLeaveTypes(ctx, {})
  makeTwelve((i, place) => {
    const department = createMaster(ctx, DEPARTMENTS, {
      name: `الإدارة العامة للمشروعات والتركيبات الكهربائية - قطاع ${place} ${i + 1}`,
      description: NOTE,
    })
    const position = createMaster(ctx, POSITIONS, {
      title: `مهندس أول تخطيط ومتابعة المشروعات الكهربائية بقطاع ${place} ${i + 1}`,
      department_id: department.id,
      description: NOTE,
    })
    const shift = createWorkShift(ctx, {
      name: `وردية التشغيل الصباحية الممتدة لقطاع ${place} ${i + 1}`,
      start_time: '08:00',
      end_time: '16:30',
    })
    const { id: employee_id } = createEmployee(ctx, {
      name: `LG عبد الرحمن مصطفى عبد العزيز الشرقاوي ${i + 1}`,
      department_id: department.id,
      position_id: position.id,
      shift_id: shift.id,
      phone: '01001234567',
      email: `abdelrahman.elsharkawy${i}@modern-egyptian-contracting.example.com`,
      basic_salary: 1_234_567.89,
      hire_date: '2020-01-01',
    })
    // The shift begins at 08:00 and ends at 16:30. Employees with an odd i come on time, the
    // others 47 minutes late, and all of them leave an hour after its end.
    createAttendanceRecord(ctx, {
      employee_id,
      attendance_date: dayOf(i),
      check_in: i % 2 ? '08:00' : '08:47',
      check_out: '17:30',
      notes: NOTE,
    })
    // Two days after the attendance record, so that nobody is present and on leave on the same
    // day. The first employee attends on 2026-03-01 and is away on 2026-03-03.
    const start_date = addDays(dayOf(i), 2)
    const kind = { employee_id, leave_type_id: leave?.id }
    // All leave falls between March and June 2026, so one balance for that year covers it: 21 days
    // for a request of a single day.
    upsertEmployeeLeaveBalance(ctx, { ...kind, year: 2026, opening_balance: 21 })
    const request = createLeaveRequest(ctx, {
      ...kind,
      start_date,
      end_date: start_date,
      reason: NOTE,
    })
    // Approves the odd ones only, so that requests still waiting for a decision remain.
    if (i % 2) approveLeaveRequest(ctx, request.id, {})
  })
}
