/** What places an account in the tree. */
export interface Placed {
  id: string
  parent_id: string | null
}

/** Accounts by their place. Stored links may form a loop; every walk meets an account only once. */
export class AccountTree<Account extends Placed> {
  readonly #accounts: readonly Account[]
  readonly #byId: ReadonlyMap<string, Account>
  #children: ReadonlyMap<string | null, Account[]> | undefined

  constructor(accounts: readonly Account[]) {
    this.#accounts = accounts
    this.#byId = new Map(accounts.map((account) => [account.id, account]))
  }

  /** The accounts that hang below none. */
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

  /** An account and all that hangs below it, the nearest first. */
  branch(account: Account): Set<Account> {
    const met = new Set([this.get(account.id) ?? account])
    for (const one of met) for (const child of this.children(one)) met.add(child)
    return met
  }

  /** An account and all that it hangs below, up to the top. */
  path(account: Account): Set<Account> {
    const met = new Set<Account>()
    let one = this.get(account.id)
    while (one && !met.has(one)) {
      met.add(one)
      one = this.parent(one)
    }
    return met
  }

  /** Whether the way up from an account comes back to where it was. */
  isLooped(account: Account): boolean {
    const last = [...this.path(account)].at(-1)
    return last !== undefined && this.parent(last) !== undefined
  }
}
