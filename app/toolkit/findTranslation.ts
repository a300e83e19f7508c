/**
 * The translation for people of a locale, among those that there are: their own, or the nearest to it. The start page
 * holds the text of this function and runs it before any module is there, so it needs nothing from outside.
 */
export default function findTranslation(locale: string, names: readonly string[]): string | undefined {
  const describe = (name: string) => {
    try {
      const { language, script, region } = new Intl.Locale(name).maximize()
      return [{ name, script, region, language: language.replace(/^(no|nn)$/, 'nb') }]
    } catch {
      return []
    }
  }
  const [wanted] = describe(locale)
  const known = names.flatMap(describe).filter(({ language }) => language === wanted?.language)
  const near = known.filter(({ script }) => script === wanted!.script)
  // The last one is Portugal's and Taiwan's, whose ways most others share.
  return (near.find(({ region }) => region === wanted!.region) ?? near.at(-1) ?? known[0])?.name
}
