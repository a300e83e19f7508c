import { readFileSync } from 'node:fs'
import { expect, inject, test } from 'vitest'
import { confirmSettings, save, waitForMapFrame } from './builderPage'
import { openApplication, reusePage, runInPage } from './openPage'

const application = inject('application')
const properties = { hasLocale: false, hasUIFile: false, hasConfig: false, hasStyle: false }
const manifest = { name: 'Outside', '2D': true, version: '1.0', label: 'Outside' }
const settingProperties = { hasSettingUIFile: false, hasSettingLocale: false, hasSettingStyle: false }

/** Classes in plain JavaScript. Their fields are set after the constructor of the base class has finished. */
const files = {
  'widgets/Outside/manifest.json': JSON.stringify({
    ...manifest,
    properties: { ...properties, ...settingProperties },
  }),
  'widgets/Outside/images/icon.png': readFileSync(
    `${application}/widgets/samplewidgets/Simple/images/icon.png`,
  ),
  'widgets/Outside/Widget.js': `
    import BaseWidget from 'kesto/BaseWidget'

    export default class Widget extends BaseWidget {
      baseClass = 'outside'
      greeting = 'Hello <b>all</b>'
      label = 'Nobody'
      config = { from: 'nowhere', sign: '.' }
      templateString =
        '<p data-attach-point="first">\${greeting}, \${label} from \${config.from}\${config.sign}</p><ul data-attach-point="list"></ul>'
      list
      postCreate() {
        this.first.append('!')
        this.list.append(document.createElement('li'))
      }
      startup() {}
    }`,
  'widgets/Outside/setting/Setting.js': `
    import BaseWidgetSetting from 'kesto/BaseWidgetSetting'

    export default class Setting extends BaseWidgetSetting {
      baseClass = 'outside-setting'
      templateString = '<div><input data-attach-point="nameBox"></div>'
      setConfig({ name }) { this.nameBox.value = name }
      getConfig() { return { name: this.nameBox.value } }
    }`,
  'themes/OutsideTheme/nls/strings.json': '{ "close": "Put away" }',
  'themes/OutsideTheme/panels/OutsidePanel/Panel.js': `
    import BaseWidgetFrame from 'kesto/BaseWidgetFrame'
    import BaseWidgetPanel from 'kesto/BaseWidgetPanel'

    class Frame extends BaseWidgetFrame {
      templateString = '<section><h3>Tool</h3><div data-attach-point="containerNode"></div></section>'
    }
    export default class Panel extends BaseWidgetPanel {
      baseClass = 'outside-panel'
      animationDuration = 5000
      openAnimation = 'fadeIn'
      templateString =
        '<div><button data-attach-point="closeNode">\${nls.close} \${label}</button><div data-attach-point="containerNode"></div></div>'
      createFrame() { return new Frame() }
      startup() {
        super.startup()
        this.closeNode.addEventListener('click', () => this.panelManager.closePanel(this))
      }
    }`,
  'themes/OutsideTheme/panels/StaticPanel/Panel.js': `
    import BaseWidgetPanel from 'kesto/BaseWidgetPanel'

    export default class Panel extends BaseWidgetPanel {
      static baseClass = 'static-panel'
      static templateString = '<section></section>'
    }`,
  'widgets/Outside/Finder.js': `
    export default class Finder {
      static add(browser) { browser.plugIn = new Finder() }
      fetchData() { globalThis.isCalled = true }
    }`,
}

const config = JSON.parse(readFileSync(`${application}/config.json`, 'utf8'))
config.widgetOnScreen.widgets = [
  {
    id: 'outside',
    uri: 'widgets/Outside/Widget',
    openAtStart: true,
    position: { left: 9, top: 9 },
    config: { from: 'here' },
  },
]
const openNext = reusePage('', { files }, () => Promise.resolve())

