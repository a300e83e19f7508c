import { expect, test } from 'vitest'
import { isPluralForms } from '../app/toolkit/mergeTexts'
import { includedExamples, isIncluded, includedLanguages as languages } from './included'
import { leaveMapBlank, openApplication, reusePage, runInPage, signIn } from './openPage'
import { bundles, collectTexts, createPseudoTexts, findUntranslated, readRecord } from './pseudoLanguage'

const fileIn = (language: string, path: string) => path.replace(/[^/]+$/, (name) => `${language}/${name}`)

/** Every text by its keys. A text with several plural forms counts once. */
function textsIn(record: object, path = ''): [key: string, text: string][] {
  return Object.entries(record).flatMap(([key, value]) =>
    typeof value === 'string'
      ? [[path + key, value] as [string, string]]
      : isPluralForms(value)
        ? [[path + key, value['other'] as string] as [string, string]]
        : textsIn(value, `${path}${key}/`),
  )
}

/** The plural forms of each text that has them, by its keys. */
function formsIn(record: object, path = ''): [key: string, forms: Record<string, string>][] {
  return Object.entries(record).flatMap(([key, value]) =>
    typeof value === 'string'
      ? []
      : isPluralForms(value)
        ? [[path + key, value] as [string, Record<string, string>]]
        : formsIn(value, `${path}${key}/`),
  )
}

/** The placeholders, tags, and names of attributes in a text. */
function getMarkup(text = ''): string {
  return (text.match(/\$\{[^}]*\}|<\/?[a-z]\w*(?=\s*\/?>|\s+[\w-]+=)|[\w-]+=(?=\S)/gi) ?? []).sort().join(' ')
}

/** Some samples are only in English. */
const translatedBundles = bundles.filter(
  (path) =>
    isIncluded(path) && languages.some((language) => Object.keys(readRecord(fileIn(language, path))).length),
)

test.each(languages)('every text is translated, with its placeholders and markup: %s', (language) => {
  const rules = new Intl.PluralRules(language)
  const categories = [...new Set([...Array(200).keys()].map((number) => rules.select(number)))]
  const problems = translatedBundles.flatMap((path) => {
    const file = fileIn(language, path)
    const english = new Map(textsIn(readRecord(path)))
    const translated = new Map(textsIn(readRecord(file)))
    const missing = [...english].filter(([key, text]) => text.trim() && !translated.get(key)?.trim())
    const mismatched = [...translated].filter(
      ([key, text]) => getMarkup(text) !== getMarkup(english.get(key)),
    )
    const incomplete = formsIn(readRecord(file)).filter(([, forms]) => {
      const differ = Object.values(forms).some((text) => getMarkup(text) !== getMarkup(forms['other']))
      return differ || categories.some((name) => !forms[name])
    })
    return [
      ...incomplete.map(
        ([key]) => `${file} lacks a plural form of ${key}, or the placeholder for its number`,
      ),
      ...missing.map(([key]) => `${file} lacks ${key}`),
      ...mismatched.map(([key, text]) => `${file} has other placeholders or markup in ${key}: ${text}`),
    ]
  })
  expect(problems).toEqual([])
})

test('the first page requests its translated texts once', async () => {
  const { page, errors, requestedUrls } = await openApplication('?locale=de-at')
  const { _widgetLabel: name } = readRecord('widgets/Legend/nls/de/strings.json')
  await page.getByRole('button', { name: String(name), exact: true }).waitFor()
  expect(requestedUrls.filter((url) => url.includes('nls/'))).toEqual([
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

const testedUris = new Set<string>()
/** Texts from the services. The page keeps some of them when it opens the next application. */
const serviceTexts = new Set<string>()

const openNext = reusePage('?locale=en-xa', {
  files: { 'nls/en-xa.json': createPseudoTexts() },
  initScript: () => {
    globalThis.availableLanguages = ['en-xa']
  },
  reducedMotion: 'reduce',
  async serve(page) {
    await leaveMapBlank(page)
    page.on('response', async (response) => {
      if (/\/(portal|server)\//.test(response.url()))
        collectTexts(await response.json().catch(() => ''), serviceTexts)
    })
  },
})

// The samples contain a few texts of their own.
test.each(['config.json', ...includedExamples.filter((name) => !name.includes('samples'))])(
  'no English text is left in another language: %s',
  async (config) => {
    const application = readRecord(config) as unknown as Application
    const { page, waitForIdle } = await openNext(application)
    await page.locator('#map canvas').first().waitFor()
    await signIn(page)
    const authoredTexts = new Set<string>()
    collectTexts(application, authoredTexts)
    const expectNoEnglish = async (message: string, time?: number) => {
      // Check what loads late, too.
      await waitForIdle(time, message)
      const find = () => findUntranslated(page, new Set([...serviceTexts, ...authoredTexts]))
      await expect.poll(find, { message }).toEqual([])
    }
    await expectNoEnglish('start', 700)
    const { widgetOnScreen, widgetPool: { widgets = [], groups = [] } = {} } = application
    for (const { id, uri } of [
      ...widgetOnScreen.widgets,
      ...widgets,
      ...groups.flatMap((group) => group.widgets),
    ]) {
      if (!id || testedUris.has(uri)) continue
      testedUris.add(uri)
      await runInPage(
        page,
        `const { default: WidgetManager } = await import('kesto/WidgetManager')
        await WidgetManager.getInstance().triggerWidgetOpen('${id}')`,
      )
      await expectNoEnglish(id)
    }
  },
)
