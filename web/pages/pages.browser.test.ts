import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openPage, startServer } from '../../tests/harness.ts'

const { url } = await startServer({ NODE_ENV: 'development' })

test('the first page tells whether the server runs, and asks again on request', async () => {
  const page = await openPage(url)
  const retry = page.getByRole('button', { name: 'إعادة المحاولة' })
  await page.getByText('الخادم يعمل').waitFor()
  await page.getByText(/توقيت الخادم: \d+ .+ \d{4} — \d\d:\d\d/).waitFor()
  assert.equal(await retry.isVisible(), false)

  await page.route('**/api/health', (route) => route.abort())
  await page.reload()
  await page.getByText('الخادم لا يستجيب').waitFor()

  await page.unroute('**/api/health')
  await retry.click()
  await page.getByText('الخادم يعمل').waitFor()
  assert.equal(await retry.isVisible(), false)
})

test('the reference page draws all its samples, and none is wider than the page', async () => {
  const page = await openPage(url)
  const faults: string[] = []
  page.on('pageerror', (error) => faults.push(error.message))
  page.on('response', (response) => {
    if (!response.ok()) faults.push(`${response.status()} ${response.url()}`)
  })
  for (const width of [1366, 390]) {
    await page.setViewportSize({ width, height: 860 })
    await page.goto(`${url}/kit`, { waitUntil: 'networkidle' })
    const { empty, excess } = await page.evaluate(() => ({
      empty: [...document.querySelectorAll('.sections [id]:not(iframe, input, textarea, .picker-list)')]
        .filter(({ childNodes }) => childNodes.length === 0)
        .map(({ id }) => id),
      excess: document.documentElement.scrollWidth - document.documentElement.clientWidth,
    }))
    assert.deepEqual({ faults, empty, excess }, { faults: [], empty: [], excess: 0 })
  }
})
