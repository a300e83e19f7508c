import { numberFormat } from 'toolkit/formats'

export interface Entry<Value = unknown> {
  value: Value
  label: string
}

/** Normalizes a text for comparison, so that "zurich" matches "Zürich", and all apostrophes are the same. */
export function fold(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').replace(/[‘’]/g, "'").toLocaleLowerCase()
}

/**
 * The indexes of the texts that contain what was typed: first those that start with it, then those with a word that
 * does, then the others, each in the order of the list. The texts are folded in advance, not at every key press.
 */
export default function findEntries(foldedTexts: readonly string[], typed: string): number[] {
  const searchText = fold(typed.trim())
  if (!searchText) return [...foldedTexts.keys()]
  const ranks: [number[], number[], number[]] = [[], [], []]
  for (let index = 0; index < foldedTexts.length; index++) {
    const text = foldedTexts[index]!
    const position = text.indexOf(searchText)
    if (position >= 0)
      ranks[position === 0 ? 0 : /[\p{L}\p{N}]/u.test(text[position - 1]!) ? 2 : 1].push(index)
  }
  const found = ranks.flat()
  if (found.length) return found
  // Users type 1800 to find "1,800".
  const { format } = numberFormat({ useGrouping: true })
  const formatted = searchText.replace(/[1-9]\d{3,}/, (digits) => fold(format(Number(digits))))
  return foldedTexts.flatMap((text, index) => (text === formatted ? index : []))
}
