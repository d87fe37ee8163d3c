/**
 * Screens follow the work of other users: after each action, every screen that shows changed data must be
 * notified.
 */
import assert from 'node:assert/strict'
import { affectsEveryPage, refreshTimingOf, SCREENS } from '../web/shell/screens.ts'
import { COMPANY, PASSWORD, type TestServer, tokenOf } from './harness.ts'
import { waitForValue } from './waiting.ts'

type Values = Record<string, unknown> & { id: string }

/** The path of the settings that every page loads at its start. */
const SETTINGS = 'tenant/settings'

const DAY = '2026-03-20'

interface LiveEvent {
  module: string
  action: string
}

/** Subscribes to live events. They are added to the returned list. */
async function subscribeToEvents(server: TestServer): Promise<LiveEvent[]> {
  const events: LiveEvent[] = []
  const stream = await fetch(`${server.url}/api/events/subscribe?token=${tokenOf()}`)
  const read = async () => {
    let text = ''
    for await (const part of stream.body?.pipeThrough(new TextDecoderStream()) ?? []) {
      const frames = (text + part).split('\n\n')
      text = frames.pop() ?? ''
      const received = frames.filter((frame) => frame.startsWith('data: ')).map((frame) => frame.slice(6))
      events.push(
        ...received.map((event) => JSON.parse(event)).filter(({ type }) => type === 'RECORD_MUTATED'),
      )
    }
  }
  // The stream breaks off when the server ends.
  read().catch(() => {})
  return events
}

type Action = () => Promise<unknown>
type Client = ReturnType<typeof clientOf>

function clientOf({ api }: TestServer) {
  const callApi = async <T = Values>(method: string, path: string, body?: object): Promise<T> => {
    const answer = await api<T>(method, `tenant/${path}`, body)
    assert.ok(answer.success, `${method} ${path}: ${answer.message}`)
    return answer.data
  }
  const findFirst = async (list: string, matches: (row: Values) => unknown = () => true): Promise<Values> => {
    const row = (await callApi<Values[]>('GET', list)).find(matches)
    assert.ok(row, `There are no ${list}.`)
    return row
  }
  const signIn = () =>
    api('POST', 'auth/login', { username: `admin@${COMPANY}.example.com`, password: PASSWORD }, null)
  return { callApi, findFirst, signIn }
}

/**
 * Actions by the audit module that they belong to, with the request that a page would send. Some build on
 * records of earlier actions.
 */
