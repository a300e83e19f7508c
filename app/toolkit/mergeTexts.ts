/** Texts by key; groups of texts may nest. */
export interface Texts {
  [key: string]: string | Texts
}

/** Merges a translation into the English texts, which remain where it has none. */
export default function mergeTexts(english: Texts, translated: Texts): Texts {
  const result: Texts = { ...english }
  for (const [key, text] of Object.entries(translated)) {
    const base = english[key]
    if (typeof text === 'object' && typeof base === 'object' && !isPluralForms(base))
      result[key] = mergeTexts(base, text)
    else if (text !== '') result[key] = text
  }
  return result
}

/**
 * Whether a group contains the plural forms of a single text. Languages have different forms, so they aren't merged.
 */
export function isPluralForms(group: Texts): boolean {
  return 'other' in group && Object.keys(group).every((key) => /^(zero|one|two|few|many|other)$/.test(key))
}
