/** Whether text in a language, and everything next to it, starts on the right. */
export default function isRightToLeft(language: string): boolean {
  return /^(ar|he)\b/i.test(language)
}
