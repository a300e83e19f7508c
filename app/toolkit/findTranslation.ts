/**
 * Finds the translation for a locale: its own, or the closest one available. The start page contains the source of this
 * function and runs it before any module has loaded, so it can't use anything from outside.
 */
export default function findTranslation(locale: string, names: readonly string[]): string | undefined {
  const read = (name: string) => {
    try {
      const found = new Intl.Locale(name)
      return [{ name, found, language: found.language.replace(/^(no|nn)$/, 'nb') }]
    } catch {
      return []
    }
  }
  const [wanted] = read(locale)
  const candidates = names.flatMap(read).filter(({ language }) => language === wanted?.language)
  // `maximize` makes browsers read long lists, so avoid it if there is only one translation.
  if (candidates.length < 2) return candidates[0]?.name
  const { script, region } = wanted!.found.maximize()
  const sameScript = candidates.filter(({ found }) => found.maximize().script === script)
  // If no region matches, use the last translation in the list: most other regions are closer to Portugal than to
  // Brazil, and to Taiwan than to Hong Kong.
  return (
    sameScript.find(({ found }) => found.maximize().region === region) ??
    sameScript.at(-1) ??
    candidates[0]
  )?.name
}
