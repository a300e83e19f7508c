/**
 * Finds the translation for a locale: its own, or the closest one available. The start page contains the source of this
 * function and runs it before any module has loaded, so it can't use anything from outside.
 */
export default function findTranslation(locale: string, names: readonly string[]): string | undefined {
  const parse = (name: string) => {
    try {
      const parsed = new Intl.Locale(name)
      return [{ name, parsed, language: parsed.language.replace(/^(no|nn)$/, 'nb') }]
    } catch {
      return []
    }
  }
  const [requested] = parse(locale)
  const candidates = names.flatMap(parse).filter(({ language }) => language === requested?.language)
  // `maximize` makes browsers read long lists, so avoid it if there is only one translation.
  if (candidates.length < 2) return candidates[0]?.name
  const { script, region } = requested!.parsed.maximize()
  const sameScript = candidates.filter(({ parsed }) => parsed.maximize().script === script)
  // If no region matches, use the last translation in the list: most other regions are closer to Portugal than to
  // Brazil, and to Taiwan than to Hong Kong.
  return (
    sameScript.find(({ parsed }) => parsed.maximize().region === region) ??
    sameScript.at(-1) ??
    candidates[0]
  )?.name
}
