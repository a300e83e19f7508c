import { locale } from 'toolkit/locale'

/** The code pages of old programs, for languages other than those of western Europe. */
const codePages: Record<string, string> = {
  cs: 'windows-1250',
  hr: 'windows-1250',
  hu: 'windows-1250',
  pl: 'windows-1250',
  ro: 'windows-1250',
  sk: 'windows-1250',
  sl: 'windows-1250',
  bg: 'windows-1251',
  ru: 'windows-1251',
  uk: 'windows-1251',
  el: 'windows-1253',
  tr: 'windows-1254',
  he: 'windows-1255',
  ar: 'windows-1256',
  et: 'windows-1257',
  lt: 'windows-1257',
  lv: 'windows-1257',
  vi: 'windows-1258',
  th: 'windows-874',
  ja: 'shift_jis',
  ko: 'euc-kr',
  zh: 'gbk',
  'zh-hk': 'big5',
  'zh-tw': 'big5',
}

/** The names of all columns are within this many bytes. */
const headingLength = 10_000

/**
 * Decodes a file's text, whatever program saved it. Old programs use code pages: that of the reader's language is
 * assumed, unless more of the known column `names` appear with another one.
 */
export default function readText(data: ArrayBuffer, language = locale.current, names: string[] = []): string {
  return decode(data, language, names).replace(/^sep=.\r?\n/i, '')
}

function decode(data: ArrayBuffer, language: string, names: string[]): string {
  const [first, second] = new Uint8Array(data)
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(data)
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(data)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(data)
  } catch {
    const codePage = codePages[language] ?? codePages[language.split('-')[0]!] ?? 'windows-1252'
    const pages = names.length
      ? [...new Set([codePage, 'windows-1252', ...Object.values(codePages)])]
      : [codePage]
    const counts = pages.map((page) => {
      const text = new TextDecoder(page).decode(data.slice(0, headingLength)).toLowerCase()
      return names.filter((name) => text.includes(name.toLowerCase())).length
    })
    return new TextDecoder(pages[counts.indexOf(Math.max(...counts))]).decode(data)
  }
}
