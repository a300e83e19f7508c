import { decoderFor } from '../../formats/encodings'

/** Decodes a feed. The encoding that the feed specifies takes precedence over the server's. */
export default function decode(bytes: Uint8Array, contentType = ''): string {
  const start = Buffer.from(bytes.subarray(0, 200)).toString('latin1')
  const declared = /^<\?xml[^>]*\sencoding\s*=\s*["']([^"']+)/.exec(start)?.[1]
  const byteOrderMark = { ÿþ: 'utf-16le', þÿ: 'utf-16be', 'ï»': 'utf-8' }[start.slice(0, 2)]
  const specified = declared ?? /charset="?([^";\s]+)/i.exec(contentType)?.[1] ?? 'utf-8'
  // Some programs declare "utf-16", the encoding of texts in memory, but write another one. Without a byte order mark,
  // the feed isn't UTF-16.
  const encoding = byteOrderMark ?? (/^utf-?16/i.test(specified) ? 'utf-8' : specified)
  try {
    return decoderFor(encoding)(bytes)
  } catch {
    return new TextDecoder().decode(bytes)
  }
}
