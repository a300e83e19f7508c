import { locale } from 'toolkit/locale'

/** What old programs write in other languages than those of western Europe. */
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

/** A file's words, whatever program saved it: old ones write the code page of the reader's language. */
export default function readText(data: ArrayBuffer, language = locale.current): string {
  return decode(data, language).replace(/^sep=.\r?\n/i, '')
}

function decode(data: ArrayBuffer, language: string): string {
  const [first, second] = new Uint8Array(data)
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(data)
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(data)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(data)
  } catch {
    const codePage = codePages[language] ?? codePages[language.split('-')[0]!] ?? 'windows-1252'
    return new TextDecoder(codePage).decode(data)
  }
}
