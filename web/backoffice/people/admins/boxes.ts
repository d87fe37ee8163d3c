/** Many boxes to tick. Those that a search or a closed card hides count like the others: nobody loses a tick by it. */
import { type ActEvent, act, type Html, html } from '../../../kit/index.ts'

const boxesIn = (place: Element): HTMLInputElement[] => [
  ...place.querySelectorAll<HTMLInputElement>('input[type=checkbox]'),
]

/** The values of the ticked boxes, in the order in which they stand. */
export const tickedIn = (place: Element): string[] =>
  boxesIn(place)
    .filter(({ checked }) => checked)
    .map(({ value }) => value)

/** Two buttons that tick or empty all boxes of the `data-boxes` around them. */
export const tickButtons = (all = 'تحديد الكل', none = 'إلغاء'): Html => html`<span class="tick-buttons"
  ><button type="button" class="btn btn-quiet btn-sm" ${act('click', tickAll, true)}>${all}</button
  ><button type="button" class="btn btn-quiet btn-sm" ${act('click', tickAll, false)}>${none}</button></span>`

function tickAll(checked: boolean, { currentTarget }: ActEvent<'click'>): void {
  const boxes = boxesIn(currentTarget.closest('[data-boxes]') as Element)
  for (const box of boxes) box.checked = checked
  // Whoever counts the ticks hears of it as if the user had set them himself.
  boxes[0]?.dispatchEvent(new Event('change', { bubbles: true }))
}
