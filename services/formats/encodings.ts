import { isUtf8 } from 'node:buffer'
import hasMoreThan from '../hasMoreThan'
import ServiceFault from '../ServiceFault'

/** Values of a file, which take much more memory than their letters. */
const mostValues = 10_000_000

/** What the 30th byte of a table means by some of its values. */
const marks: Record<number, string> = {
  1: '437',
  2: '850',
  3: '1252',
  38: '866',
  87: '1252',
  101: '866',
  200: '1250',
  201: '1251',
  202: '1254',
  203: '1253',
}

const names: Record<string, string> = {
  65001: 'utf-8',
  866: 'ibm866',
  874: 'windows-874',
  932: 'shift_jis',
  936: 'gbk',
  949: 'euc-kr',
  950: 'big5',
}

/** The encoding of a shapefile's table: as its code page says, else as the table itself says or looks. */
export function encodingOf(table: Uint8Array, codePage = ''): string {
  if (!codePage.trim() && isUtf8(table.subarray(32))) return 'utf-8'
  const given = codePage.trim() || marks[table[29]] || '1252'
  const [, number] = /^(?:ansi|oem|cp|windows)?[\s-]*(\d+)$/i.exec(given) ?? []
  const [, part] = /8859-?(\d+)/.exec(given) ?? []
  const label = part ? `iso-8859-${part}` : number ? (names[number] ?? `windows-${number}`) : given
  try {
    return new TextDecoder(label).encoding
  } catch {
    if (isUtf8(table.subarray(32))) return 'utf-8'
    throw new ServiceFault(400, `Text with the encoding "${given}" can't be read. Save the file as UTF-8.`)
  }
}

/** What old programs write in other languages than those of western Europe. */
const codePages: Record<string, string> = {
  cs: '1250',
  hr: '1250',
  hu: '1250',
  pl: '1250',
  ro: '1250',
  sk: '1250',
  sl: '1250',
  bg: '1251',
  ru: '1251',
  uk: '1251',
  el: '1253',
  tr: '1254',
  he: '1255',
  ar: '1256',
  et: '1257',
  lt: '1257',
  lv: '1257',
  vi: '1258',
  th: '874',
  ja: '932',
  ko: '949',
  zh: '936',
  'zh-hk': '950',
  'zh-tw': '950',
}

/**
 * A text file's words, whatever program saved it; `languages` are the reader's, as browsers name them. Files of one's own
 * (`isOwn`) may have any size.
 */
export function readText(name: string, data: Uint8Array, languages = '', isOwn = false): string {
  const text = decode(data, languages)
  if (!isOwn && hasMoreThan(mostValues, ',;\t|\n[{', text))
    throw new ServiceFault(413, `"${name}" has more than ${mostValues.toLocaleString('en')} values.`)
  return text
}

function decode(data: Uint8Array, languages: string): string {
  if (data[0] === 0xff && data[1] === 0xfe) return new TextDecoder('utf-16le').decode(data)
  if (data[0] === 0xfe && data[1] === 0xff) return new TextDecoder('utf-16be').decode(data)
  if (isUtf8(data)) return new TextDecoder('utf-8').decode(data)
  const [language] = languages.toLowerCase().split(/[,;]/)
  const codePage = codePages[language] ?? codePages[language.split('-')[0]] ?? '1252'
  return decoderFor(names[codePage] ?? `windows-${codePage}`)(data)
}

/** In one go, many versions of Node read Western texts without their "€" and dashes. */
export function decoderFor(encoding: string): (data: Uint8Array) => string {
  const decoder = new TextDecoder(encoding)
  return (data) => decoder.decode(data, { stream: true }) + decoder.decode()
}