function actionsByModule({ callApi, findFirst, signIn }: Client): Record<string, Record<string, Action>> {
  const createdIds: Record<string, string> = {}
  const goods = async (rate: string) => {
    const product = await findFirst('products', ({ stock_quantity }) => Number(stock_quantity) > 1000)
    const { id: warehouse_id } = await findFirst('warehouses')
    return { warehouse_id, items: [{ product_id: product.id, quantity: 2, [rate]: 100 }], auto_post: true }
  }
  const account = async (code: string) => (await findFirst('accounts', (row) => row.code === code)).id
  const rename =
    (list: string, name = 'name') =>
    async () =>
      callApi('PUT', `${list}/${(await findFirst(list)).id}`, { [name]: 'اسم جديد' })
  return {
    sales: {
      'a sale': async () => {
        const { id: customer_id } = await findFirst('customers')
        const sale = { customer_id, invoice_date: DAY, ...(await goods('unit_price')) }
        createdIds.sale = (await callApi('POST', 'sales-invoices', sale)).id
      },
      'a draft of a sale': async () => {
        const { id: customer_id } = await findFirst('customers')
        const draft = { customer_id, invoice_date: DAY, ...(await goods('unit_price')), auto_post: false }
        await callApi('POST', 'sales-invoices', draft)
      },
      'a receipt': () =>
        callApi('POST', 'payments', {
          type: 'CUSTOMER_RECEIPT',
          invoice_id: createdIds.sale,
          amount: 10,
          date: DAY,
        }),
      'a return': async () => {
        const { warehouse_id } = await goods('')
        const { lines } = await callApi<{ lines: Values[] }>('GET', `sales-invoices/${createdIds.sale}`)
        await callApi('POST', 'sales-returns', {
          original_invoice_id: createdIds.sale,
          return_date: DAY,
          warehouse_id,
          reason: 'تالف',
          auto_post: true,
          lines: lines.map(({ id }) => ({ original_line_id: id, loose_quantity: 1 })),
        })
      },
      'another name of a customer': rename('customers'),
    },
    purchasing: {
      'a purchase': async () => {
        const { id: supplier_id } = await findFirst('suppliers')
        await callApi('POST', 'purchase-invoices', {
          supplier_id,
          invoice_date: DAY,
          ...(await goods('unit_cost')),
        })
      },
      'another name of a supplier': rename('suppliers'),
    },
    inventory: {
      'a document of the stock': async () => {
        const { warehouse_id, items } = await goods('')
        const other = await findFirst('warehouses', ({ id }) => id !== warehouse_id)
        const { id } = await callApi('POST', 'warehouse-documents', {
          docType: 'TRANSFER',
          documentDate: DAY,
          sourceWarehouseId: warehouse_id,
          destinationWarehouseId: other.id,
          items: items.map(({ product_id }) => ({ productId: product_id, quantity: 1 })),
        })
        await callApi('POST', `warehouse-documents/${id}/post`, {})
      },
      'a transfer': async () => {
        const { warehouse_id, items } = await goods('')
        const other = await findFirst('warehouses', ({ id }) => id !== warehouse_id)
        await callApi('POST', 'stock-transfers', {
          product_id: items[0]?.product_id,
          quantity: 1,
          date: DAY,
          from_warehouse_id: warehouse_id,
          to_warehouse_id: other.id,
        })
      },
      'another name of a product': rename('products'),
      'another name of a warehouse': rename('warehouses'),
    },
    manufacturing: {
      'a move by hand': async () => {
        const { warehouse_id, items } = await goods('')
        const move = { type: 'IN', quantity: 3, productId: items[0]?.product_id, warehouseId: warehouse_id }
        await callApi('POST', 'stock-moves', { ...move, date: DAY })
      },
      'the start of a production order': async () => {
        createdIds.order = (await findFirst('production-orders', ({ status }) => status === 'DRAFT')).id
        await callApi('POST', `production-orders/${createdIds.order}/release`, {})
      },
      'materials for production': () =>
        callApi('POST', `production-orders/${createdIds.order}/issue-materials`, { date: DAY }),
      'finished goods': () =>
        callApi('POST', `production-orders/${createdIds.order}/receive-fg`, { date: DAY, quantity: 1 }),
      'another name of a bill': rename('boms'),
    },
    hr: {
      'another name of an employee': rename('employees', 'first_name'),
      'another name of a department': rename('departments'),
      'a day at work': async () => {
        const { id: employee_id } = await findFirst('employees')
        const hours = { check_in: '08:00', check_out: '16:00' }
        await callApi('POST', 'attendance', { employee_id, attendance_date: DAY, ...hours })
      },
    },
    users: {
      'a new user': () =>
        callApi('POST', 'users', {
          name: 'منى',
          username: 'mona',
          email: 'mona@example.com',
          password: PASSWORD,
        }),
    },
    auth: { 'a sign-in': signIn },
    settings: {
      'a new branch': () => callApi('POST', 'branches', { name: 'طنطا', code: 'B9' }),
    },
    accounting: {
      'an expense': () =>
        callApi('POST', 'expenses', { category: 'إيجار', description: 'إيجار', amount: 5, date: DAY }),
      'an entry': async () => {
        const lines = [
          { account_id: await account('121000'), debit: 5 },
          { account_id: await account('211000'), credit: 5 },
        ]
        await callApi('POST', 'journal-entries', { date: DAY, description: 'قيد', status: 'POSTED', lines })
      },
      'another name of an account': rename('accounts', 'name_ar'),
    },
  }
}

