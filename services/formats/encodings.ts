import { isAscii, isUtf8 } from 'node:buffer'
import hasMoreThan from '../hasMoreThan'
import ServiceFault from '../ServiceFault'

/** The maximum number of values in a file. They take much more memory than its text. */
const maxValues = 10_000_000

/** Code pages by language driver ID, which is the 30th byte of a shapefile's table. */
const codePagesByLanguageDriver: Record<number, string> = {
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

const encodingNames: Record<string, string> = {
  65001: 'utf-8',
  866: 'ibm866',
  874: 'windows-874',
  932: 'shift_jis',
  936: 'gbk',
  949: 'euc-kr',
  950: 'big5',
}

/** The encoding of a shapefile's table: from its code page file, or else from what the table says or looks like. */
export function encodingOf(table: Uint8Array, codePage = ''): string {
  const start = table[8] + table[9] * 256
  const records = table.subarray(start)
  // Next to the names of columns are their widths, which aren't text. Names may end with half a character.
  const names = Buffer.from(table.subarray(32, start))
  for (let offset = 11; offset < names.length; offset += 32) names.fill(0, offset, offset + 21)
  const looksLikeUtf8 = isUtf8(records) && (isUtf8(names) || !isAscii(records))
  if (!codePage.trim() && looksLikeUtf8) return 'utf-8'
  const specified = codePage.trim() || codePagesByLanguageDriver[table[29]] || '1252'
  const [, number] = /^(?:ansi|oem|cp|windows)?[\s-]*(\d+)$/i.exec(specified) ?? []
  const [, isoPart] = /8859-?(\d+)/.exec(specified) ?? []
  const label = isoPart
    ? `iso-8859-${isoPart}`
    : number
      ? (encodingNames[number] ?? `windows-${number}`)
      : specified
  try {
    return new TextDecoder(label).encoding
  } catch {
    if (looksLikeUtf8) return 'utf-8'
    throw new ServiceFault(
      400,
      `Text with the encoding "${specified}" can't be read. Save the file as UTF-8.`,
    )
  }
}

/** The encodings of old programs for languages outside western Europe. */
const codePagesByLanguage: Record<string, string> = {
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
 * Decodes a text file from any program. `languages` are the user's, as browsers send them. Files that database tables
 * are created from (`isUnlimited`) can have any size.
 */
export function readText(name: string, data: Uint8Array, languages = '', isUnlimited = false): string {
  const text = decode(data, languages)
  if (!isUnlimited && hasMoreThan(maxValues, ',;\t|\n[{', text))
    throw new ServiceFault(413, `"${name}" has more than ${maxValues.toLocaleString('en')} values.`)
  return text
}

function decode(data: Uint8Array, languages: string): string {
  if (data[0] === 0xff && data[1] === 0xfe) return new TextDecoder('utf-16le').decode(data)
  if (data[0] === 0xfe && data[1] === 0xff) return new TextDecoder('utf-16be').decode(data)
  if (isUtf8(data)) return new TextDecoder('utf-8').decode(data)
  const [language] = languages.toLowerCase().split(/[,;]/)
  const codePage = codePagesByLanguage[language] ?? codePagesByLanguage[language.split('-')[0]] ?? '1252'
  return decoderFor(encodingNames[codePage] ?? `windows-${codePage}`)(data)
}

/** Decodes in two steps. In one step, many versions of Node lose the "€" and dashes of Western text. */
export function decoderFor(encoding: string): (data: Uint8Array) => string {
  const decoder = new TextDecoder(encoding)
  return (data) => decoder.decode(data, { stream: true }) + decoder.decode()
}
