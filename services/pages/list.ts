import html, { type Markup } from './html'

/** A list of names and values. Those without a value are left out. */
export default function list(facts: [name: string, value: Markup | string | false | undefined][]): Markup {
  const existing = facts.filter(([, value]) => value)
  return html`<dl class="facts">${existing.map(([name, value]) => html`<dt>${name}</dt><dd>${value}</dd>`)}</dl>`
}
