import make from 'toolkit/make'

/** Puts the choice of all or any into its sentence, wherever the language has it. */
export default function fillMatchLine(line: HTMLElement, sentence: string): HTMLSelectElement {
  const { all, any } = kestoNls.filterBuilder
  const [before = '', after = ''] = sentence.split('${any_or_all}').map((text) => text.trim())
  const select = make('select', 'kesto-input', { ariaLabel: `${before} … ${after}`.trim() })
  select.append(new Option(all, 'AND'), new Option(any, 'OR'))
  line.append(make('span', '', { textContent: before }), select, make('span', '', { textContent: after }))
  return select
}
