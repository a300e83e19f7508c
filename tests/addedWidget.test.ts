import { readFileSync } from 'node:fs'
import { expect, inject, test } from 'vitest'
import { openApplication, runInPage } from './openPage'

const application = inject('application')

/**
 * Returns a widget's files, to serve them as if they were in the built application. Other tests list the widgets there,
 * so don't add one.
 */
function createWidgetFiles(files: Record<string, string>) {
  const icon = 'images/icon.png'
  const allFiles = {
    ...files,
    [icon]: readFileSync(`${application}/widgets/samplewidgets/Simple/${icon}`),
  }
  return Object.fromEntries(Object.entries(allFiles).map(([name, text]) => [`widgets/Outside/${name}`, text]))
}

const manifest = {
  name: 'Outside',
  '2D': true,
  version: '1.0',
  label: 'Outside',
  properties: { hasLocale: false, hasUIFile: false, hasConfig: false, hasSettingPage: false },
}

test("a widget folder copied into the built application runs there, and shares the application's classes", async () => {
  const files = createWidgetFiles({
    'manifest.json': JSON.stringify(manifest),
    'css/style.css': '.outside { color: rgb(1, 2, 3) }',
    'names.js': `export const greeting = 'Hello from outside'`,
    'Widget.js': `
      import BaseWidget from 'kesto/BaseWidget'
      import CorvaneMap from 'corvane/map'
      import Editing from 'corvane/controls/editing/tools/Editing'
      import Editor from 'corvane/controls/editing/Editor'
      import LayerSwipe from 'corvane/controls/LayerSwipe'
      import BaseVersionManager from 'kesto/shared/BaseVersionManager'
      import loadInOrder from 'kesto/loaderplugins/order-loader'
      import FoldableSection from 'themes/FoldableTheme/panels/FoldablePanel/FoldableSection'
      import { greeting } from './names.js'

      export default class Widget extends BaseWidget {
        static baseClass = 'outside'
        startup() {
          super.startup()
          void loadInOrder('corvane/map,kesto/BaseWidgetPanel')
          if (!Editing || !Editor || !LayerSwipe || !FoldableSection || !new BaseVersionManager().versions) throw new Error('A module is missing.')
          this.domNode.textContent = greeting + ', ' + (this.map instanceof CorvaneMap)
        }
      }`,
  })
  const config = JSON.parse(readFileSync(`${application}/config.json`, 'utf8'))
  config.widgetOnScreen.widgets = [
    { id: 'outside', uri: 'widgets/Outside/Widget', position: { left: 9, top: 9 } },
  ]

  const { page, errors } = await openApplication('', { config, files })
  await page.getByRole('button', { name: 'Outside' }).click()
  const widget = page.locator('.outside')
  await expect.poll(() => widget.textContent()).toBe('Hello from outside, true')
  expect(await widget.evaluate((element) => getComputedStyle(element).color)).toBe('rgb(1, 2, 3)')
  // A published module loads its style sheet, too.
  const sheets = () => page.evaluate(() => [...document.styleSheets].map(({ href }) => href).join())
  await expect.poll(sheets).toContain('LayerSwipe')
  expect(errors).toEqual([])
})

test('clicking a widget with its own template activates it, and deactivates the previous one', async () => {
  const files = createWidgetFiles({
    'manifest.json': JSON.stringify({ ...manifest, properties: { ...manifest.properties, hasStyle: false } }),
    'Widget.js': `
      import BaseWidget from 'kesto/BaseWidget'
      export default class Widget extends BaseWidget {
        baseClass = 'greeting'
        templateString = '<p data-attach-point="text"></p>'
        postCreate() { this.text.textContent = this.id }
        onActive() { this.text.textContent += ' on' }
        onDeActive() { this.text.textContent += ' off' }
      }`,
  })
  const config = JSON.parse(readFileSync(`${application}/config.json`, 'utf8'))
  config.widgetOnScreen.widgets = ['first', 'second'].map((id, index) => ({
    ...{ id, uri: 'widgets/Outside/Widget', position: { left: 300, top: 100 + 100 * index } },
    inPanel: false,
  }))
  const { page, errors } = await openApplication('', { config, files })
  for (const id of ['first', 'second']) await page.locator(`#${id}`).click()
  const texts = async () => (await page.locator('.greeting').allTextContents()).sort()
  await expect.poll(texts).toEqual(['first on off', 'second on'])
  expect(errors).toEqual([])
})

