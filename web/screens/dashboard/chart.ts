/** Bar chart of the months. All lengths are in units of the view box, which scales with the card. */
import { groupDigits } from '../../../core/numbers.ts'
import type { MonthBucket } from '../../../src/dashboard/monthlyAnalytics.ts'
import { moneyText } from '../../engines/index.ts'
import { act, type Html, html } from '../../kit/index.ts'
import type { Series } from './metrics.ts'
import { hideChartTooltip, moveChartTooltip, showChartTooltip } from './tooltip.ts'

const PLOT = { left: 50, right: 545, top: 15, bottom: 182, width: 495, height: 167 }
const GRID = [0, 0.25, 0.5, 0.75, 1]

/** Keeps the bars of small amounts visible. */
const MIN_BAR_HEIGHT = 3

/** `today` is the current month in the form `YYYY-MM`. */
export function monthsChart(months: readonly MonthBucket[], series: readonly Series[], today: string): Html {
  const top = scaleTop(months, series)
  const slot = PLOT.width / months.length
  const isRoomy = months.length <= 6
  const startOf = (i: number) => PLOT.left + i * slot
  const centreOf = (i: number) => startOf(i) + slot / 2
  return html`<svg class="month-chart" viewBox="0 0 560 210" role="img" aria-label="تحليل الأداء الشهري">
    ${GRID.map((fraction) => gridLine(fraction, top))}
    ${months.map((month, i) => bars(month, series, { centre: centreOf(i), top, isRoomy }))}
    ${months.map(
      ({ key, shortLabel }, i) =>
        hasRoomForName(i, months.length) &&
        html`<text class="${key === today && 'current'}" x="${centreOf(i)}" y="200" text-anchor="middle"
          font-size="${isRoomy ? 11 : 9}">${shortLabel}</text>`,
    )}
    ${months.map(
      (month, i) =>
        html`<rect class="month" x="${startOf(i)}" y="${PLOT.top}" width="${slot}" height="${PLOT.height}"
          ${act('mouseenter', enterMonth, String(tooltipOf(month, series, month.key === today)))}
          ${act('mousemove', moveChartTooltip)} ${act('mouseleave', hideChartTooltip)} />`,
    )}
  </svg>`
}

const enterMonth = (tooltip: string, event: MouseEvent): void => showChartTooltip(event, tooltip)

/** With more than 12 months, names would overlap, so only every second one is shown. */
const hasRoomForName = (position: number, months: number): boolean => months <= 12 || position % 2 === 0

/** The amount at the top of the scale, 15% above the highest bar. */
function scaleTop(months: readonly MonthBucket[], series: readonly Series[]): number {
  const amounts = months.flatMap((month) => series.map(({ amount }) => month[amount]))
  return Math.ceil((Math.max(1000, ...amounts) * 115) / 100)
}

function gridLine(fraction: number, top: number): Html {
  const y = PLOT.bottom - fraction * PLOT.height
  return html`<line x1="${PLOT.left}" x2="${PLOT.right}" y1="${y}" y2="${y}" ${fraction > 0 && html`stroke-dasharray="3 3"`}
    /><text x="${PLOT.left - 6}" y="${y + 3}" text-anchor="end" font-size="9">${formatShortNum(top * fraction)}</text>`
}

const MILLIONS_DECIMALS = 1

function formatShortNum(amount: number): string {
  if (amount >= 1_000_000) return `${groupDigits(Math.round(amount / 100_000) / 10, MILLIONS_DECIMALS)}M`
  return amount >= 1000 ? `${Math.round(amount / 1000)}k` : `${Math.round(amount)}`
}

interface MonthLayout {
  centre: number
  /** The amount at full height. */
  top: number
  isRoomy: boolean
}

function bars(month: MonthBucket, series: readonly Series[], { centre, top, isRoomy }: MonthLayout): Html {
  const isPair = series.length > 1
  const [width, gap] = isPair ? (isRoomy ? [18, 4] : [9, 2]) : [isRoomy ? 32 : 16, 0]
  const start = centre - (series.length * (width + gap) - gap) / 2
  return html`${series.map(({ amount, colour }, i) => {
    const height = barHeight(month[amount], top)
    return (
      height > 0 &&
      html`<rect x="${start + i * (width + gap)}" y="${PLOT.bottom - height}" width="${width}" height="${height}"
        rx="${isPair ? 3 : 4}" fill="${colour}" opacity="0.9" />`
    )
  })}`
}

function barHeight(amount: number, top: number): number {
  return amount > 0 ? Math.max(MIN_BAR_HEIGHT, Math.round((amount / top) * PLOT.height)) : 0
}

function tooltipOf(month: MonthBucket, series: readonly Series[], isCurrent: boolean): Html {
  return html`<strong>${month.label}${isCurrent && ' (الشهر الحالي)'}</strong>
    ${series.map(
      ({ amount, caption, tint }) =>
        html`<p><span>${caption}:</span> <b class="num" style="color: ${tint}">${moneyText(month[amount])}</b></p>`,
    )}
    <small>${series.map(({ amount, documents }) => `${month[`${amount}Count`]} ${documents}`).join(' • ')}</small>`
}
