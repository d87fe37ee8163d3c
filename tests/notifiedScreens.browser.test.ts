/**
 * Screens follow the work of other users: after each action, every screen that shows changed data must be
 * notified.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { affectsEveryPage, refreshTimingOf, SCREENS } from '../web/shell/screens.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { COMPANY, PASSWORD, startServer, tokenOf } from './harness.ts'
import { waitUntil } from './waiting.ts'
import { openWalker } from './walk.ts'

type Values = Record<string, unknown> & { id: string }

const DAY = '2026-03-20'

fillCompanyWithLongTexts()
const server = await startServer()

async function callApi<T = Values>(method: string, path: string, body?: object): Promise<T> {
  const answer = await server.api<T>(method, `tenant/${path}`, body)
  assert.ok(answer.success, `${method} ${path}: ${answer.message}`)
  return answer.data
}

const findFirst = async (list: string, matches: (row: Values) => unknown = () => true): Promise<Values> => {
  const row = (await callApi<Values[]>('GET', list)).find(matches)
  assert.ok(row, `There are no ${list}.`)
  return row
}

/** The tenant API paths that each screen requests, with all of its tabs. */
async function addressesOfScreens(): Promise<Map<string, Set<string>>> {
  const walker = await openWalker(server.url)
  let asked = new Set<string>()
  walker.page.on('request', (request) => {
    const [, path] = request.url().split('/api/tenant/')
    if (path && request.method() === 'GET') asked.add(path)
  })
  // This screen requests no data of its own, so all these requests belong to the frame.
  await walker.openApplication('#/settings/danger-zone')
  const ofFrame = asked

  const addresses = new Map<string, Set<string>>()
  for (const { route, tabs = [] } of SCREENS) {
    asked = new Set()
    const opened = new Set<string>()
    await walker.visitTabs(`#/${route}`, () => opened.add(new URL(walker.page.url()).hash))
    // Tabs without a button are opened by their address.
    const others = tabs.map((tab) => `#/${route}/${tab}`).filter((address) => !opened.has(address))
    for (const address of others) await walker.open(address)
    addresses.set(route, asked.difference(ofFrame))
  }
  await walker.page.context().close()
  return addresses
}

interface LiveEvent {
  module: string
  action: string
}

/** Subscribes to live events. The returned function gives the events since its previous call. */
async function subscribeToEvents(): Promise<() => Promise<LiveEvent[]>> {
  const receivedEvents: LiveEvent[] = []
  const stream = await fetch(`${server.url}/api/events/subscribe?token=${tokenOf()}`)
  const read = async () => {
    let text = ''
    for await (const part of stream.body?.pipeThrough(new TextDecoderStream()) ?? []) {
      const frames = (text + part).split('\n\n')
      text = frames.pop() ?? ''
      const events = frames.filter((frame) => frame.startsWith('data: ')).map((frame) => frame.slice(6))
      receivedEvents.push(
        ...events.map((event) => JSON.parse(event)).filter(({ type }) => type === 'RECORD_MUTATED'),
      )
    }
  }
  // The stream breaks off when the server ends.
  read().catch(() => {})
  return async () => {
    // Events arrive in order: once that of this sign-in has arrived, so have all earlier ones.
    const credentials = { username: `admin@${COMPANY}.example.com`, password: PASSWORD }
    await server.api('POST', 'auth/login', credentials, null)
    await waitUntil(() => receivedEvents.at(-1)?.action === 'LOGIN')
    return receivedEvents.splice(0)
  }
}

/**
 * An action for each module, with the request that a page would send. Some build on records of earlier
 * actions.
 */
