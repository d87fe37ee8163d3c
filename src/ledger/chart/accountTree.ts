export interface TreeNode {
  id: string
  parent_id: string | null
}

/**
 * Accounts by parent and children. Stored parents may form a loop, so every walk visits an account only once.
 */
export class AccountTree<Account extends TreeNode> {
  readonly #accounts: readonly Account[]
  readonly #byId: ReadonlyMap<string, Account>
  #children: ReadonlyMap<string | null, Account[]> | undefined

  constructor(accounts: readonly Account[]) {
    this.#accounts = accounts
    this.#byId = new Map(accounts.map((account) => [account.id, account]))
  }

  get roots(): Account[] {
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
    const visited = new Set([this.get(account.id) ?? account])
    for (const one of visited) for (const child of this.children(one)) visited.add(child)
    return visited
  }

  /** The account and all its ancestors, up to the root. */
  path(account: Account): Set<Account> {
    const visited = new Set<Account>()
    let one = this.get(account.id)
    while (one && !visited.has(one)) {
      visited.add(one)
      one = this.parent(one)
    }
    return visited
  }

  isLooped(account: Account): boolean {
    const last = [...this.path(account)].at(-1)
    return last !== undefined && this.parent(last) !== undefined
  }
}
