/**
 * Determines which accounts of the tree are visible: those below expanded accounts, or the results of a
 * search.
 */
import { normalizeArabic } from '../../../../core/text.ts'
import { filterList, type SearchFields, type SearchMode } from '../../../engines/index.ts'
import type { AccountTreeNode } from './tree.ts'

export interface AccountTreeRow {
  node: AccountTreeNode
  /** 0 for a root. */
  depth: number
  isExpanded: boolean
  hasChildren: boolean
  isMatch: boolean
  /** Code and name of the parent, for search results. */
  parentContext: string | null
}

export interface VisibleTree {
  visible: AccountTreeRow[]
  totalMatches: number
  hasSearch: boolean
}

/** The fields in which the tree and the list of accounts search. */
export const ACCOUNT_SEARCH = { nameFields: ['name_ar', 'name_en', 'description'], codeFields: ['code'] }

/** A search shows its results with all their ancestors, whatever is expanded. */
export function flattenVisibleAccountTree(
  roots: readonly AccountTreeNode[],
  expanded: ReadonlySet<string> = new Set(),
  text = '',
  mode: SearchMode = 'all',
  searchFields: SearchFields = ACCOUNT_SEARCH,
): VisibleTree {
  const hasSearch = normalizeArabic(text) !== ''
  const found = new Set(hasSearch ? filterList(roots.flatMap(branch), { text, mode }, searchFields) : [])
  const above = new Set<AccountTreeNode>()
  const leadsToMatch = (node: AccountTreeNode): boolean => {
    // `filter` visits all children, whereas `some` would stop at the first match.
    if (node.children.filter(leadsToMatch).length > 0) above.add(node)
    return found.has(node) || above.has(node)
  }
  if (hasSearch) roots.forEach(leadsToMatch)

  const visible: AccountTreeRow[] = []
  const show = (node: AccountTreeNode, depth: number): void => {
    const isMatch = found.has(node)
    if (hasSearch && !isMatch && !above.has(node)) return
    const hasChildren = node.children.length > 0
    const isExpanded = hasSearch ? above.has(node) || (isMatch && hasChildren) : expanded.has(node.id)
    visible.push({
      node,
      depth,
      isExpanded,
      hasChildren,
      isMatch,
      parentContext: isMatch ? parentOf(node) : null,
    })
    if (isExpanded) for (const child of node.children) show(child, depth + 1)
  }
  for (const root of roots) show(root, 0)
  return { visible, totalMatches: found.size, hasSearch }
}

/** An account with all its descendants. */
export function branch(node: AccountTreeNode): AccountTreeNode[] {
  return [node, ...node.children.flatMap(branch)]
}

function parentOf({ _parentAccount: parent }: AccountTreeNode): string | null {
  return parent ? `${parent.code} - ${parent.name_ar}` : null
}
