/** Detects the format of a response by its first bytes; "error" stands for an error message. */
export default function detectFormat(bytes: Uint8Array): 'jpeg' | 'png' | 'lerc' | 'error' | null {
  const start = String.fromCharCode(...bytes.subarray(0, 10))
  if (start.startsWith('\xff\xd8')) return 'jpeg'
  if (start.startsWith('\x89PNG')) return 'png'
  if (start === 'CntZImage ') return 'lerc'
  return /error/i.test(start) ? 'error' : null
}