function actionsOfAllModules(): Record<string, () => Promise<unknown>> {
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
    'a move by hand': async () => {
      const { warehouse_id, items } = await goods('')
      const move = { type: 'IN', quantity: 3, productId: items[0]?.product_id, warehouseId: warehouse_id }
      await callApi('POST', 'stock-moves', { ...move, date: DAY })
    },
    'a purchase': async () => {
      const { id: supplier_id } = await findFirst('suppliers')
      await callApi('POST', 'purchase-invoices', {
        supplier_id,
        invoice_date: DAY,
        ...(await goods('unit_cost')),
      })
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
    'an expense': () =>
      callApi('POST', 'expenses', { category: 'إيجار', description: 'إيجار', amount: 5, date: DAY }),
    'an entry': async () => {
      const lines = [
        { account_id: await account('121000'), debit: 5 },
        { account_id: await account('211000'), credit: 5 },
      ]
      await callApi('POST', 'journal-entries', { date: DAY, description: 'قيد', status: 'POSTED', lines })
    },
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
    'the start of a production order': async () => {
      createdIds.order = (await findFirst('production-orders', ({ status }) => status === 'DRAFT')).id
      await callApi('POST', `production-orders/${createdIds.order}/release`, {})
    },
    'materials for production': () =>
      callApi('POST', `production-orders/${createdIds.order}/issue-materials`, { date: DAY }),
    'finished goods': () =>
      callApi('POST', `production-orders/${createdIds.order}/receive-fg`, { date: DAY, quantity: 1 }),
    'another name of a product': rename('products'),
    'another name of a customer': rename('customers'),
    'another name of a supplier': rename('suppliers'),
    'another name of a warehouse': rename('warehouses'),
    'another name of an account': rename('accounts', 'name_ar'),
    'another name of a bill': rename('boms'),
    'another name of an employee': rename('employees', 'first_name'),
    'another name of a department': rename('departments'),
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
    'a day at work': async () => {
      const { id: employee_id } = await findFirst('employees')
      const hours = { check_in: '08:00', check_out: '16:00' }
      await callApi('POST', 'attendance', { employee_id, attendance_date: DAY, ...hours })
    },
    'a new user': () =>
      callApi('POST', 'users', {
        name: 'منى',
        username: 'mona',
        email: 'mona@example.com',
        password: PASSWORD,
      }),
    'a new branch': () => callApi('POST', 'branches', { name: 'طنطا', code: 'B9' }),
    'another name of the company': () => callApi('PUT', 'profile', { name: 'النيل الجديدة' }),
    'other decimals': () => callApi('PUT', 'settings', { number_decimal_places: 3 }),
    'a password for sensitive operations': () =>
      callApi('POST', 'transaction-security', {
        enabled: true,
        newPassword: '2468',
        confirmPassword: '2468',
      }),
    'another active year': async () =>
      callApi(
        'POST',
        `fiscal-years/${(await findFirst('fiscal-years', ({ name }) => name === '2031')).id}/set-active`,
        {},
      ),
  }
}

it('notifies every screen that shows data changed by an action', async () => {
  const screens = await addressesOfScreens()
  const addresses = [...screens.values()].reduce((all, some) => all.union(some))
  const read = async () => {
    const texts = [...addresses].map(async (address) => [
      address,
      JSON.stringify(await server.api('GET', `tenant/${address}`)),
    ])
    return Object.fromEntries(await Promise.all(texts)) as Record<string, string>
  }
  const readSettings = () => callApi<Values>('GET', 'settings')
  const eventsSinceLast = await subscribeToEvents()
  let before = await read()
  let settings = await readSettings()
  const missedNotifications: string[] = []
  for (const [action, perform] of Object.entries(actionsOfAllModules())) {
    await perform()
    const news = await eventsSinceLast()
    const modules = [...new Set(news.map(({ module }) => module))]
    const isForAll = news.some(({ action }) => affectsEveryPage(action))
    const after = await read()
    const nowSettings = await readSettings()
    if (!isForAll && !isDeepStrictEqual(nowSettings, settings))
      missedNotifications.push(`Open pages keep their old settings after ${action}.`)
    settings = nowSettings
    const changed = [...addresses].filter((one) => before[one] !== after[one])
    assert.notDeepEqual(changed, [], `No screen shows ${action}.`)
    for (const screen of SCREENS) {
      const shown = changed.filter((address) => screens.get(screen.route)?.has(address))
      if (shown.length > 0 && !isForAll && !modules.some((module) => refreshTimingOf(screen, module)))
        missedNotifications.push(
          `${screen.route} is not notified of ${action} (${modules.join(', ')}), which changes ${shown.join(', ')}`,
        )
    }
    before = after
  }
  assert.deepEqual(missedNotifications, [])
})
