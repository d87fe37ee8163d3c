import { type Html, html, type Insert } from '../../kit/index.ts'
import { avatar } from '../frame/index.ts'

/** Somebody with the name by which he signs in. */
export function person(
  { name, username }: { name: string; username: string | null },
  kind?: Parameters<typeof avatar>[1],
): Html {
  return html`<span class="user-name">${avatar(name || username, kind)}<span><strong>${name || username}</strong>${
    username && html`<small class="cell-note">${signInName(username)}</small>`
  }</span></span>`
}

export const signInName = (username: string): Html => html`<bdi dir="ltr">@${username}</bdi>`

/** One line of a `dl.facts` whose value may be markup. */
export const line = (label: string, value: Insert): Html =>
  html`<div><dt>${label}</dt><dd>${value}</dd></div>`
