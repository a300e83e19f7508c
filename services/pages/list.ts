import html, { type Markup } from './html'

/** Names with what there is to say of them; what says nothing is left out. */
export default function list(facts: [name: string, value: Markup | string | false | undefined][]): Markup {
  const said = facts.filter(([, value]) => value)
  return html`<dl class="facts">${said.map(([name, value]) => html`<dt>${name}</dt><dd>${value}</dd>`)}</dl>`
}
