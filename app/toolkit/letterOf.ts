/** The letter of a keyboard shortcut, in upper case with Shift. Keys of other scripts return their Latin letter. */
export default function letterOf({ key, keyCode, code, shiftKey }: KeyboardEvent): string {
  // `keyCode` respects the keyboard layout, and `code` doesn't. But Firefox may not report a `keyCode`.
  const latin = keyCode ? String.fromCharCode(keyCode) : code.replace('Key', '')
  const letter = key < '\u0250' ? key : latin
  return shiftKey ? letter.toUpperCase() : letter.toLowerCase()
}
