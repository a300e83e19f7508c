import { expect, it, vi } from 'vitest'
import cookie from './cookie'
import { sanitizeHTML, stripHTML } from './html'
import { loadBundle, locale } from './i18n'
import registry from './registry'
import showMarkup from './showMarkup'

it('cookies can contain any characters', () => {
  cookie.set('a b', '1=2; "ü"', { expires: 1 })
  // biome-ignore lint/suspicious/noDocumentCookie: set the cookie like another program
  document.cookie = 'raw=100%'
  expect(cookie.get('a b')).toBe('1=2; "ü"')
  expect(cookie.get('raw')).toBe('100%')
  cookie.remove('a b')
  cookie.remove('raw')
  expect(cookie.get('a b')).toBeUndefined()
  expect(cookie.getAll('raw')).toEqual([])
})

it('uses English for missing translations, and loads a failed bundle again', async () => {
  const files: Record<string, unknown> = {
    '/nls/strings.json': { _locales: ['fr'], a: 'one', b: 'two', group: { c: 'three', d: 'four' } },
    '/nls/fr/strings.json': { a: 'un', b: '', group: { c: 'trois' } },
  }
  let isDown = true
  vi.spyOn(window, 'fetch').mockImplementation(async (url) =>
    isDown ? new Response('', { status: 500 }) : Response.json(files[String(url)]),
  )
  locale.current = 'fr-ca'
  await expect(loadBundle('/nls/strings.json')).rejects.toThrow('500')
  isDown = false
  expect(await loadBundle('/nls/strings.json')).toEqual({
    a: 'un',
    b: 'two',
    group: { c: 'trois', d: 'four' },
  })
  locale.current = 'en'
  vi.restoreAllMocks()
})

it("loads modules of the build, and runs nothing outside the application's folders", async () => {
  registry.add({ 'widgets/Known/Widget': async () => ({ default: 'known' }) })
  expect(await registry.load('widgets/Known/Widget')).toBe('known')
  const outside = [
    'https://example.com/widgets/A/Widget',
    '//example.com/widgets/A',
    'widgets/../secret',
    'widgets/..%2Fsecret',
    'widgets//example.com/x',
    'widgets/A/Widget?x=',
    'widgets\\A',
    'widgets',
    'data:text/javascript,alert(1)',
    '',
  ]
  for (const id of outside) await expect(registry.load(id), id).rejects.toThrow(`There is no module "${id}"`)
  for (const id of ['widgets/Missing/Widget', 'kesto/unknown'])
    await expect(registry.load(id)).rejects.toThrow(`${id}" can't be loaded`)
})

it.each([
  ['<a href="https://example.com/" target="_top">A</a>', '_blank'],
  ['<a href="?config=other">A</a>', '_blank'],
  ['<map><area href="//example.com"></map>', '_blank'],
  ['<svg><a xlink:href="https://example.com/"><text>A</text></a></svg>', '_blank'],
  ['<a href="#more" target="_blank">A</a>', null],
  ['<a href="mailto:hall@example.com">A</a>', null],
  ['<a href="tel:+494012345">A</a>', null],
])('links never replace the application: %s', (markup, target) => {
  const link = showMarkup(document.createElement('div'), markup).querySelector('a, area')!
  expect(link.getAttribute('target')).toBe(target)
})

it('a table that is wider than its box can be scrolled', () => {
  const box = showMarkup(document.createElement('div'), '<table width="900"><tr><td>A</td></tr></table>')
  box.style.width = '200px'
  document.body.append(box)
  expect([getComputedStyle(box).overflowX, box.scrollWidth]).toEqual(['auto', 900])
  box.remove()
})

it('keeps markup, and removes everything that runs scripts', () => {
  const markup = `<b onclick="x()">A</b><img src="x" onerror="x()"><script>x()</script>
    <a href="javascript:x()">B</a><a href="https://example.com/" target="_blank">C</a>`
  const holder = document.createElement('div')
  holder.innerHTML = sanitizeHTML(markup)
  expect(holder.innerHTML).not.toMatch(/x\(\)/)
  expect(holder.querySelector('b')!.textContent).toBe('A')
  expect(holder.querySelector<HTMLAnchorElement>('a[target=_blank]')!.rel).toContain('noopener')
  expect(stripHTML('1 < 2 <i>&amp; 3</i>')).toBe('1 < 2 & 3')
  expect([sanitizeHTML(null), sanitizeHTML(0)]).toEqual(['', '0'])
})
