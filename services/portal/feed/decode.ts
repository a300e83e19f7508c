import { decoderFor } from '../../formats/encodings'

/** The text of a feed, in the encoding that it names itself, or that its server says. */
export default function decode(bytes: Uint8Array, contentType = ''): string {
  const start = Buffer.from(bytes.subarray(0, 200)).toString('latin1')
  const named = /^<\?xml[^>]*\sencoding\s*=\s*["']([^"']+)/.exec(start)?.[1]
  const marked = { ÿþ: 'utf-16le', þÿ: 'utf-16be', 'ï»': 'utf-8' }[start.slice(0, 2)]
  const said = named ?? /charset="?([^";\s]+)/i.exec(contentType)?.[1] ?? 'utf-8'
  // Programs write "utf-16" when they mean their own memory; what can be read here as it is can't be that.
  const encoding = marked ?? (/^utf-?16/i.test(said) ? 'utf-8' : said)
  try {
    return decoderFor(encoding)(bytes)
  } catch {
    return new TextDecoder().decode(bytes)
  }
}