/** Responds to each request with the first record whose key is in the URL. */
const mockFetch = (responses: Record<string, object>) => `
  const fetch = (globalThis.ownFetch ??= globalThis.fetch)
  globalThis.fetch = async (url, options) => {
    const found = Object.entries(${JSON.stringify(responses)}).find(([part]) => String(url).includes(part))
    return found ? Response.json(found[1]) : fetch(url, options)
  }`

/** What modules by other developers import, what they do with it, and the result. */
const apiCases: Record<string, [code: string, result: unknown]> = {
  'kesto/BaseWidget: template, CSS class, and elements': [
    `const { innerHTML, classList } = await wait(() => document.querySelector('#outside li')?.closest('#outside'))
    return [innerHTML, classList.contains('outside')]`,
    [
      '<p data-attach-point="first">Hello &lt;b&gt;all&lt;/b&gt;, Outside from here.!</p><ul data-attach-point="list"><li></li></ul>',
      true,
    ],
  ],
  "kesto/BaseWidgetPanel and its frames: a theme's own template, options, and texts": [
    `const uri = 'themes/OutsideTheme/panels/OutsidePanel/Panel'
    await wait(() => _panelManager.map)
    const element = { id: 'inside', uri: 'widgets/Outside/Widget', label: 'Tools' }
    const panel = await _panelManager.showPanel({ ...element, panel: { uri, options: { animationDuration: 0 } } })
    const widget = await wait(() => panel.domNode.querySelector('h3 + div > #inside'))
    const { textContent } = panel.closeNode
    panel.closeNode.click()
    return [textContent, panel.domNode.classList.contains('outside-panel'), !!widget, panel.state]`,
    ['Put away Tools', true, true, 'closed'],
  ],
  'kesto/BaseWidgetPanel with a static template and class: its content scrolls': [
    `const uri = 'themes/OutsideTheme/panels/StaticPanel/Panel'
    await wait(() => _panelManager.map)
    const panel = await _panelManager.showPanel({ id: 'static', uri: 'widgets/Outside/Widget', panel: { uri } })
    const { localName, classList } = panel.domNode
    return [localName, classList.contains('static-panel'), getComputedStyle(panel.domNode).overflow]`,
    ['section', true, 'auto'],
  ],
  'widgets/Draw/Widget': [
    `const manager = (await get('kesto/WidgetManager')).getInstance()
    await wait(() => manager.map)
    const draw = await manager.loadWidget({ id: 'draw', uri: 'widgets/Draw/Widget' })
    const names = ['pointSection', 'settingContent', 'measureSection', 'showMeasure', 'showMeasureLabel', 'areaMeasure', 'btnUndo']
    return names.filter((name) => !(draw[name] instanceof HTMLElement))`,
    [],
  ],
  'kesto/BaseWidgetSetting and kesto/WidgetManager': [
    `const manager = (await get('kesto/WidgetManager')).getInstance()
    const element = (await wait(() => manager.appConfig)).getConfigElementById('outside')
    const page = await manager.loadWidgetSettingPage(element)
    page.startup()
    page.setConfig({ name: 'a' })
    const { i18n } = await manager.loadWidgetSettingPageResources(element)
    return [page.getConfig(), page.domNode.className, i18n]`,
    [{ name: 'a' }, 'kesto-widget-setting outside-setting', {}],
  ],
  'corvane/controls/SingleFilter': [
    `const SingleFilter = await get('corvane/controls/SingleFilter')
    const fields = ['KIND', 'NAME'].map((name) => ({ name, type: 'corvaneFieldTypeString' }))
    const mapLayer = { id: 'a', url: '/server/rest/services/A/FeatureServer/0' }
    const row = new SingleFilter({ mapLayer, fields: [], version: 11 }).placeAt(document.body)
    row.init({ mapLayer, fields, version: 11 })
    const [field, operator] = [row.fieldsSelect.getValue(), kestoNls.filterBuilder.stringOperatorContains]
    const fieldObj = { name: 'NAME', label: 'NAME', shortType: 'string' }
    row.init({ part: { fieldObj, operator, valueObj: { value: 'oa' } } })
    const values = []
    row.onValueChange = () => values.push(row.getValue().value)
    const box = row.domNode.querySelector('.value input')
    box.value = 'oak'
    box.dispatchEvent(new Event('change'))
    const part = { fieldObj, operator, valueObj: row.getValue() }
    return [field, values, row.builtSingleFilterString(part), row.buildFriendlyTextExpr(part)]`,
    ['KIND', ['oak'], { whereClause: "NAME LIKE '%oak%'" }, "NAME contains 'oak'"],
  ],
  'corvane/controls/BrowseItems': [
    `const BrowseItems = await get('corvane/controls/BrowseItems')
    new BrowseItems({ portalUrl: '/portal', plugin: 'widgets/Outside/Finder' }).startup()
    return wait(() => globalThis.isCalled)`,
    true,
  ],
  'kestoNls: filter texts': [
    `const { filterBuilder } = kestoNls
    return ['invalidSQL', 'cantParseSQL'].map((name) => filterBuilder[name] === filterBuilder.error[name])`,
    [true, true],
  ],
  'corvane/tasks/GenerateRendererTask': [
    `${mockFetch({
      generateRenderer: { type: 'uniqueValue', field1: 'A', uniqueValueInfos: [{ value: 3 }, { value: 5 }] },
      query: { features: [{ attributes: { MIN_A: 2, max_a: 9 } }] },
    })}
    const [Task, Parameters, Definition] = await Promise.all(
      ['GenerateRendererTask', 'GenerateRendererParameters', 'UniqueValueDefinition'].map((name) => get('corvane/tasks/' + name)),
    )
    const classificationDefinition = Object.assign(new Definition(), { attributeField: 'A' })
    const task = new Task('/a/MapServer/0', { checkValueRange: true })
    const { infos } = await task.execute(Object.assign(new Parameters(), { classificationDefinition }))
    return infos.map(({ value }) => value)`,
    [2, 9],
  ],
  'corvane/tasks/vettra/ReviewerResultsTask': [
    `${mockFetch({ updateLifecycleStatus: {} })}
    const Task = await get('corvane/tasks/vettra/ReviewerResultsTask')
    const Filters = await get('corvane/tasks/vettra/ReviewerFilters')
    return new Task('/a').updateLifecycleStatus(1, 2, 'me', new Filters())`,
    { featureEditResults: [] },
  ],
  'kesto/PopupActions/PopupAction': [
    `const PopupAction = await get('kesto/PopupActions/PopupAction')
    const Graphic = await get('corvane/graphic')
    const map = await wait(() => globalThis._viewerMap?.loaded && _viewerMap)
    const { infoWindow } = map
    const events = []
    const buttonInfo = { label: 'Mine', baseClass: 'mine', onClick: ({ attributes }) => events.push(attributes.A) }
    const action = new PopupAction({ popupUnion: { bigScreen: infoWindow }, buttonInfo })
    action.on('selectionChange', ({ attributes }, { target }) => events.push(attributes.A, target === infoWindow))
    infoWindow.setFeatures([new Graphic(map.extent.getCenter(), null, { A: 1 })])
    infoWindow.domNode.querySelector('.mine').click()
    action.destroy()
    return [events, infoWindow.domNode.querySelector('.mine')]`,
    [[1, true, 1], null],
  ],
  'kesto/CSVUtils': [
    `const CSVUtils = await get('kesto/CSVUtils')
    const fields = [{ name: 'A', alias: 'First' }, { name: 'B' }]
    const { datas, columns } = CSVUtils._formattedData({ fields }, [{ A: 0, B: 'x, y' }], fields, {})
    const text = await CSVUtils._createCSVStr(datas, columns)
    const saved = []
    document.body.addEventListener('click', (event) => {
      event.preventDefault()
      saved.push(event.target.download)
    }, { once: true })
    await CSVUtils._download('a.csv', text)
    const { data, outFields } = await CSVUtils._getExportData({ fields, graphics: [{ attributes: { A: 1 } }] })
    return [text, saved, data, outFields.length]`,
    ['First,B\r\n0,"x, y"\r\n', ['a.csv'], [{ A: 1 }], 2],
  ],
  'kesto/exportUtils': [
    `const exportUtils = await get('kesto/exportUtils')
    const FeatureSet = await get('corvane/tasks/FeatureSet')
    const data = Object.assign(new FeatureSet({ features: [{ attributes: { A: 1 } }] }), { fieldAliases: {} })
    const source = exportUtils.createDataSource({ type: exportUtils.TYPE_FEATURESET, filename: 'a', data })
    source.setFormat(exportUtils.FORMAT_CSV)
    return source.getExportString()`,
    'A\r\n1\r\n',
  ],
  'kesto/controls/TileLayoutContainer': [
    `const TileLayoutContainer = await get('kesto/controls/TileLayoutContainer')
    const items = [1, 2, 3].map(() => document.createElement('div'))
    const options = { strategy: 'fixCols', maxCols: 3, itemSize: { height: '50%' }, items, style: { width: '300px' } }
    const tiles = new TileLayoutContainer(options).placeAt(document.body)
    tiles.startup()
    const { strategy, itemSize, maxCols } = tiles
    Object.assign(tiles, { maxCols: 1, itemSize: { height: 20 } })
    tiles.resize()
    return [strategy, itemSize.height, maxCols, items[2].style.top]`,
    ['fixCols', '50%', 3, '70px'],
  ],
  'kesto/controls/URLInput': [
    `const URLInput = await get('kesto/controls/URLInput')
    const box = new URLInput()
    box.set('placeholder', 'Address')
    box.set('value', 'a')
    const before = box.get('value')
    box.setValue('b')
    return [box.inputNode.placeholder, before, box.value]`,
    ['Address', 'a', 'b'],
  ],
  'kesto/controls/GpChooserFromPortal': [
    `const GpChooserFromPortal = await get('kesto/controls/GpChooserFromPortal')
    return new GpChooserFromPortal({ portalUrl: '/portal' }).gpServiceBrowser.declaredClass`,
    'kesto.controls.GpServiceBrowser',
  ],
}

