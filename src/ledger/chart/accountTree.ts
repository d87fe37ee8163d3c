export interface Placed {
  id: string
  parent_id: string | null
}

/**
 * Accounts by parent and children. Stored parents may form a loop, so every walk visits an account only once.
 */
export class AccountTree<Account extends Placed> {
  readonly #accounts: readonly Account[]
  readonly #byId: ReadonlyMap<string, Account>
  #children: ReadonlyMap<string | null, Account[]> | undefined

  constructor(accounts: readonly Account[]) {
    this.#accounts = accounts
    this.#byId = new Map(accounts.map((account) => [account.id, account]))
  }

  get tops(): Account[] {
    return this.#accounts.filter((account) => !this.parent(account))
  }

  get(id: string | null): Account | undefined {
    return id === null ? undefined : this.#byId.get(id)
  }

  parent({ parent_id }: Account): Account | undefined {
    return this.get(parent_id)
  }

  children({ id }: Account): Account[] {
    this.#children ??= Map.groupBy(this.#accounts, ({ parent_id }) => parent_id)
    return this.#children.get(id) ?? []
  }

  /** The account and all its descendants, nearest first. */
  branch(account: Account): Set<Account> {
    const met = new Set([this.get(account.id) ?? account])
    for (const one of met) for (const child of this.children(one)) met.add(child)
    return met
  }

  /** The account and all its ancestors, up to the root. */
  path(account: Account): Set<Account> {
    const met = new Set<Account>()
    let one = this.get(account.id)
    while (one && !met.has(one)) {
      met.add(one)
      one = this.parent(one)
    }
    return met
  }

  isLooped(account: Account): boolean {
    const last = [...this.path(account)].at(-1)
    return last !== undefined && this.parent(last) !== undefined
  }
}
