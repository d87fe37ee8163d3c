/** The accounts that a line can use, with their balances on the day of the entry. */
import type { AccountWithBalance } from '../../../../src/ledger/chart/accountList.ts'
import { moneyText } from '../../../engines/index.ts'
import { badge, type Tone } from '../../../frame/index.ts'
import { type Answer, accepted, callApi, type Html, latest, refused } from '../../../kit/index.ts'

type Accounts = readonly AccountWithBalance[]

export class PostingAccounts {
  /**
   * The accounts that pickers offer. Pickers wait only for the first request, so that later ones do not hold
   * up a fast typist.
   */
  offered: Promise<Answer<Accounts>> = Promise.resolve(refused('لم تُحمَّل الحسابات بعد.'))
  #byId: ReadonlyMap<string, AccountWithBalance> = new Map()

  find(id: string): AccountWithBalance | undefined {
    return this.#byId.get(id)
  }

  /** Loads the balances of a day. The previous ones stay until then, and if the request fails. */
  async loadBalancesOf(day: string): Promise<void> {
    const isLatest = latest(this)
    const previous = this.offered
    const isFirst = this.#byId.size === 0
    const request = load(day).then(async (answer) => {
      // Overtaken by a later day: pickers that wait for this request get the later accounts.
      if (!isLatest()) return this.offered
      return answer.ok || isFirst ? answer : previous
    })
    if (isFirst) this.offered = request
    const answer = await request
    if (!answer.ok || !isLatest()) return
    this.offered = request
    this.#byId = new Map(answer.data.map((account) => [account.id, account]))
  }
}

async function load(day: string): Promise<Answer<Accounts>> {
  const answer = await callApi<Accounts>('GET', `tenant/accounts?as_of=${encodeURIComponent(day)}`)
  return answer.ok ? accepted(answer.data.filter(takesEntries).sort(byCode)) : answer
}

const takesEntries = ({ is_posting, is_parent, is_active }: AccountWithBalance): boolean =>
  is_posting !== 0 && is_parent !== 1 && is_active !== 0

/** Compares codes as numbers, so that 112 comes before 1101. */
const { compare } = new Intl.Collator('en', { numeric: true })
const byCode = (a: AccountWithBalance, b: AccountWithBalance): number => compare(a.code, b.code)

const SIDES: Readonly<Record<AccountWithBalance['balance_nature'], { name: string; tone?: Tone }>> = {
  DEBIT: { name: 'مدين:', tone: 'success' },
  CREDIT: { name: 'دائن:', tone: 'danger' },
  ZERO: { name: 'متزن' },
}

export function balanceBadge({ balance_nature, current_balance }: AccountWithBalance): Html {
  const { name, tone } = SIDES[balance_nature]
  const amount = moneyText(current_balance)
  return badge(`${name} ${balance_nature === 'ZERO' ? `(${amount})` : amount}`, tone)
}
