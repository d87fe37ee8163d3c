import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Page, Route } from 'playwright-core'
import type { DashboardPayload } from '../../../src/dashboard/dashboard.ts'
import type { MonthlyAnalytics } from '../../../src/dashboard/monthlyAnalytics.ts'
import { db } from '../../../src/db/connections.ts'
import { insertRow } from '../../../src/db/rows.ts'
import { addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { ADMIN, CLERK, COMPANY, openPage, startServer, TODAY } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

insertRow('sales_invoices', {
  id: 'inv',
  company_id: COMPANY,
  invoice_number: 'INV-1',
  invoice_date: TODAY,
  status: 'POSTED',
  total_amount: 1140,
})

const server = await startServer()
const PAYLOAD = '**/api/tenant/dashboard'
const MONTHS = '**/api/tenant/dashboard/monthly-analytics*'

/** Global in the page. */
declare const erpModules: object

let page: Page

/** Opens the start screen with changed answers from the server. */
async function open(changes: Record<string, (route: Route) => unknown> = {}, userId = ADMIN): Promise<void> {
  page = await openPage(`${server.url}/locales/ar.json`, userId)
  for (const [address, change] of Object.entries(changes)) await page.route(address, change)
  await page.goto(`${server.url}/app`)
}

/** Requests the real answer and changes its data. */
const altered =
  <T>(change: (data: T) => void) =>
  async (route: Route) => {
    const answer = await (await route.fetch()).json()
    change(answer.data)
    await route.fulfill({ json: answer })
  }

const widget = (title: string) => page.locator('.widget', { hasText: title })
const titles = () => page.locator('.widget h3').allTextContents()
const chart = () => page.locator('#dashboard-analytics-card')

it('shows a dash instead of zero for a figure that failed', async () => {
  await open({
    [PAYLOAD]: altered<DashboardPayload>(({ widgets }) => {
      for (const one of widgets) {
        if (one.id === 'accounting_cash_on_hand') one.data = { value: 0, error: 'تعذر حساب هذا المؤشر.' }
        if (one.id === 'accounting_bank_balances') one.data.value = -588478.2
      }
    }),
  })
  await widget('إيرادات المبيعات').getByText('1,140.00').waitFor()
  await waitForValue(
    async () => (await widget('النقدية بالصناديق').innerText()).replace(/\s+/g, ' '),
    / - تعذر تحميل بيانات المؤشر$/,
  )
  await waitForValue(() => widget('الأرصدة البنكية').locator('.text-danger').innerText(), 'EGP −588,478.20')
  await chart().getByText('1 فاتورة مبيعات').waitFor()
})

it('fills all rows of widgets in common columns at every number and window width', async () => {
  let count = 1
  await open({
    [PAYLOAD]: altered<DashboardPayload>((data) => {
      data.widgets = Array(4).fill(data.widgets).flat().slice(0, count)
    }),
  })
  for (count of [1, 5, 7, 12, 13]) {
    await page.reload()
    await waitForValue(() => page.locator('.widget').count(), count)
    for (const width of [390, 768, 1024, 1366, 1920, 2560]) {
      await page.setViewportSize({ width, height: 860 })
      const { columns, widest, ends } = await page.locator('.widgets').evaluate((sheet) => {
        const tiles = [...sheet.children].map((tile) => tile.getBoundingClientRect())
        const rows = Object.values(Object.groupBy(tiles, ({ top }) => Math.round(top))) as DOMRect[][]
        return {
          columns: new Set(tiles.map(({ left }) => Math.round(left))).size,
          widest: Math.max(...rows.map((row) => row.length)),
          ends: new Set(rows.map((row) => Math.round(Math.min(...row.map(({ left }) => left))))).size,
        }
      })
      assert.deepEqual({ columns, ends }, { columns: widest, ends: 1 }, `${count} at ${width}`)
    }
  }
})

it('names the year of the figures, and warns while another year is viewed', async () => {
  const year = 2026
  const last = 2025
  const add = (of: number, facts: object) => addYear(of, { name: `السنة المالية ${of}`, ...facts })
  add(year, { is_active: 1 })
  add(last, { is_closed: 1 })
  await open()
  await page.locator('.widgets-year', { hasText: `السنة المالية ${year}` }).waitFor()
  await page.getByText('لم يُسجَّل القيد الافتتاحي لهذه السنة بعد').waitFor()
  const warning = page.getByText(`وليست أرقام السنة التي تعمل بها المنشأة (السنة المالية ${year})`)
  await waitForValue(() => warning.count(), 0)

  await server.api('POST', `tenant/fiscal-years/fy_${last}/view`)
  await page.reload()
  await warning.waitFor()
  await page.locator('.widgets-year', { hasText: `السنة المالية ${last}` }).waitFor()
  clearCalendar()
})

it('links to the company settings if invoice data is missing', async () => {
  await open()
  await page.getByText('يرجى استكمال إعداد بيانات الشركة.').waitFor()
  await page.locator('a[href="#/settings/company"]', { hasText: 'استكمال' }).first().click()
  await page.getByRole('heading', { name: 'إعدادات الشركة والملف التجاري' }).waitFor()
})

it('shows an error without an answer, and retries', async () => {
  await open({ [PAYLOAD]: (route) => route.abort() })
  const failure = page.locator('.dashboard-top .status-card[data-state=failed]')
  await failure.waitFor()
  await waitForValue(() => page.locator('.widgets, .counts, .no-widgets').count(), 0)
  await chart().getByText('1 فاتورة مبيعات').waitFor()

  // Answers only after the click. The page also retries by itself, which would remove the button.
  const clicked = Promise.withResolvers<void>()
  await page.route(PAYLOAD, (route) => clicked.promise.then(() => route.continue()))
  const asked = page.waitForRequest(PAYLOAD)
  await failure.getByRole('button').click()
  await asked
  clicked.resolve()
  await page.getByText('فواتير المبيعات:').waitFor()
})

it('does not request the chart without the right, so that no refusal is logged', async () => {
  await open({}, CLERK)
  await page.locator('#dashboard-audit-container :is(table, [data-state=empty])').waitFor()
  await waitForValue(() => chart().isVisible(), false)
  assert.equal(
    db.get('SELECT 1 FROM audit_logs WHERE user_id = ? AND module = ?', CLERK, 'SECURITY'),
    undefined,
  )
})

it('draws another metric from the cache, and keeps the last of two chosen periods', async () => {
  const asked: string[] = []
  const answer = altered<MonthlyAnalytics>((data) => {
    data.periodLabel = `الفترة ${data.period}`
  })
  await open({
    [MONTHS]: (route) => {
      const period = new URL(route.request().url()).searchParams.get('period') ?? ''
      asked.push(period)
      // This request is never answered.
      return period === '12m' ? undefined : answer(route)
    },
  })
  await chart().getByText('إجمالي المشتريات (الفترة 6m)').waitFor()
  await page.locator('#dashboard-analytics-metric').selectOption('sales_expenses')
  await chart().getByText('إجمالي المصروفات (الفترة 6m)').waitFor()
  assert.deepEqual(asked, ['6m'])

  const ended = page.waitForEvent('requestfailed', (request) => request.url().includes('period=12m'))
  for (const period of ['12m', 'fy']) await page.locator('#dashboard-analytics-period').selectOption(period)
  await chart().getByText('إجمالي المصروفات (الفترة fy)').waitFor()
  await ended
  await page.evaluate(() => new Promise(requestAnimationFrame))
  await waitForValue(() => chart().getByText('الفترة 12m').count(), 0)

  await chart().locator('.month').last().hover()
  await waitForValue(() => page.locator('#dashboard-analytics-tooltip').isVisible(), true)
  await page.getByRole('heading', { name: /مرحباً/ }).hover()
  await waitForValue(() => page.locator('#dashboard-analytics-tooltip').isVisible(), false)
})

it('lets users arrange widgets, and restores the default layout', async () => {
  await open()
  const customise = () => page.getByRole('button', { name: 'تخصيص المؤشرات' }).first().click()
  await widget('إيرادات المبيعات').waitFor()
  const usual = await titles()

  await customise()
  await page.locator('#pref-vis-sales_revenue').uncheck()
  await page.locator('#pref-order-manufacturing_wip_balance').fill('-5.7')
  await page.getByText('حفظ التفضيلات').click()
  await page.getByText('تم حفظ تفضيلات لوحة التحكم بنجاح.').waitFor()
  await widget('إيرادات المبيعات').waitFor({ state: 'detached' })
  await waitForValue(titles, [usual.at(-1), ...usual.slice(1, -1)])
  const saved = 'SELECT sort_order FROM user_dashboard_preferences WHERE widget_id = ?'
  assert.deepEqual(db.get(saved, 'manufacturing_wip_balance'), { sort_order: -5 })

  await customise()
  const reset = page.getByText('استعادة الترتيب الافتراضي')
  page.once('dialog', (question) => question.dismiss())
  await reset.click()
  await waitForValue(() => page.locator('#pref-vis-sales_revenue').isChecked(), false)
  page.once('dialog', (question) => question.accept())
  await reset.click()
  await widget('إيرادات المبيعات').waitFor()
  await waitForValue(titles, usual)
})
