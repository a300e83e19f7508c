import type CorvaneMap from 'corvane/map'
import type { LiveAppConfig } from 'kesto/AppConfig'
import openWebMap from 'kesto/openWebMap.fixture'
import freshPage from 'kesto/testPage'
import { afterEach, beforeEach, expect, inject, it, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { type Bookmark, bookmarksOf, numberDuplicates } from './bookmarks'
import texts from './nls/strings.json'
import settingTexts from './setting/nls/strings.json'
import Setting from './setting/Setting'
import settingTemplate from './setting/Setting.html?raw'
import Widget from './Widget'
import templateString from './Widget.html?raw'
import './css/style.css'
import './setting/css/style.css'

const portalUrl = `${inject('services')}/portal`
const itemId = 'where-people-live'

let map: CorvaneMap
const opened: { destroy(): void }[] = []
beforeEach(() => localStorage.clear())
afterEach(() => {
  for (const thing of opened.splice(0)) thing.destroy()
  vi.restoreAllMocks()
})

function openWidget(targetMap: object, config: object = {}, is3D = false): Widget {
  const widget = new Widget({
    name: 'Bookmark',
    folderUrl: '/widgets/Bookmark/',
    nls: texts,
    templateString,
    config: { bookmarks2D: [], bookmarks3D: [], flyTime: 5, ...config },
    map: targetMap as CorvaneMap,
    appConfig: { map: { '3D': is3D } } as unknown as LiveAppConfig,
  })
  opened.push(widget)
  const frame = document.createElement('div')
  frame.style.cssText = 'width: 360px; height: 400px'
  document.getElementById(kestoConfig.layoutId)!.append(frame)
  frame.append(widget.domNode)
  widget.startup()
  widget.setState('opened')
  widget.onOpen()
  return widget
}

async function openMap(): Promise<CorvaneMap> {
  map = await openWebMap(itemId, 'width: 500px; height: 250px')
  opened.push(map)
  return map
}

const names = (widget: Widget) =>
  [...widget.domNode.querySelectorAll('.kesto-bookmark-image-node')].map((node) => node.textContent!.trim())
const tile = (widget: Widget, name: string) => widget.domNode.querySelector(`[title="${name}"]`)!

test.each([
  ['A A A', 'A A(1) A(2)'],
  ['A A(1) A', 'A A(1) A(2)'],
  ['A A A(1)', 'A A(1) A(1)(1)'],
])('bookmarks named %s are shown as %s', (entered, displayed) => {
  const bookmarks: Bookmark[] = entered.split(' ').map((name) => ({ name }))
  numberDuplicates(bookmarks)
  expect(bookmarks.map(({ displayName }) => displayName).join(' ')).toBe(displayed)
})

it('shows the bookmarks of this map and of the author, but none that were copied from another map', async () => {
  await openMap()
  const extent = { xmin: 0, ymin: 0, xmax: 9, ymax: 9 }
  const copied = { name: 'Old Town', isInWebmap: true, extent }
  const authored = { name: 'Town Hall', extent }
  const shown = names(openWidget(map, { bookmarks2D: [copied, authored] }))
  expect(shown).toEqual(expect.arrayContaining(['Florida', 'Town Hall']))
  expect(shown).not.toContain('Old Town')
  // The author has renamed one of this map's bookmarks, and deleted the others.
  const florida = bookmarksOf(map).find(({ name }) => name === 'Florida')!
  const renamed = { ...florida, name: 'The South' }
  expect(names(openWidget(map, { bookmarks2D: [renamed] }))).toEqual(['The South'])
  const edited = { ...renamed, extent, thumbnail: '' }
  expect(names(openWidget(map, { bookmarks2D: [edited] }))).toEqual(['The South'])
  // Bookmarks that the web map no longer has are kept, too.
  const matching = { ...renamed, thumbnail: '' }
  expect(names(openWidget(map, { bookmarks2D: [matching, copied] }))).toEqual(['The South', 'Old Town'])
})

it('stores the user’s own views in the browser, and returns to them', async () => {
  await openMap()
  const widget = openWidget(map)
  const initialNames = names(widget)
  expect(initialNames).toContain('Great Lakes')
  await userEvent.click(tile(widget, 'Florida'))
  expect(widget._canDelete).toBe(false)
  await vi.waitUntil(() => map.extent.getHeight() < 2e6)
  const { extent } = map

  const add = async (name: string) => {
    await userEvent.fill(widget.bookmarkName, name)
    await userEvent.keyboard('{Enter}')
  }
  await add('   ')
  expect(widget.errorNode.textContent).toBe('Invalid bookmark name!')
  for (const name of ['Trip', 'Trip']) await add(name)
  expect([
    widget.domNode.querySelector('.kesto-state-selected')!.textContent!.trim(),
    widget._canDelete,
  ]).toEqual(['Trip(1)', true])
  expect(widget.errorNode.textContent!.trim()).toBe('')
  widget.onClose()

  // A widget with the same name, as on another page of this origin.
  const laterWidget = openWidget(map, { bookmarks2D: [{ name: 'Configured' }] })
  expect(names(laterWidget)).toEqual([...initialNames, 'Trip', 'Trip(1)'])
  await userEvent.click(tile(laterWidget, 'All States'))
  await vi.waitUntil(() => map.extent.getHeight() > 3e6)
  await userEvent.click(tile(laterWidget, 'Trip(1)'))
  await vi.waitUntil(() => map.extent.getHeight() < 2e6)
  expect(map.extent.xmin).toBeCloseTo(extent.xmin, 0)
  expect(map.extent.ymax).toBeCloseTo(extent.ymax, 0)
  await userEvent.click(laterWidget.btnDelete)
  expect(names(laterWidget)).toEqual([...initialNames, 'Trip'])
  laterWidget.onOpen()
  expect(names(laterWidget)).toEqual([...initialNames, 'Trip'])
})

const emptyMap = { layerIds: [], getLayer() {}, visibleExtent: { toJson: () => ({}) } }

it('bookmarks that were added and deleted on two pages of the same browser stay in sync', async () => {
  freshPage()
  const config = { bookmarks2D: [{ name: 'Configured', thumbnail: 'data:,' }] }
  const [one, other] = [openWidget(emptyMap, config), openWidget(emptyMap, config)]
  const add = (widget: Widget, name: string) => {
    widget.bookmarkName.value = name
    widget._onAddBtnClicked()
  }
  /** Notifies the widgets, as the browser does on its other pages. */
  const notifyWidgets = () => dispatchEvent(new StorageEvent('storage', { key: 'Bookmark.2D' }))
  add(one, 'Park')
  add(other, 'Park')
  expect(names(other)).toEqual(['Configured', 'Park', 'Park(1)'])
  notifyWidgets()
  expect(names(one)).toEqual(['Configured', 'Park', 'Park(1)'])
  // The selected bookmark stays selected, even if its number changes.
  one._onBookmarkClick(one.bookmarks[0]!)
  add(other, 'Pool')
  notifyWidgets()
  expect([one.currentIndex, one._canDelete]).toEqual([0, true])
  one._onDeleteBtnClicked()
  expect(names(one)).toEqual(['Park', 'Park(1)', 'Pool'])
  // The first widget has already deleted this bookmark, but the other one still shows it.
  other._onBookmarkClick(other.bookmarks[0]!)
  other._onDeleteBtnClicked()
  expect(names(other)).toEqual(['Park', 'Park(1)', 'Pool'])
  one.onClose()
  one.onOpen()
  expect(names(one)).toEqual(['Park', 'Park(1)', 'Pool'])
})

it('if the browser’s storage is full, stored bookmarks are kept, and the browser asks before the page closes', () => {
  freshPage()
  const widget = openWidget(emptyMap, { bookmarks2D: [] })
  const add = (name: string) => {
    widget.bookmarkName.value = name
    widget._onAddBtnClicked()
  }
  const asksBeforeUnload = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }))
  add('Kept')
  expect(asksBeforeUnload()).toBe(false)
  // Fill the storage, except for a few characters.
  for (let size = 8_000_000; size; size = Math.floor(size / 2))
    try {
      localStorage.setItem(`filler${size}`, '-'.repeat(size))
    } catch {}
  add('Too much')
  expect(widget.errorNode.textContent).toBe(texts.errorFull)
  expect([names(widget), asksBeforeUnload()]).toEqual([['Kept', 'Too much'], true])
  expect(widget._getLocalCache()).toMatchObject([{ name: 'Kept' }])
  widget.onClose()
  widget.onOpen()
  expect([names(widget), asksBeforeUnload()]).toEqual([['Kept'], false])
})

