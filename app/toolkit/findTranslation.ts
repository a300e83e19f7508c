/**
 * The translation for people of a locale, among those that there are: their own, or the nearest to it. The start page
 * holds the text of this function and runs it before any module is there, so it needs nothing from outside.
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
  const known = names.flatMap(read).filter(({ language }) => language === wanted?.language)
  // A browser that is asked for scripts and regions reads long lists first.
  if (known.length < 2) return known[0]?.name
  const { script, region } = wanted!.found.maximize()
  const near = known.filter(({ found }) => found.maximize().script === script)
  // The last one is Portugal's and Taiwan's, whose ways most others share.
  return (near.find(({ found }) => found.maximize().region === region) ?? near.at(-1) ?? known[0])?.name
}
