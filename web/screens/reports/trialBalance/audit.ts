/** Shows whether the trial balance is balanced, and whether the ledger agrees with other records. */
import { isolateLeftToRight } from '../../../../core/text.ts'
import type { Comparison, TrialBalanceStatement } from '../../../../src/reports/types.ts'
import { badge } from '../../../frame/index.ts'
import { type Html, html } from '../../../kit/index.ts'
import { amountText, partOf } from './report.ts'

export function balanceBanner(report: TrialBalanceStatement): Html {
  const { balanceCheck: check, company } = report
  const difference = (label: string, amount: number) =>
    html`<span>${label}: <b><bdi>${amountText(amount, report)} ${company.currency}</bdi></b></span>`
  // The check covers the whole ledger, whereas a partial report has other totals.
  const whole = partOf(report) && html` يشمل ذلك كافة الحسابات، لا الجزء المعروض وحده.`
  if (check.isBalanced)
    return html`<section class="card verdict verdict-right" role="status">
      <div><strong>✓ ميزان المراجعة متزن حسابياً:</strong> إجمالي المدين يطابق إجمالي الدائن عبر الأرصدة الافتتاحية، حركات الفترة، والأرصدة الختامية بدقة.${whole}</div>
      <div class="verdict-totals">${difference('فارق التوازن', 0)}</div></section>`
  const differences = [
    ['فارق الافتتاحي', check.openingDifference],
    ['فارق حركات الفترة', check.periodDifference],
    ['فارق الختامي', check.closingDifference],
  ] as const
  return html`<section class="card verdict verdict-wrong" role="alert">
    <div><strong>تنبيه محاسبي حرج — ميزان المراجعة غير متزن!</strong> ${check.banner.message}${whole}</div>
    <div class="verdict-totals">${differences.map(([label, amount]) => amount > 0 && difference(label, amount))}</div></section>`
}

export function auditPanel(report: TrialBalanceStatement): Html {
  const {
    isReconciled,
    unbalancedEntriesCount: unbalanced,
    customerReconciliation: customers,
    supplierReconciliation: suppliers,
    inventoryReconciliation: stock,
  } = report.reconciliationAudit
  const money = (amount: number) => html`<b><bdi>${amountText(amount, report)}</bdi></b>`
  const card = (title: string, state: Html, figures: Html) =>
    html`<div class="figure-card"><div class="figure-label">${title}</div>${state}<div class="figure-note">${figures}</div></div>`
  const comparison = ({ status, difference }: Comparison, word = 'فارق') =>
    status === 'RECONCILED'
      ? badge('مطابق تماماً', 'success')
      : badge(
          `${word}: ${isolateLeftToRight(`${amountText(difference, report)} ${report.company.currency}`)}`,
          word === 'فارق' ? 'warning' : 'quiet',
        )
  return html`<div class="toolbar"><h3 class="card-title" title="${ABOUT}">فحص ومطابقة الحسابات العامة وحسابات المراقبة المساعدة (Audit & Reconciliation)</h3>
      ${
        isReconciled
          ? badge('مطابق دفترياً وتشغيلياً بالكامل', 'success')
          : badge('متزن حسابياً مع وجود فروق تشغيلية أو أرصدة افتتاحية', 'warning')
      }<span class="text-soft">لا تتبع هذه الفحوص الفترة المختارة</span></div>
    <div class="figures figures-row">
      ${card(
        '1. اتزان القيود اليومية',
        unbalanced === 0 ? badge('سليم 100%', 'success') : badge(`${unbalanced} قيد غير متزن!`, 'danger'),
        unbalanced === 0
          ? html`جميع القيود المرحلة في النظام تحقق قاعدة القيد المزدوج بدقة تامة.`
          : html`تنبيه: يوجد قيود مرحلة غير متزنة تؤثر على صحة التقارير.`,
      )}
      ${card(
        '2. مراقبة العملاء (122)',
        comparison(customers),
        html`الأستاذ العام: ${money(customers.glControlBalance)} | دفتر العملاء: ${money(customers.subsidiaryTotal)}`,
      )}
      ${card(
        '3. مراقبة الموردين (231)',
        comparison(suppliers),
        html`الأستاذ العام: ${money(suppliers.glControlBalance)} | دفتر الموردين: ${money(suppliers.subsidiaryTotal)}`,
      )}
      ${card(
        '4. المخزون المالي والتشغيلي (123)',
        comparison(stock, 'فرق'),
        html`<span title="الحركات التشغيلية لا تؤثر مالياً إلا بقيود مرحلة.">مخزون الأستاذ: ${money(stock.glControlBalance)} | التقييم الفعلي: ${money(stock.operationalValuation)}</span>`,
      )}
    </div>`
}

const ABOUT =
  'يوضح هذا الفحص الفرق بين "الميزان المتزن" (تساوي المدين والدائن حسابياً) و"الميزان المطابق" (مطابقة حسابات المراقبة مع دفاتر الأستاذ المساعدة للعملاء والموردين وتقييم المخزون التشغيلي).'
