/** Whether texts in a language, and whatever stands beside them, begin at the right. */
export default function isRightToLeft(language: string): boolean {
  return /^(ar|he)\b/i.test(language)
}
