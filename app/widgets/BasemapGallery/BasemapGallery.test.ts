import IdentityManager from 'corvane/IdentityManager'
import type CorvaneMap from 'corvane/map'
import type { LiveAppConfig } from 'kesto/AppConfig'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterEach, expect, inject, it, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import texts from './nls/strings.json'
import nls from './setting/nls/strings.json'
import Setting from './setting/Setting'
import settingTemplate from './setting/Setting.html?raw'
import utils, { type BasemapRecord } from './utils'
import Widget from './Widget'
import templateString from './Widget.html?raw'
import './css/style.css'
import './setting/css/style.css'

const services = inject('services')
const portalUrl = `${services}/portal`
const mercator = { wkid: 102100 }
const mapService = (name: string) => ({ url: `${services}/server/rest/services/${name}/MapServer` })
const basemap = (title: string, ...layers: object[]): BasemapRecord => ({
  title,
  layers,
  spatialReference: mercator,
})

let map: CorvaneMap
const opened: { destroy(): void }[] = []
afterEach(() => {
  for (const thing of opened.splice(0)) thing.destroy()
  vi.restoreAllMocks()
})

async function setUp(basemaps?: BasemapRecord[], width = 400) {
  map = await openWebMap('world-cities')
  opened.push(map)
  const frame = document.createElement('div')
  frame.style.width = `${width}px`
  map.container.after(frame)
  const options = {
    id: 'gallery',
    name: 'BasemapGallery',
    folderUrl: '/widgets/BasemapGallery/',
    map,
    config: { basemapGallery: { basemaps } },
    appConfig: { portalUrl } as LiveAppConfig,
  }
  return { frame, options }
}

async function open(basemaps?: BasemapRecord[], width?: number) {
  const { frame, options } = await setUp(basemaps, width)
  const widget = new Widget({ ...options, nls: texts, templateString })
  opened.push(widget)
  frame.append(widget.domNode)
  widget.startup()
  await vi.waitUntil(() => widget.basemapGallery?.loaded)
  return widget
}

const titlesIn = (node: HTMLElement) =>
  [...node.querySelectorAll('.corvaneBasemapGalleryLabelContainer')].map((label) => label.textContent)

it('lists the portal’s basemaps with the current one selected, and switches to another', async () => {
  const widget = await open()
  const titles = titlesIn(widget.domNode)
  expect(titles).toEqual(expect.arrayContaining(['Light', 'Dark', 'Countries']))
  expect(new Set(titles).size).toBe(titles.length)
  const selected = () => titlesIn(widget.domNode.querySelector('.corvaneBasemapGallerySelectedNode')!)
  expect(selected()).toEqual(['Dark'])
  await userEvent.click(widget.domNode.querySelector('img[alt="Light"]')!)
  await expect.poll(() => map.getLayer(map.layerIds[0]!)!.url).toMatch(/Light/)
  expect(selected()).toEqual(['Light'])
})

it('lists the configured basemaps that fit the map, and then the web map’s own', async () => {
  const widget = await open(
    [
      basemap('Bing', { type: 'BingMapsRoad' }),
      basemap('', mapService('Dark')),
      { ...basemap('Degrees', mapService('Dark')), spatialReference: { wkid: 4326 } },
      {
        ...basemap('By hand', mapService('Light')),
        spatialReference: undefined,
        thumbnailUrl: 'images/icon.png',
      },
    ],
    210,
  )
  expect(titlesIn(widget.domNode)).toEqual(['By hand', 'Dark'])
  const [image, webMapImage] = widget.domNode.querySelectorAll('img')
  expect(image!.src).toMatch(/widgets\/BasemapGallery\/images\/icon.png$/)
  expect(webMapImage!.src).toMatch(/world-cities\/info\/thumbnail/)
  const widths = () =>
    [...widget.domNode.querySelectorAll<HTMLElement>('.corvaneBasemapGalleryNode')].map(
      ({ style }) => style.width,
    )
  expect(widths()).toEqual(['85px', '85px'])
  widget.domNode.parentElement!.style.width = '209px'
  widget.resize()
  expect(widths()).toEqual(['189px', '189px'])
})

test('only thumbnails from the portal get its token', () => {
  const credential = IdentityManager.registerToken({ server: `${portalUrl}/sharing`, token: 'abc' })
  const portalThumbnail = `${portalUrl}/sharing/rest/content/items/a/info/a.png`
  expect(utils.getThumbnail(portalThumbnail.replace(/^http:/, ''), '/w/')).toBe(
    `${portalThumbnail}?token=abc`,
  )
  expect(utils.getThumbnail('//x.org/a.png', '/w/')).toBe('http://x.org/a.png')
  credential.destroy()
})

