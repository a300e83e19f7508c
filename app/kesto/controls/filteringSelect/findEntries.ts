export interface Entry<Value = unknown> {
  value: Value
  label: string
}

/** As texts are compared: whoever types "zurich" means "Zürich", and any apostrophe the one that is there. */
export function fold(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').replace(/[‘’]/g, "'").toLocaleLowerCase()
}

/**
 * The places of the texts that hold what was typed: first those that begin with it, then those in which a word
 * does, then the others, each in the list's own order. The texts are folded once, not with every key.
 */
export default function findEntries(folded: readonly string[], typed: string): number[] {
  const wanted = fold(typed.trim())
  if (!wanted) return [...folded.keys()]
  const ranks: [number[], number[], number[]] = [[], [], []]
  for (let index = 0; index < folded.length; index++) {
    const text = folded[index]!
    const at = text.indexOf(wanted)
    if (at >= 0) ranks[at === 0 ? 0 : /[\p{L}\p{N}]/u.test(text[at - 1]!) ? 2 : 1].push(index)
  }
  return ranks.flat()
}
