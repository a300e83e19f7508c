/** A file's words, whatever program saved it: old ones write a code page of their own. */
export default function readText(data: ArrayBuffer): string {
  const [first, second] = new Uint8Array(data)
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(data)
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(data)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(data)
  } catch {
    return new TextDecoder('windows-1252').decode(data)
  }
}