test('thumbnail URLs are stored without scheme, query, and token', () => {
  expect(
    ['https://x.org/a.png?token=abc', '//x.org/a/?b', 'images/a.png?b', 'http://x.org/a/', ''].map(
      utils.getStanderdUrl,
    ),
  ).toEqual(['//x.org/a.png', '//x.org/a', 'images/a.png?b', '//x.org/a/', null])
})

const vectorTiles = (styleUrl: string) => ({ type: 'VectorTileLayer', styleUrl })

test.each([
  [[{ url: 'http://x.org/a' }], [{ url: 'https://x.org/a?f=json' }], true, true],
  [[{ url: '/server/a' }], [{ url: `${location.origin}/Server/a/` }], true, true],
  [[{ url: '//a' }, { url: '//b' }], [{ url: '//b' }, { url: '//a' }], false, true],
  [[{ type: 'BingMapsRoad' }], [{ type: 'BingMapsRoad', opacity: 0.5 }], true, true],
  [[{ type: 'OpenStreetMap' }], [{ type: 'BingMapsRoad' }], false, true],
  [[vectorTiles('/day.json')], [vectorTiles(`${location.origin}/day.json`)], true, true],
  [[vectorTiles('/day.json')], [vectorTiles('/night.json')], false, false],
])(
  '%j and %j are the same basemap in this order: %s, in any order: %s',
  (one, other, inOrder, inAnyOrder) => {
    const [a, b] = [basemap('A', ...one), basemap('B', ...other)]
    expect([utils.compareSameBasemapByOrder(a, b), utils.compareSameBasemap(a, b)]).toEqual([
      inOrder,
      inAnyOrder,
    ])
  },
)

async function openSetting(basemaps?: BasemapRecord[]) {
  const { frame, options } = await setUp(basemaps, 800)
  document.getElementById(kestoConfig.mainPageId)!.style.height = '700px'
  const page = new Setting({ ...options, nls, templateString: settingTemplate })
  opened.push(page)
  frame.append(page.domNode)
  page.startup()
  return page
}

const dialog = () => document.querySelector('.kesto-popup')!
const field = (placeholder: string) =>
  [...dialog().querySelectorAll<HTMLInputElement>(`input[placeholder="${placeholder}"]`)].at(-1)!
const ok = () =>
  [...dialog().querySelectorAll('button')].find(
    (button) => button.textContent === 'OK' && button.checkVisibility(),
  )!

it('the settings page lists the portal’s basemaps if none are configured', async () => {
  const page = await openSetting()
  await expect.poll(() => page.basemaps.length).toBeGreaterThan(4)
  const [first] = page.basemaps
  expect(first).toMatchObject({ title: 'Light', thumbnailUrl: expect.stringMatching(/^\/\//) })
})

it('only unused titles and services that fit the map are accepted, and a layer’s other settings are kept', async () => {
  const translucent = { ...mapService('Light'), opacity: 0.5 }
  const page = await openSetting([basemap('One', translucent), basemap('Two', mapService('Dark'))])
  page._openEdit(page.basemaps[0])
  await expect.poll(() => ok().disabled).toBe(false)
  await userEvent.fill(field('Basemap Title'), 'Two')
  expect(ok().disabled).toBe(true)
  await userEvent.click(
    [...dialog().querySelectorAll('button')].find((button) => button.textContent === 'Add Basemap Layer')!,
  )
  await userEvent.type(field('Layer URL'), 'http')
  expect(dialog().textContent).toContain("A basemap 'Two' exists already. Please choose another title.")
  await userEvent.fill(field('Basemap Title'), 'Three')
  expect(ok().disabled).toBe(true)
  const enterUrl = async (url: string) => {
    await userEvent.fill(field('Layer URL'), url)
    await userEvent.tab()
  }
  await enterUrl(`${services}/server/rest/services/World/FeatureServer`)
  await expect.poll(() => dialog().textContent).toContain(nls.invalidBasemapUrl1)
  await enterUrl(mapService('UnitedStates').url)
  await expect.poll(() => dialog().textContent).toContain(nls.invalidBasemapUrl2)
  await userEvent.type(field('Layer URL'), '/')
  expect(dialog().textContent).toContain(nls.invalidBasemapUrl2)
  await enterUrl(`${mapService('World').url}/`)
  await expect.poll(() => ok().disabled).toBe(false)
  await userEvent.click(ok())
  expect(page.basemaps).toMatchObject([
    { title: 'Three', layers: [translucent, { url: mapService('World').url }] },
    { title: 'Two' },
  ])
})