it('bookmarks whose numbered names are the same are stored separately, and full storage shows an error', () => {
  freshPage()
  const list = ['A', 'A(1)', 'A(2)', 'A'].map((name, index) => ({ name, thumbnail: `data:${index}` }))
  const widget = openWidget(emptyMap, { bookmarks2D: list })
  widget._saveAllToLocalCache()
  expect(widget._getLocalCache()).toMatchObject(list)
  widget._onBookmarkClick(widget.bookmarks[3]!)
  widget._onDeleteBtnClicked()
  expect(widget._getLocalCache()).toMatchObject(list.slice(0, 3))

  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError')
  })
  widget.bookmarkName.value = 'B'
  widget._onAddBtnClicked()
  expect(widget.errorNode.textContent).toBe(texts.errorFull)
})

it('the tour flies from one bookmark to the next, until it is finished or interrupted, or the widget closes', async () => {
  freshPage()
  const flights: number[][] = []
  const scene = {
    getCamera: () => ({ x: 1, y: 2, z: 3, heading: 4, tilt: 5 }),
    setCamera: (camera: number[]) => flights.push(camera),
    onCameraChangeEnd() {},
    onCameraChangeBreak() {},
  }
  const widget = openWidget(scene, { bookmarks3D: [{ name: 'One', camera: [1] }] }, true)
  widget._onPlayBtnClicked()
  expect(widget._playStatus).toBe('none')
  widget.bookmarkName.value = 'Two'
  widget._onAddBtnClicked()
  await userEvent.click(widget.btnPlay)
  expect(widget.btnPlay.textContent).toBe('Stop')
  scene.onCameraChangeEnd()
  await expect.poll(() => flights).toEqual([[1], [1, 2, 3, 4, 5]])
  scene.onCameraChangeEnd()
  expect([widget._playStatus, widget.currentIndex, widget.btnPlay.textContent]).toEqual([
    'stop',
    1,
    'Play All',
  ])
  widget._onPlayBtnClicked()
  scene.onCameraChangeBreak()
  expect(widget._playStatus).toBe('stop')
  // A tour that is stopped during a pause doesn't continue.
  widget._onPlayBtnClicked()
  scene.onCameraChangeEnd()
  widget._onPlayBtnClicked()
  await new Promise((resolve) => setTimeout(resolve))
  expect(flights).toHaveLength(4)
  widget._onPlayBtnClicked()
  widget.onClose()
  scene.onCameraChangeEnd()
  expect([widget._playStatus, flights.length]).toEqual(['stop', 5])
})

