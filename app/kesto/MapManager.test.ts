import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import type PopupBase from 'corvane/PopupBase'
import topic from 'toolkit/topic'
import { afterEach, expect, inject, it, vi } from 'vitest'
import type { AppConfig, LiveAppConfig } from './AppConfig'
import MapManager from './MapManager'
import freshPage from './testPage'
import WidgetManager from './WidgetManager'

const services = inject('services')
const elements: Record<string, { id: string; visible: boolean; [key: string]: unknown }> = {
  AttributeTable: { id: 'table', visible: true },
  Edit: {
    id: 'edit',
    visible: true,
    uri: 'widgets/Edit/Widget',
    folderUrl: 'widgets/Edit/',
    amdFolder: 'widgets/Edit/',
    config: { editor: { layerInfos: [] } },
  },
}

function makeConfig(itemId: string, mapSettings: object = {}): LiveAppConfig {
  const config = {
    portalUrl: `${services}/portal`,
    keepAppState: true,
    map: { itemId, portalUrl: `${services}/portal`, mapOptions: { lods: [] }, ...mapSettings },
    getConfigElementsByName: (name: string) => (elements[name] ? [elements[name]] : []),
  }
  return config as unknown as LiveAppConfig
}

const layout = freshPage()
const mapElement = Object.assign(document.createElement('div'), { id: 'map' })
mapElement.style.position = 'absolute'
layout.append(mapElement)
const manager = MapManager.getInstance({ appConfig: makeConfig('demonstration'), urlParams: {} }, 'map')
manager.appStateManager.setRawAppConfig({ map: { itemId: 'demonstration' } } as AppConfig)
manager.setMapPosition({ left: 0, top: 0, right: 0, bottom: 0 })

const log: string[] = []
for (const name of ['mapLoaded', 'mapChanged', 'beforeMapDestory', 'mapCreatedFailed'] as const)
  topic.subscribe(name, () => log.push(name))
const changeMap = (config: LiveAppConfig) =>
  topic.publish('appConfigChanged', config, 'mapChange', config.map)
const waitForTopic = (name: string) => expect.poll(() => log.at(-1)).toBe(name)
const setPhone = (isPhone: boolean) => {
  appInfo.isRunInMobile = isPhone
  window.dispatchEvent(new Event('resize'))
}
/** The button with this name in both pop-ups, including the one that isn't on the map. */
const buttons = (name: string) =>
  [
    manager.getMapInfoWindow().bigScreen!.domNode,
    ...document.querySelectorAll('.corvaneMobilePopupInfoView'),
  ].flatMap((container) => [...container.querySelectorAll<HTMLElement>(`.action.${name}`)])
const getVisibility = (name: string) => buttons(name).map(({ style }) => style.display !== 'none')

afterEach(() => vi.restoreAllMocks())

it('shows the configured map, and switches between a pop-up for phones and one for larger pages', async () => {
  manager.showMap()
  await waitForTopic('mapLoaded')
  const map = manager.map!
  expect(manager.appConfig.map.mapOptions).toEqual({})
  expect([map.itemId, map.root.style.zIndex, map.isZoomSlider]).toEqual(['demonstration', '0', false])
  const { mobile, bigScreen } = manager.getMapInfoWindow()
  expect(map.infoWindow).toBe(bigScreen)
  setPhone(true)
  expect(map.infoWindow).toBe(mobile)
  setPhone(false)
  expect(map.infoWindow).toBe(bigScreen)
})

it('creates layers of each configured type, and logs an unknown type', async () => {
  const map = manager.map!
  const error = vi.spyOn(console, 'error').mockReturnValue()
  const url = `${services}/server/rest/services`
  const urlsByType = {
    tiled: `${url}/Light/MapServer`,
    dynamic: `${url}/World/MapServer`,
    image: `${url}/Population/ImageServer`,
    feature: `${url}/World/FeatureServer/0`,
    kml: `${services}/files/sights.kml`,
    rss: `${services}/files/events.xml`,
    webTiled: `${url}/Light/MapServer/tile/{level}/{row}/{col}`,
    wms: `${services}/server/services/World/MapServer/WMSServer`,
  }
  for (const [type, layerUrl] of Object.entries(urlsByType))
    await manager.createLayer(map, '2D', { type, url: layerUrl, id: `own-${type}`, label: type })
  const getPresence = () =>
    Object.keys(urlsByType).map((type) => map.getLayer(`own-${type}`)?.getMap() && 'there')
  await expect.poll(getPresence).toEqual(Object.keys(urlsByType).map(() => 'there'))
  await manager.createLayer(map, '3D', { type: 'tiled', url })
  expect(String(error.mock.lastCall)).toContain('3D_tiled')
  for (const type of Object.keys(urlsByType)) map.removeLayer(map.getLayer(`own-${type}`)!)
})

