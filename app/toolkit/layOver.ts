/** Texts by key; groups of texts may nest. */
export interface Texts {
  [key: string]: string | Texts
}

/** English where the translation has no text of its own. */
export default function layOver(root: Texts, translated: Texts): Texts {
  const result: Texts = { ...root }
  for (const [key, text] of Object.entries(translated)) {
    const base = root[key]
    if (typeof text === 'object' && typeof base === 'object') result[key] = layOver(base, text)
    else if (text !== '') result[key] = text
  }
  return result
}
