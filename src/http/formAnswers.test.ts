import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { ADMIN, CLERK, COMPANY, ctxOf, PLATFORM_ADMIN } from '../../tests/harness.ts'
import { centralDb, db } from '../db/connections.ts'
import type { Ctx } from './context.ts'
import { type EndpointOptions, endpoint } from './endpoint.ts'
import { Refusal } from './refusal.ts'

interface Note {
  text: string
}

const notes = () => db.all<Note>('SELECT text FROM notes').map(({ text }) => text)
const write = (text: unknown) => db.run('INSERT INTO notes (text) VALUES (?)', String(text))

/** Sends a form to a service and returns the status and the body of the response. */
async function send(
  service: (ctx: Ctx) => unknown,
  {
    key = 'k1',
    text = 'قيد',
    userId = ADMIN,
    age = 0,
    isUnchanged = false,
    ...options
  }: Partial<Sent> & EndpointOptions<unknown> = {},
) {
  const ctx = Object.assign(ctxOf(userId, { text }), { isUnchanged, readRecord: () => 'stored' })
  Object.assign(ctx.req.headers, { 'x-form-key': key, 'x-form-age': String(age) })
  let answer = ''
  ctx.res.end = ((chunk?: string) => {
    answer = chunk ?? ''
    return ctx.res
  }) as typeof ctx.res.end
  await endpoint(service, { missing: 'لا شيء.', ...options })(ctx)
  return { status: ctx.res.statusCode, ...JSON.parse(answer) }
}

interface Sent {
  key: string
  text: string
  userId: string
  /** How long the form had been open, in milliseconds. */
  age: number
  /** Whether the page reports that the form equals the stored record. */
  isUnchanged: boolean
}

db.exec('CREATE TABLE notes (text TEXT UNIQUE)')

beforeEach(() => db.exec('DELETE FROM notes; DELETE FROM form_answers;'))

/** Writes a row in a transaction, as services do. Its result is different on each run. */
const save = ({ body }: Ctx) => {
  db.transaction(() => write(`${body.text} ${notes().length}`))
  return { number: notes().length, time: performance.now() }
}