it('offers related records and editing only if the selected feature supports them', async () => {
  const map = manager.map!
  const citizenRequests = map.getLayer('requests') as FeatureLayer
  const { features } = await citizenRequests.queryFeatures({ where: 'OBJECTID < 3' })
  const projects = map.getLayer('projects') as FeatureLayer
  const { features: others } = await projects.queryFeatures({ where: 'OBJECTID = 1' })
  const open = vi.spyOn(WidgetManager.prototype, 'triggerWidgetOpen')
  for (const isPhone of [false, true]) {
    setPhone(isPhone)
    const popup = map.infoWindow as PopupBase
    for (const feature of features) citizenRequests.add(feature)
    popup.setFeatures(features)
    popup.show(map.extent.getCenter())
    await expect.poll(() => getVisibility('relationship')).toEqual([true, true])
    await expect.poll(() => getVisibility('edit')).toEqual([true, true])

    const widget = { showRelatedRecordsFromPopup: vi.fn(), reClickMap: vi.fn() }
    open.mockResolvedValue(widget as never)
    for (const name of ['relationship', 'edit']) buttons(name)[isPhone ? 1 : 0]!.click()
    await expect.poll(() => widget.reClickMap.mock.calls.length).toBe(1)
    expect(open.mock.calls.splice(0)).toEqual([['table'], ['edit']])
    const [info, ids] = widget.showRelatedRecordsFromPopup.mock.calls[0]!
    expect([info.id, ids]).toEqual(['requests', [features[0]!.attributes['OBJECTID']]])
    expect(widget.reClickMap.mock.calls[0]![0].graphic).toBe(features[0])

    // A late response about the previous feature is ignored.
    popup.select(1)
    for (const feature of others) projects.add(feature)
    popup.setFeatures(others)
    await new Promise((resolve) => setTimeout(resolve, 200))
    expect(getVisibility('relationship')).toEqual([false, false])
    expect(getVisibility('edit')).toEqual([true, true])
    // Without a selected feature, there is nothing to edit.
    popup.clearFeatures()
    expect(getVisibility('edit')).toEqual([false, false])
    popup.hide()
  }
  setPhone(false)
})

it('offers the state of the last visit, and restores it on the same map', async () => {
  const map = manager.map!
  await expect.poll(() => manager.layerInfosObj).toBeTruthy()
  manager.layerInfosObj!.getLayerInfoById('land')!.setTopLayerVisible(false)
  const { mobile, bigScreen } = manager.getMapInfoWindow()
  window.dispatchEvent(new Event('pagehide'))
  changeMap(makeConfig('demonstration'))
  // Leaving the page before the saved state was checked doesn't overwrite it.
  await waitForTopic('mapChanged')
  window.dispatchEvent(new Event('pagehide'))
  expect(manager.map).not.toBe(map)
  expect([mobile!.destroyed, bigScreen!.destroyed]).toEqual([true, true])
  expect(document.querySelectorAll('.corvaneMobilePopupInfoView').length).toBe(1)
  expect(buttons('edit').length).toBe(2)

  const current = manager.map as CorvaneMap
  const popups = manager.getMapInfoWindow()
  expect(current.getLayer('land')!.visible).toBe(true)
  await expect.poll(() => document.querySelector('.appstate-tips')).toBeTruthy()
  log.length = 0
  document.querySelector<HTMLElement>('.appstate-tips')!.click()
  expect(log).toEqual(['mapChanged'])
  expect(current.getLayer('land')!.visible).toBe(false)
  expect(manager.map).toBe(current)
  expect(manager.getMapInfoWindow()).toEqual(popups)
  expect(buttons('edit').length).toBe(2)
})

it("creates only one map after two quick changes, and leaves none if the map can't be loaded", async () => {
  const error = vi.spyOn(console, 'error').mockReturnValue()
  changeMap(makeConfig('world-cities'))
  changeMap(makeConfig('united-states'))
  log.length = 0
  await waitForTopic('mapChanged')
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(log).toEqual(['mapChanged'])
  expect(manager.map!.itemId).toBe('united-states')
  expect(mapElement.querySelectorAll('.corvane-map-surface').length).toBe(1)

  await expect.poll(() => manager.layerInfosObj).toBeTruthy()
  window.dispatchEvent(new Event('pagehide'))
  const saved = JSON.stringify(localStorage)
  changeMap(makeConfig('no-such-map', { mapOptions: { infoWindow: { width: 300 } } }))
  expect(document.querySelector('.corvaneInfoWindow')?.checkVisibility()).toBe(false)
  await waitForTopic('mapCreatedFailed')
  expect(document.querySelector('.corvaneInfoWindow')).toBeNull()
  expect(manager.map).toBeUndefined()
  for (const event of ['resize', 'pagehide']) window.dispatchEvent(new Event(event))
  topic.publish('syncExtent', { extent: { xmin: 0, ymin: 0, xmax: 1, ymax: 1 } })
  expect(JSON.stringify(localStorage)).toBe(saved)
  expect(mapElement.querySelector('.kesto-loading-shelter, .loading-shelter, .loading')).toBeNull()

  error.mockClear()
  changeMap(makeConfig(''))
  expect(error).toHaveBeenCalledWith('No webmap found. Please set map.itemId in config.json.')
  changeMap(makeConfig('x', { '3D': true }))
  expect(log.at(-1)).toBe('mapCreatedFailed')
  expect(document.body.textContent).toContain('a 3D map')
  changeMap(makeConfig('demonstration'))
  await waitForTopic('mapChanged')
})
