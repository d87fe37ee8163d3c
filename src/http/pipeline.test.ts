/*
 * Passes requests through handleApiRequest to a route that does nothing, then reads the time zone
 * and date left in the context. Without a session, what the client sent or the defaults apply;
 * with a signed-in clerk, the zone of the company takes over. The clock is mocked at a moment when
 * the date differs between zones, so a date computed in the wrong zone is noticed.
 */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { getLocalDateString } from '../../core/dates.ts'
import { CLERK, COMPANY, ctxOf, tokenOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { Ctx } from './context.ts'
import { handleApiRequest } from './pipeline.ts'
import { route } from './routes.ts'

/** The time zone and date that a request gets. */
async function timeOf(headers: Record<string, string>, query = '', body = {}): Promise<string> {
  const { req, res } = ctxOf()
  Object.assign(req, { method: 'GET', headers })
  const ctx = new Ctx({ req, res, path: '/api/x', query: new URLSearchParams(query), body })
  await handleApiRequest([{ prefix: '/api/', routes: [route('GET', 'x', [], () => {})] }], ctx)
  return `${ctx.clientTimezone} ${ctx.clientLocalDate}`
}

describe('the time zone and date of a request', () => {
  // At this time it is still February 28 in Cairo and already March 1 in Auckland.
  const now = Date.parse('2026-02-28T15:00:00Z')
  const zone = (name: string) => ({ 'x-client-timezone': name })
  const date = (day: string) => ({ 'x-client-local-date': day })
  const user = () => ({ authorization: `Bearer ${tokenOf(CLERK)}` })

  it('are those sent by the client if they are valid', async (t) => {
    t.mock.timers.enable({ apis: ['Date'], now })
    // Computed after the clock is mocked and without a zone, as the pipeline does when the client
    // sends none.
    const here = getLocalDateString()
    // Only the form of a date is tested: 2026-13-45 passes, while 2026-1-5 lacks digits and is
    // replaced by the current date.
    for (const [headers, expected] of [
      [{}, `Africa/Cairo ${here}`],
      [zone('New Zealand Standard Time'), 'Pacific/Auckland 2026-03-01'],
      [date('2026-13-45'), 'Africa/Cairo 2026-13-45'],
      [date('2026-1-5'), `Africa/Cairo ${here}`],
    ] as const)
      assert.equal(await timeOf(headers), expected)
    const query = 'clientTimezone=Asia/Tokyo&clientLocalDate=2026-05-05'
    // The header wins over the query for the zone, and the date, which has no header, still comes
    // from the query.
    assert.equal(await timeOf(zone('Asia/Riyadh'), query), 'Asia/Riyadh 2026-05-05')
    assert.equal(await timeOf({}, '', { clientLocalDate: '2026-06-06' }), 'Africa/Cairo 2026-06-06')
  })

  it('are those of the company for its users, unless the client is in the same time zone', async (t) => {
    db.run("UPDATE companies SET timezone = 'New Zealand Standard Time' WHERE id = ?", COMPANY)
    const headers = user()
    t.mock.timers.enable({ apis: ['Date'], now })
    const sent = { ...headers, ...date('2026-02-27') }
    assert.equal(await timeOf(headers), 'Pacific/Auckland 2026-03-01')
    // The zone sent differs from the company's, so the date sent with it is dropped.
    assert.equal(await timeOf({ ...sent, ...zone('Africa/Cairo') }), 'Pacific/Auckland 2026-03-01')
    // The company's Windows zone name is mapped before the comparison, so the zones are equal and
    // the client's date stays.
    assert.equal(await timeOf({ ...sent, ...zone('Pacific/Auckland') }), 'Pacific/Auckland 2026-02-27')
  })
})
