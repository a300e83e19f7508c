/** The letter of a shortcut, a capital with Shift. Keys of other scripts stand for a Latin one, too. */
export default function letterOf({ key, keyCode, code, shiftKey }: KeyboardEvent): string {
  // Systems know it by number, as it isn't always the one of an English keyboard; Firefox may tell none.
  const latin = keyCode ? String.fromCharCode(keyCode) : code.replace('Key', '')
  const letter = key < '\u0250' ? key : latin
  return shiftKey ? letter.toUpperCase() : letter.toLowerCase()
}
