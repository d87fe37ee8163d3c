/**
 * The tabs of the database screen. All panes stay in the page, so that results are kept when the user switches tabs.
 */
import { act, type Html, html } from '../../../kit/index.ts'
import { replaceFragment } from '../../../shell/router.ts'
import { loadStatus } from './status.ts'

const TABS = {
  status: 'حالة قاعدة البيانات',
  backup: 'إنشاء نسخة احتياطية',
  restore: 'استعادة نسخة احتياطية',
  migration: 'نقل موقع البيانات',
}

export type DatabaseTab = keyof typeof TABS

const names = Object.keys(TABS) as DatabaseTab[]

export const isTab = (name: string): name is DatabaseTab => Object.hasOwn(TABS, name)

export const tabbedView = (
  panes: Record<DatabaseTab, Html>,
): Html => html`<div class="screen" id="database-tabs" data-tab="">
  <div class="tabs" role="tablist">${names.map(
    (name) =>
      html`<button type="button" class="tab" role="tab" id="tab-btn-${name}" aria-controls="db-pane-${name}" ${act('click', switchUnifiedDatabaseTab, name)}>${TABS[name]}</button>`,
  )}</div>
  ${names.map((name) => html`<div id="db-pane-${name}" role="tabpanel" aria-labelledby="tab-btn-${name}" hidden>${panes[name]}</div>`)}
</div>`

/** Replaces the address without a history entry: going back would redraw the screen and lose a result. */
export function switchUnifiedDatabaseTab(tab: DatabaseTab): void {
  const view = document.getElementById('database-tabs')
  if (!view) return
  view.dataset.tab = tab
  for (const name of names) {
    const button = document.getElementById(`tab-btn-${name}`)
    const pane = document.getElementById(`db-pane-${name}`)
    if (button) button.ariaSelected = String(name === tab)
    if (pane) pane.hidden = name !== tab
  }
  replaceFragment(`settings/database/${tab}`)
  if (tab === 'status') void loadStatus()
}
