/** Tooltip with the figures of a month, next to the pointer. */
const WIDTH = 220

let tooltip: HTMLElement | undefined

/** `markup` is inserted as HTML, so it must have been created by `html`. */
export function showChartTooltip(event: MouseEvent, markup: string): void {
  tooltip ??= createTooltip()
  tooltip.innerHTML = markup
  tooltip.hidden = false
  moveChartTooltip(event)
}

export function moveChartTooltip({ clientX, clientY }: MouseEvent): void {
  if (!tooltip || tooltip.hidden) return
  tooltip.style.left = `${Math.min(innerWidth - WIDTH, clientX + 12)}px`
  tooltip.style.top = `${Math.max(10, clientY - 75)}px`
}

export function hideChartTooltip(): void {
  if (tooltip) tooltip.hidden = true
}

function createTooltip(): HTMLElement {
  const created = document.createElement('div')
  created.id = 'dashboard-analytics-tooltip'
  document.body.append(created)
  // No `mouseleave` event is fired if the chart is removed under the pointer.
  addEventListener('hashchange', hideChartTooltip)
  return created
}
