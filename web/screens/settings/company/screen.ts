/** The tabs of the company settings. */
import { isEgyptCompany, openTab, tabArea, type Workspace } from '../../../frame/index.ts'
import { callMember, hasMember, html, render } from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { drawProfile } from './profile.ts'
import { drawRegional } from './regional.ts'

const TABS: Workspace['tabs'] = [
  { key: 'profile', label: 'بيانات الشركة', draw: drawProfile },
  { key: 'regional', label: 'الإعدادات الإقليمية والمالية', draw: drawRegional },
]

/** Shown in Egypt only. The tab is drawn by the screens for electronic invoices. */
const INVOICING: Workspace['tabs'] = [
  {
    key: 'eta',
    label: 'الفاتورة الإلكترونية',
    draw: (view) => callMember('renderEtaSettings', view),
  },
]

const workspace = (): Workspace => ({
  area: 'company-settings',
  switchTab: 'switchSettingsTab',
  tabs: hasMember('renderEtaSettings') && isEgyptCompany() ? [...TABS, ...INVOICING] : TABS,
})

const switchSettingsTab = (key: string) => openTab(workspace(), key)

async function renderCompanySettingsView(view: HTMLElement, tab = 'profile'): Promise<void> {
  const { tabs } = workspace()
  render(view, html`<div class="screen">${tabArea(workspace())}</div>`)
  await switchSettingsTab(tabs.some(({ key }) => key === tab) ? tab : 'profile')
}

export const members = addMembers({ renderCompanySettingsView, switchSettingsTab })
