import OpenStreetMapLayer from 'corvane/layers/OpenStreetMapLayer'
import CorvaneMap from 'corvane/map'
import type { Position } from 'kesto/AppConfig'
import getSavedConfig from 'kesto/getSavedConfig.fixture'
import freshPage, { setDirection } from 'kesto/testPage'
import topic from 'toolkit/topic'
import { afterEach, expect, it, vi } from 'vitest'
import settingNls from './setting/nls/strings.json'
import Setting from './setting/Setting'
import templateString from './setting/Setting.html?raw'
import Widget, { type Config } from './Widget'

let map: CorvaneMap
let widget: Widget
afterEach(() => {
  widget?.destroy()
  map?.destroy()
  setDirection('ltr')
})

const createBasemap = (type?: string) =>
  Object.assign(new OpenStreetMapLayer({ tileServers: ['data:image/png;base64,'] }), {
    _basemapGalleryLayerType: type,
  })

async function open(overviewMap: Config['overviewMap'], position: Position): Promise<void> {
  const container = document.createElement('div')
  container.id = kestoConfig.mapId
  container.style.cssText = 'position: relative; width: 800px; height: 500px'
  freshPage().append(container)
  map = new CorvaneMap(container, { center: [0, 0], zoom: 8 })
  map.addLayer(createBasemap())
  await vi.waitUntil(() => map.loaded)
  widget = new Widget({ map, config: { overviewMap } })
  widget.setPosition(position)
  widget.startup()
  widget.state = 'opened'
  widget.onOpen()
}

/** Returns the corner of the map that the overview's button is in. */
function corner(): string {
  const button = widget.domNode.querySelector('.ovwController')!.getBoundingClientRect()
  const { left, top, width, height } = map.root.getBoundingClientRect()
  return `${button.top - top < height / 2 ? 'top' : 'bottom'}-${button.left - left < width / 2 ? 'left' : 'right'}`
}
const isShown = () => !!widget.domNode.querySelector('.ovwHighlight')?.checkVisibility()

it.each<[Position, string, string?]>([
  [{ top: 0, right: 0 }, 'top-right'],
  [{ bottom: 10, left: 0 }, 'bottom-left', ''],
  [{ top: 0, right: 0 }, 'bottom-left', 'bottom-left'],
])('for the position %o, it appears in the corner: %s', async (position, expected, attachTo) => {
  await open({ attachTo }, position)
  expect([corner(), isShown()]).toEqual([expected, false])
  widget.destroy()
  setDirection('rtl')
  await open({ attachTo, visible: true }, position)
  const mirrored = expected.endsWith('left')
    ? expected.replace('left', 'right')
    : expected.replace('right', 'left')
  expect(corner()).toBe(attachTo || mirrored)
  await expect.poll(isShown).toBe(true)
})

it('stays expanded or collapsed after a new basemap or closing, and is removed completely', async () => {
  await open({ visible: true, width: 300, maximizeButton: false }, { top: 0, left: 0 })
  const first = widget.overviewControl!
  expect(first).toMatchObject({ width: 200, height: 200, maximizeButton: false })
  await expect.poll(isShown).toBe(true)

  map.addLayer(createBasemap())
  topic.publish('publishData', 'Other', 'other', {}, false)
  expect(widget.overviewControl).toBe(first)
  map.removeLayer(map.getLayer(map.layerIds[0]!)!)
  map.addLayer(createBasemap('basemap'), 0)
  const second = widget.overviewControl!
  expect([first.destroyed, second === first, second.visible]).toEqual([true, false, true])
  topic.publish('publishData', 'BasemapGallery', 'gallery', {}, false)
  expect(widget.overviewControl).not.toBe(second)

  widget.overviewControl!.hide()
  widget.onClose()
  map.addLayer(createBasemap('reference'))
  expect([widget.overviewControl, widget.domNode.childElementCount]).toEqual([null, 0])
  widget.onOpen()
  const last = widget.overviewControl!
  expect(last.visible).toBe(false)
  widget.onPositionChange({ bottom: 0, right: 0 })
  expect(corner()).toBe('bottom-right')
  const { overviewControl } = widget
  widget.destroy()
  expect([last.destroyed, overviewControl!.destroyed]).toEqual([true, true])
})

it('the settings page starts with the corner that the widget is in', () => {
  const openPage = (config: Config, position?: Position) => {
    const setting = new Setting({
      id: 'trial',
      templateString,
      nls: settingNls,
      config,
      ...(position && { position }),
    })
    freshPage().append(setting.domNode)
    setting.startup()
    return setting
  }
  const first = openPage({ other: 1 } as Config, { bottom: 0, right: 0 })
  expect(first.getConfig()).toEqual({
    other: 1,
    overviewMap: { visible: false, attachTo: 'bottom-right', maximizeButton: true },
  })
  first.domNode.querySelector<HTMLElement>('.overview-item span')!.click()
  first.expandBox.check()
  expect(getSavedConfig(first).overviewMap).toMatchObject({ visible: true, attachTo: 'top-left' })
  expect(first.domNode.querySelectorAll('.kesto-radio-checked')).toHaveLength(1)

  setDirection('rtl')
  expect(getSavedConfig(openPage({})).overviewMap!.attachTo).toBe('top-left')
  const configuredPage = openPage({ overviewMap: { maximizeButton: false, color: '#c00' } }, { top: 0 })
  expect(getSavedConfig(configuredPage).overviewMap).toEqual({
    maximizeButton: false,
    color: '#c00',
    visible: false,
    attachTo: '',
  })
})
