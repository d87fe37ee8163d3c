import { act, bridge, html, type IconName, icon } from '../../kit/index.ts'

const BUTTONS = [
  { id: 'btnMinimize', name: 'minimize', title: 'تصغير', sign: 'minimize' },
  { id: 'btnMaximize', name: 'maximize', title: 'تكبير', sign: 'maximize' },
  { id: 'btnClose', name: 'close', title: 'إغلاق', sign: 'close' },
] as const satisfies { id: string; name: string; title: string; sign: IconName }[]

/** Draws the title bar of the desktop window. Browsers have one of their own. */
export function drawTitleBar(caption: string): void {
  if (!bridge()?.isDesktop) return
  const call = (name: (typeof BUTTONS)[number]['name']) => bridge()?.[name]?.()
  const bar = html`<header class="title-bar" id="titlebar"><span>${caption}</span>
    ${BUTTONS.map(
      ({ id, name, title, sign }) =>
        html`<button type="button" id="${id}" title="${title}" aria-label="${title}" ${act('click', call, name)}>${icon(sign)}</button>`,
    )}</header>`
  document.body.insertAdjacentHTML('afterbegin', `${bar}`)
}