const helpers = `
  globalThis.fetch = globalThis.ownFetch ?? globalThis.fetch
  const get = async (id) => (await import(id)).default
  const wait = async (find) => {
    for (let i = 0; i < 600 && !find(); i++) await new Promise((resolve) => setTimeout(resolve, 50))
    return find()
  }
`

test.each(Object.entries(apiCases))('%s', async (_, [code, result]) => {
  const { page, errors } = await openNext(config)
  expect(await runInPage(page, helpers + code)).toEqual(result)
  expect(errors).toEqual([])
})

test('the builder gives a settings page by another developer its settings, and saves what it returns', async () => {
  const stored = { name: 'Ann' }
  const [widget] = config.widgetOnScreen.widgets
  const { page, errors } = await openApplication('builder/#tools', {
    config: { ...config, widgetOnScreen: { widgets: [{ ...widget, config: stored }] } },
    files,
  })
  await waitForMapFrame(page)
  await confirmSettings(page, 'outside settings')
  const { widgetOnScreen } = await save(page)
  expect(widgetOnScreen.widgets[0].config).toEqual(stored)
  expect(errors).toEqual([])
})

test('a widget added to a built application uses its texts in the language of the page', async () => {
  const folder = 'widgets/Outside/'
  const translated = {
    ...files,
    [`${folder}manifest.json`]: JSON.stringify({
      ...manifest,
      properties: { ...properties, hasLocale: true },
    }),
    [`${folder}nls/strings.json`]: '{ "_widgetLabel": "Outside" }',
    [`${folder}nls/de/strings.json`]: '{ "_widgetLabel": "Draußen" }',
  }
  const { page, errors } = await openApplication('?locale=de', { config, files: translated })
  await expect.poll(() => page.locator('.outside p').textContent()).toContain('Draußen')
  expect(errors).toEqual([])
})
