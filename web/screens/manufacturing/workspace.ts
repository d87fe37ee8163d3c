/** The manufacturing workspace: orders, bills of materials, profitability and reports. */
import {
  badge,
  callButton,
  drawWorkspace,
  firstRecordMessage,
  openTab,
  type TabSpec,
  type Workspace,
} from '../../frame/index.ts'
import { callMember, html } from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { isCurrentFiscalYearClosed } from '../fiscal/model.ts'
import { renderBomRegister } from './bills/register.ts'
import type { ManufacturingTab } from './changes.ts'
import { renderProfitability } from './profitability.ts'

const TABS: readonly (TabSpec & { key: ManufacturingTab })[] = [
  {
    key: 'orders',
    label: 'أوامر الإنتاج والتشغيل',
    rights: ['manufacturing.order.view'],
    list: 'production_orders',
    path: 'production-orders',
    isOfYear: true,
    empty: () =>
      firstRecordMessage(
        'لا توجد أوامر تشغيل مسجلة',
        'قم بإنشاء وصفة تصنيع أولاً ثم أصدر أمر تشغيل لخصم الخامات وإيداع المنتج التام.',
        { text: 'إنشاء أول أمر تشغيل', call: 'openCreateProductionOrderModal' },
      ),
    failure: 'خطأ في تحميل أوامر الإنتاج:',
  },
  {
    key: 'boms',
    label: 'قوائم المواد والوصفات (BOM)',
    rights: ['manufacturing.bom.view'],
    draw: renderBomRegister,
  },
  {
    key: 'costing',
    label: 'تحليل تكاليف الإنتاج والانحرافات',
    rights: ['accounting.report.view', 'manufacturing.order.view'],
    draw: renderProfitability,
  },
  {
    key: 'reports',
    label: 'تقارير التصنيع الشاملة والربحية',
    rights: ['accounting.report.view', 'manufacturing.bom.view', 'manufacturing.order.view'],
    draw: (view) => callMember('renderManufacturingReports', view),
  },
]

const WORKSPACE: Workspace = { area: 'mfg-tab-content', switchTab: 'switchMfgTab', tabs: TABS }

function renderManufacturing(view: HTMLElement, tab = 'orders'): void {
  const isClosed = isCurrentFiscalYearClosed()
  drawWorkspace(view, WORKSPACE, tab, {
    title: 'التصنيع وحساب تكاليف الإنتاج (Manufacturing & Cost Accounting)',
    purpose:
      'قوائم المواد (BOM)، دورة أوامر التشغيل، رسملة إنتاج تحت التشغيل (WIP)، وتحليل انحرافات التكلفة والربحية',
    closed:
      isClosed &&
      'أوامر التشغيل وتكاليف الإنتاج للاطلاع فقط، وتم إيقاف إصدار أوامر إنتاج جديدة لحماية إقفال السنة.',
    actions: html`${
      isClosed
        ? badge('أوامر التشغيل مقفلة', 'warning')
        : callButton({ text: 'أمر تشغيل جديد', call: 'openCreateProductionOrderModal', isMain: true })
    }
      ${callButton({ text: 'إنشاء وصفة (BOM)', call: 'openAddBomModal' })}`,
  })
}

const switchMfgTab = (tab: ManufacturingTab) => openTab(WORKSPACE, tab)

export const members = addMembers({ renderManufacturing, switchMfgTab })
