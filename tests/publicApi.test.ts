import { expect, test } from 'vitest'
import { leaveMapBlank, openApplication, runInPage } from './openPage'

/** This code runs before each of those below. It provides the map, a node for a control, and a function that waits. */
const setup = `
  const map = _viewerMap
  const makeNode = () => map.container.parentElement.appendChild(document.createElement('div'))
  const until = async (isDone) => {
    for (let tries = 600; tries && !isDone(); tries--) await new Promise((next) => setTimeout(next, 50))
    return isDone()
  }
  const services = location.origin + '/server/rest/services/'
`

/**
 * What modules by other developers import from the application, with what they get. All of it has to work, even if
 * nothing here uses it.
 */
const apiCases: [name: string, code: string, expected: unknown][] = [
  [
    'modules with functions, which also export them as one object',
    `const ids = ['symbols/jsonUtils', 'renderers/jsonUtils', 'geometry/jsonUtils', 'urlUtils', 'deferredUtils', 'lang']
    const formats = ['JpgPlus', 'LercCodec', 'Png', 'Raw', 'Zlib'].map((name) => 'layers/rasterFormats/' + name)
    const modules = await Promise.all([...ids, ...formats].map((id) => import('corvane/' + id)))
    return [modules.every((module) => module.default), modules[0].default.fromJson === modules[0].fromJson]`,
    [true, true],
  ],
  [
    'corvane/controls/SingleFilter: the same class as in kesto',
    `const names = ['corvane', 'kesto'].map((folder) => import(folder + '/controls/SingleFilter'))
    const [one, other] = await Promise.all(names)
    return !!one.default && one.default === other.default`,
    true,
  ],
  [
    'corvane/nls/jsapi: texts of the analysis tools',
    `const { default: jsapi } = await import('corvane/nls/jsapi')
    return [typeof jsapi.analysisTools.aggregateTool, typeof jsapi.common.close]`,
    ['string', 'string'],
  ],
  [
    'corvane/geometry/Rect: its extent and JSON',
    `const { default: Rect } = await import('corvane/geometry/Rect')
    const rect = new Rect(10, 50, 30, 20, map.spatialReference)
    const { xmin, ymin, xmax, ymax } = rect.getExtent()
    return [xmin, ymin, xmax, ymax, rect.toJson().width]`,
    [10, 30, 40, 50, 30],
  ],
  [
    'corvane/symbols/SimpleMarkerSymbol.STYLE_SOLID',
    `const { default: Symbol } = await import('corvane/symbols/SimpleMarkerSymbol')
    const style = Symbol.STYLE_SOLID
    return [typeof style, new Symbol(style, 10).toJson().style]`,
    ['string', 'corvaneSMSCircle'],
  ],
  [
    'corvane/orlune/Portal: an array as a result, and a marketplace listing',
    `const { PortalResult, PortalListing } = await import('corvane/orlune/Portal')
    const listing = new PortalListing({ itemId: 'a', banner: 'b.png' }, 'https://portal.example/')
    return [await PortalResult([1, 2, 3]).total, listing.banner, listing.properties.version]`,
    [3, 'https://portal.example/content/listings/a/info/b.png', '1.0'],
  ],
  [
    'corvane/controls/analysis/utils.createPointFeatureCollection, with an image that any page can load',
    `const { default: utils } = await import('corvane/controls/analysis/utils')
    const { layerDefinition } = utils.createPointFeatureCollection('Places')
    const { symbol } = layerDefinition.drawingInfo.renderer
    const image = Object.assign(new Image(), { src: symbol.url })
    await image.decode()
    return [layerDefinition.name, new URL(symbol.url).href === symbol.url, image.naturalWidth > 0]`,
    ['Places', true, true],
  ],
  [
    'corvane/tasks/Task: a derived task reports its result or error',
    `const { default: Task } = await import('corvane/tasks/Task')
    const { default: request } = await import('corvane/request')
    class Namer extends Task {
      constructor(url) {
        super(url)
        this._eventMap = { 'name-complete': ['name'] }
        this.registerConnectEvents()
      }
      onNameComplete() {}
      execute(callback, errback) {
        const deferred = {}
        const result = new Promise((resolve, reject) => Object.assign(deferred, { resolve, reject }))
        const { _successHandler, _errorHandler } = this
        request({ url: this._url.path, content: { ...this._url.query, f: 'json' } }).then(
          ({ mapName }) => _successHandler.call(this, [mapName], 'onNameComplete', callback, deferred),
          (error) => _errorHandler(error, errback, deferred),
        )
        return result
      }
    }
    const events = []
    const task = new Namer(services + 'Light/MapServer')
    task.on('name-complete', ({ name }) => events.push(name))
    events.push(await task.execute((name) => events.push(name)))
    const failing = new Namer(services + 'Nowhere/MapServer')
    failing.on('error', ({ error }) => events.push(error.code))
    await failing.execute(null, () => events.push('errback')).catch(() => events.push('rejected'))
    return events`,
    ['Light', 'Light', 'Light', 404, 'errback', 'rejected'],
  ],
  [
    'corvane/tasks/Geoprocessor: the progress of a job, in the third callback of then',
    `const { default: Geoprocessor } = await import('corvane/tasks/Geoprocessor')
    const task = new Geoprocessor(services + 'Planning/Printing/GPServer/Get%20Layout%20Templates%20Info')
    const events = []
    const job = await task.submitJob({}).then((job) => job, null, ({ jobStatus }) => events.push(jobStatus))
    return [job.jobStatus, events.at(-1)]`,
    ['corvaneJobSucceeded', 'corvaneJobSucceeded'],
  ],
  [
    'corvane/layers/OrluneImageServiceLayer: the properties of the service; corvane/controls/Legend follows the rendering rule',
    `const { default: Layer } = await import('corvane/layers/OrluneImageServiceLayer')
    const { default: Legend } = await import('corvane/controls/Legend')
    const { default: RasterFunction } = await import('corvane/layers/RasterFunction')
    const layer = new Layer(services + 'Heights/ImageServer')
    await until(() => layer.loaded)
    const { extent, minValues, copyrightText, allowRasterFunction } = layer
    const legend = new Legend({ map, layerInfos: [{ layer }], respectCurrentMapScale: false }, makeNode())
    legend.startup()
    const rows = () => legend.domNode.querySelector('table')?.textContent
    await until(rows)
    const before = rows()
    layer.setRenderingRule(new RasterFunction({ rasterFunction: 'Slope' }), true)
    const isOther = await until(() => rows() && rows() !== before)
    legend.destroy()
    return [extent === layer.fullExtent, minValues.length, copyrightText, allowRasterFunction, isOther]`,
    [true, 1, 'Fictional data', true, true],
  ],
  [
    'corvane/layers/FeatureLayer: the results of edits, by position and by name',
    `const { default: FeatureLayer } = await import('corvane/layers/FeatureLayer')
    const { default: Graphic } = await import('corvane/graphic')
    const fields = [{ name: 'ID', type: 'corvaneFieldTypeOID' }]
    const layerDefinition = { geometryType: 'corvaneGeometryPoint', objectIdField: 'ID', fields }
    const layer = new FeatureLayer({ layerDefinition, featureSet: null })
    layer.setEditable(true)
    const graphic = new Graphic(map.extent.getCenter(), null, {})
    const results = await layer.applyEdits([graphic])
    const [[added], updates, deletes] = results
    return [added.success, added.objectId === graphic.attributes.ID, updates, deletes, results.adds[0] === added]`,
    [true, true, [], [], true],
  ],
  [
    'corvane/controls/Directions: route parameters, watched properties, and maneuvers',
    `const { default: Directions } = await import('corvane/controls/Directions')
    const { default: Point } = await import('corvane/geometry/Point')
    const stops = [[-96.71, 40.815], [-96.69, 40.81]].map((at) => new Point(at, 4326))
    const control = new Directions({ map, stops }, makeNode())
    const events = []
    for (const name of ['routeTask', 'solveResult', 'directions', 'displayedRouteGraphics'])
      control.watch(name, (name, old, value) => value && events.push(name))
    control.startup()
    await until(() => control.directions && control.loaded)
    const [first] = control.directions.features
    const { length } = control.directions.featuresWithWaypoints
    control.get('routeParams').directionsLanguage = 'de'
    await control.getDirections()
    const { text } = control.directions.features[0].attributes
    control.destroy()
    return [
      [...new Set(events)].sort(),
      /<strong/.test(first.attributes.formattedText),
      length >= 2,
      text !== first.attributes.text,
    ]`,
    [['directions', 'displayedRouteGraphics', 'routeTask', 'solveResult'], true, true, true],
  ],
  [
    "corvane/controls/Search: watched properties, and the variables in a source's template",
    `const { default: Search } = await import('corvane/controls/Search')
    const { default: InfoTemplate } = await import('corvane/InfoTemplate')
    const search = new Search({ map, autoNavigate: false }, makeNode())
    search.defaultSource.infoTemplate = new InfoTemplate(
      'Found',
      '<div id="\${searchMoreResultsId}"><b>\${searchResult}</b>\${searchMoreResultsHtml}</div>',
    )
    const events = []
    for (const name of ['searchResults', 'selectedResult', 'highlightGraphic'])
      search.watch(name, (name, old, value) => value && events.push(name))
    search.startup()
    const [results] = Object.values(await search.search('Lincoln'))
    const { attributes } = search.highlightGraphic
    const otherResult = () => map.infoWindow.domNode.querySelector('[data-index="1"]')
    await until(otherResult)
    otherResult()?.click()
    const isOther = search.selectedResult === results[1]
    search.destroy()
    map.infoWindow.hide()
    return [events.slice(0, 3).sort(), attributes.searchTheme, attributes.searchMoreResultsItem, isOther]`,
    [['highlightGraphic', 'searchResults', 'selectedResult'], 'orluneSearch', 'moreItem', true],
  ],
  [
    'corvane/controls/InfoWindow: a window at a pixel moves along with the map',
    `const { default: InfoWindow } = await import('corvane/controls/InfoWindow')
    const window = new InfoWindow({}, makeNode())
    window.setMap(map)
    window.show({ x: 300, y: 200 })
    map.emit('pan', { extent: map.extent, delta: { x: 20, y: 0 } })
    const { left } = window._infowindow.style
    window.destroy()
    return left`,
    '320px',
  ],
  [
    'corvane/controls/TimeSlider without options',
    `const { default: TimeSlider } = await import('corvane/controls/TimeSlider')
    const { default: TimeExtent } = await import('corvane/TimeExtent')
    const slider = new TimeSlider(null, makeNode())
    slider.createTimeStopsByCount(new TimeExtent(new Date(0), new Date(1000)), 3)
    slider.startup()
    slider.destroy()
    return slider.timeStops.length`,
    3,
  ],
  [
    "corvane/controls/LayerSwipe: a lens at the map's center, even before its style sheet has loaded",
    `const { default: LayerSwipe } = await import('corvane/controls/LayerSwipe')
    const swipe = new LayerSwipe({ map, type: 'scope', layers: [map.layerIds[0]] }, document.createElement('div'))
    swipe.domNode.style.cssText = 'position: absolute; inset: 0'
    map.root.before(swipe.domNode)
    let swiped
    swipe.on('swipe', ({ layers }) => ([swiped] = layers))
    swipe.startup()
    const isCentered = await until(
      () => swiped?.left > 100 && Math.abs(swiped.left + swiped.right - map.width) < 3,
    )
    swipe.destroy()
    return isCentered`,
    true,
  ],
  [
    'corvane/controls/Scalebar, LocateButton, Measurement: public properties',
    `const { default: Scalebar } = await import('corvane/controls/Scalebar')
    const { default: LocateButton } = await import('corvane/controls/LocateButton')
    const { default: Measurement } = await import('corvane/controls/Measurement')
    const { default: Point } = await import('corvane/geometry/Point')
    const { default: Polygon } = await import('corvane/geometry/Polygon')
    const bar = new Scalebar({ map }, makeNode())
    const button = new LocateButton({ map, useTracking: true }, makeNode())
    button.startup()
    await button.locate()
    const isFollowed = typeof button.watchId
    await button.locate()
    const measurement = new Measurement({ map }, makeNode())
    measurement.startup()
    measurement._measureCustomGeometry(new Point(10, 50, 4326))
    await until(() => measurement.markerLocationX)
    const { markerLocationX, markerLocationY } = measurement
    measurement._measureCustomGeometry(new Polygon({ rings: [[[0, 0], [0, 1], [1, 1], [0, 0]]] }))
    const { type } = measurement.measureGeometry
    const properties = [bar.mapUnit, isFollowed, button.watchId, type]
    for (const control of [bar, button, measurement]) control.destroy()
    return [...properties, Math.round(markerLocationX), Math.round(markerLocationY)]`,
    ['corvaneDecimalDegrees', 'number', null, 'polygon', 10, 50],
  ],
  [
    'corvane/controls/BrowseItems with a custom plug-in',
    `const { default: BrowseItems } = await import('corvane/controls/BrowseItems')
    const browser = new BrowseItems({ portalUrl: location.origin + '/portal', plugin: 'libs/Maps' }, makeNode())
    browser.startup()
    await until(() => browser.grid?.domNode.querySelector('img'))
    const { query } = browser.grid
    browser.destroy()
    return query`,
    'type:"Web Map"',
  ],
  [
    "kesto/controls/DrawBox enables the map's pop-ups again",
    `const { default: DrawBox } = await import('kesto/controls/DrawBox')
    const box = new DrawBox({ map })
    box.disableWebMapPopup()
    const isOff = !map.showInfoWindowOnClick
    box.reset()
    box.destroy()
    return [isOff, map.showInfoWindowOnClick]`,
    [true, true],
  ],
  [
    'kesto/controls/Popup.onMoving, with the event of each move',
    `const { default: Popup } = await import('kesto/controls/Popup')
    const events = []
    class Followed extends Popup {
      onMoving(event) {
        events.push(event.clientX)
      }
    }
    const popup = new Followed({ titleLabel: 'Here', width: 300, height: 200 })
    const send = (type, clientX) =>
      popup.titleNode.dispatchEvent(
        new PointerEvent(type, { clientX, clientY: 9, pointerId: 1, isPrimary: true, bubbles: true }),
      )
    popup.titleNode.setPointerCapture = popup.domNode.setPointerCapture = () => {}
    send('pointerdown', 100)
    for (const x of [110, 120, 130]) send('pointermove', x)
    send('pointerup', 130)
    popup.close()
    return events`,
    [110, 120, 130],
  ],
  [
    'widgets/Analysis/HelpContent and widgets/Summary/c',
    `const { default: HelpContent } = await import('widgets/Analysis/HelpContent')
    const { default: OdometerCounter } = await import('widgets/Summary/c')
    const counter = new OdometerCounter(makeNode(), { digitsNumber: 3, animationDuration: 20 })
    let value
    counter.onValueChanged = () => (value = counter.value)
    counter.setValue(7)
    const help = new HelpContent({ nls: { learnMore: 'More' } })
    const helpUrl = help.generateHelpUrl('AggregatePoints', 'toolDescription')
    return [/AggregatePoints\\.html#toolDescription$/.test(helpUrl), counter.animationDuration, value]`,
    [true, 20, 7],
  ],
]

const plugin = `
  export default class Maps {
    static add(browser) {
      browser.plugIn = new Maps()
      browser.plugIn.parent = browser
      browser._fetchItems('type:"Web Map"')
    }
    static remove() {}
  }`

test('modules by other developers find what the application promises them', async () => {
  const { page, errors } = await openApplication('', {
    serve: leaveMapBlank,
    permissions: ['geolocation'],
    geolocation: { longitude: -96.7, latitude: 40.81 },
    files: { 'libs/Maps.js': plugin },
  })
  await page.waitForFunction('globalThis._viewerMap?.loaded')
  for (const [name, code, expected] of apiCases) {
    const result = await runInPage(page, setup + code).catch((error: Error) => error.message)
    expect.soft(result, name).toEqual(expected)
  }
  expect(errors.filter((error) => !error.includes('404'))).toEqual([])
})
