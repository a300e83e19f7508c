import { expect, test } from 'vitest'
import { isForms } from '../app/toolkit/mergeTexts'
import { includedExamples, isIncluded, includedLanguages as languages } from './included'
import { inPage, inTurn, leaveMapBlank, openApplication, signIn } from './openPage'
import { bundles, findUntranslated, pseudoTexts, readRecord, takeTexts } from './pseudoLanguage'

const fileIn = (language: string, path: string) => path.replace(/[^/]+$/, (name) => `${language}/${name}`)

/** Every text by its keys. A text with several plural forms counts once. */
function textsIn(record: object, path = ''): [key: string, text: string][] {
  return Object.entries(record).flatMap(([key, value]) =>
    typeof value === 'string'
      ? [[path + key, value] as [string, string]]
      : isForms(value)
        ? [[path + key, value['other'] as string] as [string, string]]
        : textsIn(value, `${path}${key}/`),
  )
}

/** The plural forms of each text that has them, by its keys. */
function formsIn(record: object, path = ''): [key: string, forms: Record<string, string>][] {
  return Object.entries(record).flatMap(([key, value]) =>
    typeof value === 'string'
      ? []
      : isForms(value)
        ? [[path + key, value] as [string, Record<string, string>]]
        : formsIn(value, `${path}${key}/`),
  )
}

/** The placeholders, tags, and names of attributes in a text. */
function partsOf(text = ''): string {
  return (text.match(/\$\{[^}]*\}|<\/?[a-z]\w*(?=\s*\/?>|\s+[\w-]+=)|[\w-]+=(?=\S)/gi) ?? []).sort().join(' ')
}

/** Some samples are only in English. */
const translatedBundles = bundles.filter(
  (path) =>
    isIncluded(path) && languages.some((language) => Object.keys(readRecord(fileIn(language, path))).length),
)

test.each(languages)('every text is translated, with its placeholders and markup: %s', (language) => {
  const rules = new Intl.PluralRules(language)
  const cases = [...new Set([...Array(200).keys()].map((number) => rules.select(number)))]
  const faults = translatedBundles.flatMap((path) => {
    const file = fileIn(language, path)
    const english = new Map(textsIn(readRecord(path)))
    const translated = new Map(textsIn(readRecord(file)))
    const missing = [...english].filter(([key, text]) => text.trim() && !translated.get(key)?.trim())
    const others = [...translated].filter(([key, text]) => partsOf(text) !== partsOf(english.get(key)))
    const unfit = formsIn(readRecord(file)).filter(([, forms]) => {
      const differ = Object.values(forms).some((text) => partsOf(text) !== partsOf(forms['other']))
      return differ || cases.some((name) => !forms[name])
    })
    return [
      ...unfit.map(([key]) => `${file} lacks a plural form of ${key}, or the placeholder for its number`),
      ...missing.map(([key]) => `${file} lacks ${key}`),
      ...others.map(([key, text]) => `${file} has other placeholders or markup in ${key}: ${text}`),
    ]
  })
  expect(faults).toEqual([])
})

test('the first page requests its translated texts once', async () => {
  const { page, errors, asked } = await openApplication('?locale=de-at')
  const { _widgetLabel: name } = readRecord('widgets/Legend/nls/de/strings.json')
  await page.getByRole('button', { name: String(name), exact: true }).waitFor()
  expect(asked.filter((address) => address.includes('nls/'))).toEqual([
    expect.stringMatching(/\/nls\/de\.json$/),
  ])
  expect(errors).toEqual([])
})

interface Application {
  widgetOnScreen: { widgets: Widget[] }
  widgetPool?: { widgets?: Widget[]; groups?: { widgets: Widget[] }[] }
}
interface Widget {
  id?: string
  uri: string
}

const tried = new Set<string>()
/** Texts from the services. The page keeps some of them when it opens the next application. */
const said = new Set<string>()

const openNext = inTurn('?locale=en-xa', {
  files: { 'nls/en-xa.json': pseudoTexts() },
  before: () => {
    globalThis.translations = ['en-xa']
  },
  reducedMotion: 'reduce',
  async serve(page) {
    await leaveMapBlank(page)
    page.on('response', async (response) => {
      if (/\/(portal|server)\//.test(response.url())) takeTexts(await response.json().catch(() => ''), said)
    })
  },
})

// The samples contain a few texts of their own.
test.each(['config.json', ...includedExamples.filter((name) => !name.includes('samples'))])(
  'no English text is left in another language: %s',
  async (config) => {
    const application = readRecord(config) as unknown as Application
    const { page, rest } = await openNext(application)
    await page.locator('#map canvas').first().waitFor()
    await signIn(page)
    const ofAuthor = new Set<string>()
    takeTexts(application, ofAuthor)
    const expectNone = async (message: string, time?: number) => {
      // Check what loads late, too.
      await rest(time, message)
      const find = () => findUntranslated(page, new Set([...said, ...ofAuthor]))
      await expect.poll(find, { message }).toEqual([])
    }
    await expectNone('start', 700)
    const { widgetOnScreen, widgetPool: { widgets = [], groups = [] } = {} } = application
    for (const { id, uri } of [
      ...widgetOnScreen.widgets,
      ...widgets,
      ...groups.flatMap((group) => group.widgets),
    ]) {
      if (!id || tried.has(uri)) continue
      tried.add(uri)
      await inPage(
        page,
        `const { default: WidgetManager } = await import('kesto/WidgetManager')
        await WidgetManager.getInstance().triggerWidgetOpen('${id}')`,
      )
      await expectNone(id)
    }
  },
)
