/** The figures of a month, beside the pointer that rests on it. */
const WIDTH = 220

let tooltip: HTMLElement | undefined

/** `markup` comes from `html`, by way of the attribute that has kept it. */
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
  // A month that leaves the page from under the pointer does not say so.
  addEventListener('hashchange', hideChartTooltip)
  return created
}