describe('a form whose response was lost', () => {
  it('gets the first response when it is sent again, and writes nothing', async () => {
    const waiting = async (ctx: Ctx) => {
      await new Promise((resolve) => setTimeout(resolve))
      return save(ctx)
    }
    for (const [key, service, options] of [
      ['at once', save, { status: 201, message: 'تم.' }],
      ['later', waiting, {}],
      ['whole file', save, { onWholeFile: true }],
    ] as const) {
      const before = notes().length
      // The second request arrives while the first one is being processed.
      const [first, second] = await Promise.all([
        send(service, { key, ...options }),
        send(service, { key, ...options }),
      ])
      assert.equal(first.success, true)
      assert.deepEqual([second, await send(service, { key, ...options })], [first, first])
      assert.equal(notes().length, before + 1, key)
    }
  })

  it('is refused if its content has changed, and other forms and users are not affected', async () => {
    await send(save)
    const changed = await send(save, { text: 'قيد آخر' })
    assert.deepEqual([changed.status, changed.code, notes().length], [409, 'FORM_CHANGED', 1])
    await send(save, { key: 'k2' })
    await send(save, { userId: CLERK })
    assert.equal(notes().length, 3)
  })

  it('is refused if its user undoes the changes before sending it again', async () => {
    const asStored = { text: 'كما كان', isUnchanged: true }
    assert.equal((await send(save, asStored)).data, 'stored')
    await send(save)
    const takenBack = await send(save, asStored)
    assert.deepEqual([takenBack.status, takenBack.code, notes().length], [409, 'FORM_CHANGED', 1])
  })

  it('is processed if the first attempt has not succeeded', async () => {
    const refuse = () => {
      write('محاولة')
      db.transaction(() => {
        write('نصف')
        throw new Refusal('الفترة مغلقة.')
      })
    }
    assert.equal((await send(refuse, { key: 'refused' })).message, 'الفترة مغلقة.')
    assert.deepEqual(notes(), ['محاولة'])
    const fail = () => {
      db.transaction(() => write('نصف'))
      throw new Error('defect')
    }
    assert.equal((await send(fail)).status, 500)
    assert.equal((await send(() => null)).status, 404)
    assert.deepEqual(notes(), ['محاولة'])
    assert.equal((await send(save, { text: 'مصحح' })).success, true)
  })

  it('is refused again if the first attempt was refused, unless its content has changed since', async () => {
    let tries = 0
    const failing = ({ body }: Ctx) => {
      tries++
      if (body.text === 'عطل') throw new Error('defect')
      throw new Refusal('الرصيد غير كافٍ.')
    }
    const failingLate = async (ctx: Ctx) => {
      await new Promise((resolve) => setTimeout(resolve))
      failing(ctx)
    }
    for (const [key, service] of Object.entries({ atOnce: failing, late: failingLate })) {
      tries = 0
      const answers = await Promise.all([send(service, { key, age: 9 }), send(service, { key, age: 9 })])
      // The first attempt would succeed by now. It arrives late, once unchanged and once with older content.
      const overtaken = [await send(save, { key }), await send(save, { key, text: 'قبل التعديل', age: 5 })]
      for (const { message } of [...answers, ...overtaken]) assert.equal(message, 'الرصيد غير كافٍ.')
      assert.deepEqual([tries, notes()], [1, []])
      for (const text of ['مصحح', 'عطل', 'عطل']) await send(service, { key, text, age: 10 })
      assert.equal(tries, 4)
    }
  })

  it('can catch errors of single transactions', async () => {
    const importRows = () => {
      for (const text of ['أ', 'أ', 'ب'])
        try {
          db.transaction(() => write(text))
        } catch {
          // The row exists already.
        }
      return notes()
    }
    assert.deepEqual((await send(importRows)).data, ['أ', 'ب'])
  })

  it('has its response stored encrypted, in the database of its data', async () => {
    await send(() => ({ password: 'سر-مؤقت' }))
    const row = db.get<{ answer: Buffer; company_id: string }>('SELECT * FROM form_answers')
    assert.equal(row?.company_id, COMPANY)
    assert.ok(!row?.answer.includes('سر-مؤقت'))
    await send(save, { userId: PLATFORM_ADMIN })
    assert.ok(centralDb.get('SELECT 1 FROM form_answers WHERE user_id = ?', PLATFORM_ADMIN))
  })

  it("is recognised for a month of running time, independent of the clock, and its record's number is reported", async (t) => {
    const addExpense = (ctx: Ctx) => ({ id: 'exp_1', expense_number: 'EXP-0007', ...save(ctx) })
    const sendExpense = (text?: string) => send(addExpense, { key: 'expense', text, status: 201 })
    let days = 0
    const begun = performance.now()
    t.mock.method(performance, 'now', () => begun + days * 86_400_000)
    const first = await sendExpense()

    // As if the clock had been corrected from 2010 to today.
    db.run("UPDATE form_answers SET created_at = '2010-01-01 00:00:00'")
    await send(save, { key: 'soon' })
    assert.deepEqual(await sendExpense(), first)

    for (days of [1, 3, 30]) await send(save, { key: `day ${days}` })
    assert.equal(db.all("SELECT id FROM form_answers WHERE answer <> x''").length, 1)
    for (const text of [undefined, 'مصحح']) {
      const again = await sendExpense(text)
      assert.deepEqual([again.status, again.code], [409, 'FORM_CHANGED'])
      assert.match(again.message, /حُفظ هذا النموذج من قبل برقم \u2066EXP-0007\u2069/)
    }
    assert.equal(notes().length, 5)

    days = 32
    await send(save, { key: 'next month' })
    assert.equal((await sendExpense()).status, 201)
  })
})

describe('a refused form', () => {
  const requests: WeakRef<Ctx>[] = []
  const refuse = (ctx: Ctx) => {
    requests.push(new WeakRef(ctx))
    throw new Refusal('الرصيد غير كافٍ.')
  }

  it('does not keep its request in memory', async () => {
    for (let i = 0; i < 10; i++) await send(refuse, { key: `early ${i}` })
    await new Promise((resolve) => setTimeout(resolve))
    setFlagsFromString('--expose-gc')
    runInNewContext('gc')()
    // The last request may still be referenced from the stack.
    assert.ok(requests.filter((request) => request.deref()).length <= 1)
  })

  it('is not remembered if its refusal is very long', async () => {
    for (const length of [1, 1_000_000]) {
      const quote = () => {
        throw new Refusal(`نوع السند غير صالح (${'x'.repeat(length)}).`)
      }
      await send(quote, { key: `quoted ${length}` })
      assert.equal((await send(save, { key: `quoted ${length}` })).success, length > 1)
    }
  })

  it('is remembered unless its user has many later ones', async () => {
    await send(refuse, { key: 'of a colleague', userId: CLERK })
    for (let i = 0; i <= 100; i++) await send(refuse, { key: `form ${i}` })
    assert.equal((await send(save, { key: 'form 0' })).success, true)
    assert.equal((await send(save, { key: 'form 1' })).success, false)
    assert.equal((await send(save, { key: 'of a colleague', userId: CLERK })).success, false)
  })
})
