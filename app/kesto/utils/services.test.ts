import { afterEach, beforeEach, expect, inject, test, vi } from 'vitest'
import freshPage, { setDirection } from '../testPage'
import { bindClickAndDblclickEvents, getImagesSize } from './dom'
import { getBestDisplayAttributes, getBestDisplayValue } from './fields'
import { getUniqueValues } from './layers'
import { processUrlInWidgetConfig } from './manifest'
import { getItemQueryStringByTypes } from './portalItems'
import { loadStyleLink, resolveStyleUrls } from './styles'
import { localizeNumber } from './texts'

const services = inject('services')

beforeEach(() => void freshPage())
afterEach(() => setDirection('ltr'))

test('the distinct values of a field come from the layer', async () => {
  const layer = `${services}/server/rest/services/World/MapServer/2//`
  const values = await getUniqueValues(layer, 'CONTINENT')
  expect(values.length).toBeGreaterThan(3)
  expect(new Set(values).size).toBe(values.length)
  await expect(getUniqueValues(layer, 'NO_SUCH_FIELD')).rejects.toThrow()
})

test('images measured at the same time each get their own size', async () => {
  const toUrl = (name: string) => new URL(`kesto/images/${name}`, location.origin).href
  const names = ['CorvaneBluePinCircle26.png', 'loading2.gif', 'none.png', 'CorvaneBluePinCircle26.png']
  const sizes = await Promise.allSettled(names.map((name) => getImagesSize(toUrl(name))))
  expect(sizes.map(({ status }) => status)).toEqual(['fulfilled', 'fulfilled', 'rejected', 'fulfilled'])
  const [pin, loading, , again] = sizes.map((size) => 'value' in size && size.value)
  expect(pin).toEqual([26, 26])
  expect(loading).not.toEqual(pin)
  expect(again).toEqual(pin)
  for (const url of ['images/a.png', 'data:image/png;base64,xx', '', undefined])
    await expect(getImagesSize(url as string)).rejects.toBeUndefined()
})

const date = { name: 'DAY', type: 'corvaneFieldTypeDate' }
const kind = {
  name: 'KIND',
  type: 'corvaneFieldTypeInteger',
  domain: { type: 'codedValue', codedValues: [{ code: 0, name: 'Oak' }] },
}
const size = { name: 'SIZE', type: 'corvaneFieldTypeDouble' }
const year = { name: 'YEAR', type: 'corvaneFieldTypeInteger' }

test.each([
  ['DAY', 0, /^12\/31\/1969 7:00\sPM$/],
  ['DAY', null, /^$/],
  ['KIND', 0, /^Oak$/],
  // A code without a name is still a value.
  ['KIND', 7, /^7$/],
  ['SIZE', 1234.5, /^1,234\.5$/],
  ['SIZE', 3990456, /^3,990,456$/],
  ['SIZE', 1990, /^1,990$/],
  ['YEAR', 1990, /^1990$/],
  ['SIZE', 0, /^0$/],
  ['OTHER', 5, /^$/],
])('the value of %s, %s, is shown as %s', (name, value, text) => {
  expect(getBestDisplayValue(name, { [name]: value }, [date, kind, size, year])).toMatch(text)
})

test('numbers are formatted for the locale, even if they are given as texts', () => {
  expect(['12345.5', 0, ' ', 'many', null, Number.NaN].map((value) => localizeNumber(value))).toEqual([
    '12,345.5',
    '0',
    null,
    null,
    null,
    null,
  ])
  expect(localizeNumber(2, { places: 1 })).toBe('2.0')
})

test("files in a widget's configuration are relative to its folder, unless they have a full URL", () => {
  const folder = 'https://x.org/app/widgets/Bookmark/'
  const resolve = (url: string) => processUrlInWidgetConfig(url, folder)
  expect(resolve('images/a.png')).toBe(`${folder}images/a.png`)
  for (const url of ['https://y.org/a.png', 'data:image/png;base64,AAAA', '']) expect(resolve(url)).toBe(url)
})

test('all attributes of a record are formatted for display', () => {
  const formatted = getBestDisplayAttributes({ KIND: 0, SIZE: 1234.5, OTHER: 1 }, [date, kind, size, year])
  expect(formatted).toEqual({ KIND: 'Oak', SIZE: '1,234.5', OTHER: '' })
})

test('a search for item types excludes similar types', () => {
  expect(getItemQueryStringByTypes([])).toBe('')
  const query = getItemQueryStringByTypes(['Web Map', 'WMS'])
  expect(query).toMatch(/^ \( {2}type:"Web Map" {2}OR {2}type:"WMS" {2}\) /)
  expect(query).toContain(' -type:"Web Mapping Application" ')
  expect(query).not.toContain('-type:"Web Map"')
  expect(query).not.toContain('-type:"WMS"')
})

test('a style sheet is added once for each ID, before the given element, and a missing file causes an error', async () => {
  document.head.append(Object.assign(document.createElement('style'), { id: 'next' }))
  const file = `data:text/css,${encodeURIComponent('#kesto-layout-manager { color: rgb(1, 2, 3) }')}`
  // The first one is removed before it has loaded.
  const loads = [1, 2].map(() => loadStyleLink('mine', file, 'next'))
  expect(await Promise.all(loads)).toEqual(['load', 'load'])
  expect(document.querySelectorAll('#mine')).toHaveLength(1)
  expect(document.getElementById('mine')!.nextElementSibling!.id).toBe('next')
  expect(getComputedStyle(document.getElementById('kesto-layout-manager')!).color).toBe('rgb(1, 2, 3)')
  await expect(loadStyleLink('other', `${services}/files/none.css`)).rejects.toThrow('none.css')
  for (const id of ['mine', 'next']) document.getElementById(id)!.remove()
})

test('relative URLs in a style sheet are resolved from its own URL', () => {
  const sheet = `a { background: url(images/a.png) } b { mask: url("../b.svg"), url('data:x'), url(/c.png), url(#d) }`
  expect(resolveStyleUrls(sheet, 'https://x.org/widgets/A/css/style.css')).toBe(
    `a { background: url(https://x.org/widgets/A/css/images/a.png) } b { mask: url("https://x.org/widgets/A/b.svg"), url('data:x'), url(/c.png), url(#d) }`,
  )
})

test('clicks and double clicks call separate handlers', async () => {
  const [onClick, onDouble] = [vi.fn(), vi.fn()]
  const node = document.createElement('div')
  const handle = bindClickAndDblclickEvents(node, onClick, onDouble)
  const click = (type: string, detail: number) => node.dispatchEvent(new MouseEvent(type, { detail }))
  click('click', 1)
  await vi.waitFor(() => expect(onClick).toHaveBeenCalledOnce())
  click('click', 1)
  click('click', 2)
  click('dblclick', 2)
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect([onClick.mock.calls.length, onDouble.mock.calls.length]).toEqual([1, 1])
  handle.remove()
})
