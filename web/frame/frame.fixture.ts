/** A workspace for the tests of the frame, which replaces the accounting screen. */
import { publishEngines } from '../engines/index.ts'
import { type Html, html, render } from '../kit/index.ts'
import '../screens/accounting/lists/index.ts'
import { openShell } from '../shell/index.ts'
import { erpModules } from '../shell/modules.ts'
import * as frame from './index.ts'

const listTab = (key: string, list: string, path: string): frame.TabSpec => ({
  key,
  label: key,
  list,
  path,
  empty: () => ({ title: `لا يوجد شيء في ${key}` }),
  failure: 'خطأ في تحميل القائمة:',
})

const workspace: frame.Workspace = {
  area: 'accounting-tab-content',
  switchTab: 'switchAccTab',
  tabs: [
    listTab('entries', 'journal_entries', 'journal-entries'),
    listTab('opening', 'opening_journal_entries', 'opening-entries'),
    listTab('accounts', 'accounts', 'chart-of-accounts'),
    { ...listTab('expenses', 'expenses', 'expenses'), label: undefined },
    { key: 'trial', label: 'trial', draw: drawForm },
  ],
}

function drawForm(view: HTMLElement): void {
  render(view, html`<form><input id="typed"></form>`)
}

const screen = (content: Html) => html`<div class="screen">${content}</div>`

Object.assign(globalThis, { frame, workspace })
publishEngines()
frame.publishFrame()
Object.assign(erpModules, {
  renderAccounting(view: HTMLElement) {
    render(view, screen(frame.tabArea(workspace)))
    void frame.openTab(workspace, 'entries')
  },
  switchAccTab: (tab: string) => frame.openTab(workspace, tab),
  openViewJournalEntryModal() {},
  openEditJournalEntryModal() {},
  postJournalEntry() {},
  handleDeleteDraftJournalEntry() {},
  cancelJournalEntry() {},
  renderDashboard: (view: HTMLElement) => render(view, screen(html`<p>لوحة</p>`)),
})
openShell()
