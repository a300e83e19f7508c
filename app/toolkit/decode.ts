/** Text of an address or a cookie; an escape that stands for nothing stays as it was written. */
export default function decode(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