it('the settings page edits the configured bookmarks on a small map', async () => {
  await openMap()
  const page = new Setting({
    name: 'Bookmark',
    folderUrl: '/widgets/Bookmark/',
    nls: settingTexts,
    map,
    templateString: settingTemplate,
    config: { bookmarks2D: [] },
    appConfig: { map: { portalUrl, itemId } } as unknown as LiveAppConfig,
  })
  opened.push(page)
  document.getElementById(kestoConfig.layoutId)!.append(page.domNode)
  document.getElementById(kestoConfig.mainPageId)!.style.height = '700px'
  page.startup()
  const titles = () => page.bookmarks.map(({ displayName }) => displayName)
  const count = titles().length
  expect(titles()).toContain('Florida')
  for (const key of ['Bookmark.2D', 'Bookmark.2D.Trip', 'Other']) localStorage.setItem(key, '[]')
  // The list hasn't changed, so the bookmarks stored in this browser are kept.
  page.getConfig(true)
  expect(localStorage).toHaveLength(3)

  const ok = () =>
    [...document.querySelectorAll('.kesto-popup .kesto-btn:not(.kesto-btn-vacation)')].find((button) =>
      button.checkVisibility(),
    )! as HTMLButtonElement
  await userEvent.click(page.domNode.querySelector('.kesto-editable-tile-add')!)
  expect(ok().disabled).toBe(true)
  await userEvent.fill(document.querySelector('.kesto-popup input')!, 'Florida')
  await vi.waitUntil(() => page.edit?.extentChooser?.getExtent())
  await userEvent.click(ok())
  expect(titles().at(-1)).toBe('Florida(1)')
  expect(page.bookmarks.at(-1)).toMatchObject({ thumbnail: '', isInWebmap: false })
  expect(JSON.parse(JSON.stringify(page.bookmarks.at(-1)!.extent))).toHaveProperty('spatialReference.wkid')

  await userEvent.click(page.domNode.querySelector('[aria-label="Delete: Florida"]')!)
  // The focus stays at the same position, on the next bookmark's Delete button.
  expect(document.activeElement?.ariaLabel).toMatch(/^Delete: /)
  expect(titles()).toHaveLength(count)
  expect(titles().at(-1)).toBe('Florida')

  page.getConfig()
  expect(localStorage).toHaveLength(3)
  page.getConfig(true)
  expect(Object.keys(localStorage)).toEqual(['Other'])
})
