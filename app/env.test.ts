import findTranslation from 'toolkit/findTranslation'
import { readCookies, readQuery, selectLocale } from 'toolkit/locale'
import { afterEach, expect, test } from 'vitest'
import { _setRTL, getFolder } from './env'
import { loadResources, testLoad } from './simpleLoader'

afterEach(() => _setRTL('en'))

test('parameters of a URL are decoded unless an escape is invalid, and cookies are read as they are', () => {
  expect(readQuery('?config=x=y&title=50%25%zz&mode&a=1&a=2%20b')).toEqual({
    config: 'x',
    title: '50%25%zz',
    mode: undefined,
    a: '2 b',
  })
  expect(readCookies('a=1; b=%20x; c')).toEqual({ a: '1', b: '%20x' })
})

test.each([
  ['/apps/a/index.jsp', '/apps/a/'],
  ['/apps/a/', '/apps/a/'],
  ['/', '/'],
  ['//other.example/..%2f/', '/other.example/..%2f/'],
  ['/apps/a/view', false],
])('the page at %s is in the folder %s', (url, folder) => expect(getFolder(url)).toBe(folder))

const signedIn = { corvane_auth: escape('{"name":"Zoë Łuk","culture":"FR"}') }

test.each([
  ['the URL takes precedence', { locale: 'AR-SA' }, { pfb_app_locale: 'de' }, 'ar-sa'],
  ['an invalid locale in the URL is ignored', { locale: 'ar "x' }, { pfb_app_locale: 'de' }, 'de'],
  ['an outdated language code is replaced', { locale: 'iw-IL' }, {}, 'he-il'],
  ['the application uses its own cookie', {}, { ...signedIn, pfb_app_locale: 'de', pfb_locale: 'it' }, 'de'],
  [
    'the builder uses its own cookie',
    { mode: 'config' },
    { ...signedIn, pfb_app_locale: 'de', pfb_locale: 'it' },
    'it',
  ],
  ['without a cookie, the user’s account decides', {}, signedIn, 'fr'],
  ['a damaged sign-in cookie is ignored', {}, { corvane_auth: '{"culture' }, 'pt-br'],
])('locale: %s', (_, query, cookies, locale) => {
  expect(selectLocale({ query, cookies, browser: 'pt-BR' })).toBe(locale)
})

const translations = ['ar', 'de', 'he', 'nb', 'pt-br', 'pt-pt', 'zh-cn', 'zh-hk', 'zh-tw']

test.each([
  ['de-at', 'de'],
  ['no', 'nb'],
  ['nn-no', 'nb'],
  ['iw', 'he'],
  ['pt', 'pt-br'],
  ['pt-ao', 'pt-pt'],
  ['zh', 'zh-cn'],
  ['zh-sg', 'zh-cn'],
  ['zh-hant', 'zh-tw'],
  ['zh-hant-hk', 'zh-hk'],
  ['zh-mo', 'zh-tw'],
  ['en-gb', undefined],
])('for the locale "%s", the translation is "%s"', (locale, name) => {
  expect(findTranslation(locale, [...translations, 'no locale'])).toBe(name)
})

test('the direction and classes of the page follow the locale', () => {
  const root = document.documentElement
  root.className = ''
  _setRTL('ar-sa')
  expect([root.dir, root.className, globalThis.isRTL]).toEqual(['rtl', 'corvaneRtl kesto-rtl ar-sa ar', true])
  root.className = ''
  _setRTL('fr')
  expect([root.dir, root.className, globalThis.isRTL]).toEqual(['ltr', 'corvaneLtr kesto-ltr fr', false])
})

test('scripts and styles are counted as they load, and a missing one rejects', async () => {
  const style = `${URL.createObjectURL(new Blob(['']))}#.css`
  const script = URL.createObjectURL(new Blob(['globalThis.ran = true'], { type: 'text/javascript' }))
  const counts: number[] = []
  await loadResources([script, style, script], undefined, (_, count) => counts.push(count))
  expect(counts).toEqual([1, 2])
  expect(globalThis).toHaveProperty('ran', true)
  await expect(testLoad({ test: false, failure: 'missing/none.js' })).rejects.toThrow('missing/none.js')
  await testLoad({ test: true, failure: 'missing/none.js' })
})
