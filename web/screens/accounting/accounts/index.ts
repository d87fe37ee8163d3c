/** The chart of accounts as a tree, and its dialogs. */
import { moduleData, updateModuleTable } from '../../../frame/index.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'
import './accountForm.ts'
import './deletion.ts'
import './merging.ts'
import { getAccountNature, getAccountStatement, getAccountTypeDisplay } from './display.ts'
import { buildAccountTree, type ChartAccount } from './tree.ts'
import { branch, flattenVisibleAccountTree } from './visible.ts'

declare module '../../../kit/act.ts' {
  interface ErpModules {
    /** Ids of the expanded accounts, until the page is reloaded. */
    _expandedAccountIds?: Set<string>
  }
}

const expandedIds = (): Set<string> => {
  erpModules._expandedAccountIds ??= new Set()
  return erpModules._expandedAccountIds
}

function toggleAccountTreeNode(id: string): Promise<void> {
  if (!expandedIds().delete(id)) expandedIds().add(id)
  return updateModuleTable('accounts')
}

function expandAllAccountTreeNodes(): Promise<void> {
  const nodes = buildAccountTree(moduleData.accounts as readonly ChartAccount[] | undefined).flatMap(branch)
  for (const { id, children } of nodes) if (children.length > 0) expandedIds().add(id)
  return updateModuleTable('accounts')
}

function collapseAllAccountTreeNodes(): Promise<void> {
  expandedIds().clear()
  return updateModuleTable('accounts')
}

export const members = addMembers({
  getAccountNature,
  getAccountStatement,
  getAccountTypeDisplay,
  buildAccountTree,
  flattenVisibleAccountTree,
  toggleAccountTreeNode,
  expandAllAccountTreeNodes,
  collapseAllAccountTreeNodes,
})