/** Actions after which every open page reloads, because they change what it has loaded at its start. */
const actionsForAllPages = ({ callApi, findFirst }: Client): Record<string, Action> => ({
  'another name of the company': () => callApi('PUT', 'profile', { name: 'النيل الجديدة' }),
  'other decimals': () => callApi('PUT', 'settings', { number_decimal_places: 3 }),
  'a closed period': async () => {
    const { id } = await findFirst('accounting-periods', ({ period_number }) => period_number === 12)
    await callApi('POST', `accounting-periods/${id}/close`, {})
  },
  'a new year': () =>
    callApi('POST', 'fiscal-years', { name: '2031', start_date: '2031-01-01', end_date: '2031-12-31' }),
  'a look at another year': async () =>
    callApi(
      'POST',
      `fiscal-years/${(await findFirst('fiscal-years', ({ name }) => name === '2031')).id}/view`,
      {},
    ),
  'the way back to the current year': () => callApi('POST', 'fiscal-years/clear-viewing', {}),
  'another active year': async () =>
    callApi(
      'POST',
      `fiscal-years/${(await findFirst('fiscal-years', ({ name }) => name === '2031')).id}/set-active`,
      {},
    ),
  'a password for sensitive operations': () =>
    callApi('POST', 'transaction-security', {
      enabled: true,
      newPassword: '2468',
      confirmPassword: '2468',
    }),
})

/**
 * Performs all actions, and returns those of which a page is not notified. `pathsOf` holds the paths below /api/ that
 * each screen requests, by route.
 */
export async function findMissedNotifications(
  server: TestServer,
  pathsOf: ReadonlyMap<string, ReadonlySet<string>>,
): Promise<string[]> {
  const read = async (paths: Iterable<string>) => {
    const texts = [...paths].map(async (path) => [path, JSON.stringify(await server.api('GET', path))])
    return Object.fromEntries(await Promise.all(texts)) as Record<string, string>
  }
  const client = clientOf(server)
  const events = await subscribeToEvents(server)
  const missed: string[] = []
  for (const [module, actions] of Object.entries(actionsByModule(client))) {
    // The other screens are notified of every action in this module.
    const screens = SCREENS.filter((screen) => !refreshTimingOf(screen, module))
    const requested = screens.flatMap(({ route }) => [...(pathsOf.get(route) ?? [])])
    // The others describe the server, not the company's data.
    const paths = new Set([SETTINGS, ...requested.filter((path) => path.startsWith('tenant/'))])
    let before = await read(paths)
    for (const [action, perform] of Object.entries(actions)) {
      await perform()
      await waitForValue(
        () => events.some((event) => event.module.toLowerCase() === module),
        true,
        `No event announces ${action}.`,
      )
      const after = await read(paths)
      const modules = [...new Set(events.splice(0).map((event) => event.module))]
      const changed = new Set([...paths].filter((path) => before[path] !== after[path]))
      before = after
      if (changed.has(SETTINGS)) missed.push(`Open pages keep their old settings after ${action}.`)
      for (const screen of screens) {
        const shown = changed.intersection(pathsOf.get(screen.route) ?? new Set())
        if (shown.size > 0 && !modules.some((one) => refreshTimingOf(screen, one)))
          missed.push(
            `${screen.route} is not notified of ${action} (${modules.join(', ')}), which changes ${[...shown].join(', ')}`,
          )
      }
    }
  }
  for (const [action, perform] of Object.entries(actionsForAllPages(client))) {
    await perform()
    await waitForValue(
      () => events.splice(0).some((event) => affectsEveryPage(event.action)),
      true,
      `No event announces ${action}.`,
    )
  }
  return missed
}
