/** Texts by key; groups of texts may nest. */
export interface Texts {
  [key: string]: string | Texts
}

/** English where the translation has no text of its own. */
export default function mergeTexts(root: Texts, translated: Texts): Texts {
  const result: Texts = { ...root }
  for (const [key, text] of Object.entries(translated)) {
    const base = root[key]
    if (typeof text === 'object' && typeof base === 'object' && !isForms(base))
      result[key] = mergeTexts(base, text)
    else if (text !== '') result[key] = text
  }
  return result
}

/** Whether a group is one text, in its forms for different numbers: each language has cases of its own. */
export function isForms(group: Texts): boolean {
  return 'other' in group && Object.keys(group).every((key) => /^(zero|one|two|few|many|other)$/.test(key))
}
