/**
 * Lists of check boxes. Boxes that a search or a closed card hides count too, so that no choice gets lost.
 */
import { type ActEvent, act, type Html, html } from '../../../kit/index.ts'

const boxesIn = (place: Element): HTMLInputElement[] => [
  ...place.querySelectorAll<HTMLInputElement>('input[type=checkbox]'),
]

export const tickedIn = (place: Element): string[] =>
  boxesIn(place)
    .filter(({ checked }) => checked)
    .map(({ value }) => value)

/** Two buttons that tick or clear all boxes of the surrounding `data-boxes` element. */
export const tickButtons = (all = 'تحديد الكل', none = 'إلغاء'): Html => html`<span class="tick-buttons"
  ><button type="button" class="btn btn-quiet btn-sm" ${act('click', tickAll, true)}>${all}</button
  ><button type="button" class="btn btn-quiet btn-sm" ${act('click', tickAll, false)}>${none}</button></span>`

function tickAll(checked: boolean, { currentTarget }: ActEvent<'click'>): void {
  const boxes = boxesIn(currentTarget.closest('[data-boxes]') as Element)
  for (const box of boxes) box.checked = checked
  // Changing `checked` by script fires no event, but the counters need one.
  boxes[0]?.dispatchEvent(new Event('change', { bubbles: true }))
}