test('a widget that calls its default settings `usual` keeps them', async () => {
  const files = createWidgetFiles({
    'manifest.json': JSON.stringify(manifest),
    'config.json': JSON.stringify({ size: 3 }),
    'css/style.css': '',
    'Widget.js': `
      import BaseWidget from 'kesto/BaseWidget'
      export default class Widget extends BaseWidget {
        static baseClass = 'earlier'
        static usual = { size: 2, color: 'red' }
        postCreate() {
          const { size, color } = this.config
          this.domNode.append(color + ' ' + size)
        }
      }`,
  })
  const config = JSON.parse(readFileSync(`${application}/config.json`, 'utf8'))
  config.widgetOnScreen.widgets = [
    { id: 'outside', uri: 'widgets/Outside/Widget', position: { left: 9, top: 9 } },
  ]
  const { page, errors } = await openApplication('', { config, files })
  await page.getByRole('button', { name: 'Outside' }).click()
  await expect.poll(() => page.locator('.earlier').textContent()).toContain('red 3')
  expect(errors).toEqual([])
})

test("a widget from outside can use the application's controls to find and show places", async () => {
  const properties = { ...manifest.properties, hasStyle: false }
  const files = createWidgetFiles({
    'manifest.json': JSON.stringify({ ...manifest, properties }),
    'Widget.js': `
      import LayerInfos from 'kesto/LayerInfos/LayerInfos'
      import BaseWidget from 'kesto/BaseWidget'
      import { findFeature } from 'kesto/places/findRecords'
      import PlaceFinder from 'kesto/places/PlaceFinder'
      import showFeatures from 'corvane/map/showFeatures'

      /** The park at a place that was searched or clicked. */
      export default class Widget extends BaseWidget {
        postCreate() {
          super.postCreate()
          const { map, appConfig } = this
          this.output = document.createElement('output')
          const search = document.createElement('div')
          this.domNode.append(search, this.output)
          const texts = { header: 'Which park is this?', addressTitle: 'Here' }
          this.finder = this.own(new PlaceFinder({ map, portalUrl: appConfig.portalUrl, ...texts }, search))
          this.finder.on('place', (place) => this.load((signal) => this.find(place, signal), (park) => this.show(park), this.output))
        }
        async find(place, signal) {
          const layers = await LayerInfos.getInstance(this.map, this.map.itemInfo)
          const parks = layers.find({ title: 'Parks' })
          const park = await findFeature(await parks.getLayerObject(), place.geometry, this.map, signal)
          park?.setInfoTemplate(await parks.loadInfoTemplate())
          return park
        }
        show(park) {
          this.output.textContent = park ? park.getTitle() : 'No park'
          if (park) void showFeatures(this.map, [park])
        }
        onOpen() { this.finder.activate() }
        onClose() { this.finder.deactivate() }
      }`,
  })
  const config = JSON.parse(readFileSync(`${application}/configs/neighbourhood.json`, 'utf8'))
  config.widgetPool.widgets = [{ id: 'outside', uri: 'widgets/Outside/Widget', openAtStart: true }]
  const { page, errors } = await openApplication('?config=configs/neighbourhood.json', {
    files: { ...files, 'configs/neighbourhood.json': JSON.stringify(config) },
  })
  const search = page.locator('.kesto-place-finder input')
  await search.fill('Thistle Park')
  await search.press('Enter')
  const output = page.locator('output')
  await expect.poll(() => output.textContent()).toBe('Thistle Park')
  await expect.poll(() => page.getByText('Zoom to').isVisible()).toBe(true)
  expect(errors).toEqual([])
})

test('if the application lacks a setting, the widget reads it from its own file, even if that was edited', async () => {
  const path = 'configs/neighbourhood.json'
  const config = JSON.parse(readFileSync(`${application}/${path}`, 'utf8'))
  const { maxBufferDistance: _, ...rest } = config.widgetPool.widgets[0].config
  config.widgetPool.widgets[0].config = rest
  const settingsFile = 'widgets/NearMe/config.json'
  const defaults = JSON.parse(readFileSync(`${application}/${settingsFile}`, 'utf8'))
  const { page, errors } = await openApplication(`?config=${path}`, {
    files: {
      [path]: JSON.stringify(config),
      [settingsFile]: JSON.stringify({ ...defaults, maxBufferDistance: 7 }),
    },
  })
  await expect
    .poll(() => page.locator('.kesto-widget-nearme input[type=range]').getAttribute('max'))
    .toBe('7')
  const maxDistance = runInPage(
    page,
    `const { default: WidgetManager } = await import('kesto/WidgetManager')
    const manager = WidgetManager.getInstance()
    const setting = await manager.loadWidgetSettingPage(manager.appConfig.getConfigElementById('nearMe'))
    return setting.defaults.maxBufferDistance`,
  )
  expect(await maxDistance).toBe(7)
  expect(errors).toEqual([])
})
