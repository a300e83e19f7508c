import make from 'toolkit/make'

/** Puts the list with "all" and "any" into its sentence, where the language requires it. */
export default function fillMatchLine(line: HTMLElement, sentence: string): HTMLSelectElement {
  const { all, any } = kestoNls.filterBuilder
  const [before = '', after = ''] = sentence.split('${any_or_all}').map((text) => text.trim())
  const select = make('select', 'kesto-input', { ariaLabel: `${before} … ${after}`.trim() })
  select.append(new Option(all, 'AND'), new Option(any, 'OR'))
  line.append(make('span', '', { textContent: before }), select, make('span', '', { textContent: after }))
  return select
}
