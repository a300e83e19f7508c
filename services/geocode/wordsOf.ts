const asciiLetters: Record<string, string> = {
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ø: 'o',
  đ: 'd',
  ð: 'd',
  þ: 'th',
  ł: 'l',
  ı: 'i',
  ħ: 'h',
  ŋ: 'n',
  ə: 'a',
}

/** Words with several spellings, and the one that is used to compare them. */
const shortForms = new Map(
  Object.entries({
    street: 'st',
    str: 'st',
    saint: 'st',
    sankt: 'st',
    avenue: 'ave',
    av: 'ave',
    road: 'rd',
    boulevard: 'blvd',
    drive: 'dr',
    fort: 'ft',
    mount: 'mt',
  }),
)

const abbreviations = new Set(shortForms.values())

/** Whether a word is the short form of a longer one. */
export function isAbbreviation(word: string): boolean {
  return abbreviations.has(word)
}

/** The words of a text in the form in which they are compared: lower case, without accents or punctuation. */
export default function wordsOf(text: string): string[] {
  // "D.C." matches "DC".
  const lower = text.toLowerCase().replace(/\b([a-z])\.(?=[a-z]\b)/g, '$1')
  const words = /\P{ASCII}/u.test(lower)
    ? withoutAccents(lower).match(/[\p{L}\p{N}]+/gu)
    : lower.match(/[a-z\d]+/g)
  return (words ?? []).map((word) => shortForms.get(word) ?? word)
}

function withoutAccents(text: string): string {
  return text
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .replace(/\P{ASCII}/gu, (letter) => asciiLetters[letter] ?? letter)
}
