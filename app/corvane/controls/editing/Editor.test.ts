import followRequests from 'toolkit/followRequests.fixture'
import { handles } from 'toolkit/Handle'
import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest'
import Extent from '../../geometry/Extent'
import { planarArea } from '../../geometry/geometryEngine'
import Multipoint from '../../geometry/Multipoint'
import Point from '../../geometry/Point'
import Polygon from '../../geometry/Polygon'
import Polyline from '../../geometry/Polyline'
import Graphic from '../../graphic'
import IdentityManager from '../../IdentityManager'
import { plainMap } from '../../layers/drawing/plainMap.fixture'
import FeatureLayer from '../../layers/FeatureLayer'
import FeatureTemplate from '../../layers/FeatureTemplate'
import MapServiceLayer from '../../layers/OrluneDynamicMapServiceLayer'
import whenLoaded from '../../layers/whenLoaded'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map'
import takeClicks from '../../map/takeClicks'
import request from '../../request'
import GeometryService from '../../tasks/GeometryService'
import type Popup from '../Popup'
import Upload from './attachments/Upload'
import Editor, { type EditorOptions } from './Editor'

const services = inject('services')
const requests = (name: string) => `${services}/demo/server/rest/services/${name}/FeatureServer/0`
const projects = `${services}/server/rest/services/CityProjects/FeatureServer/1`

let map: CorvaneMap
let editor: Editor
const ocean = new Extent(-6e6, -5.1e6, -3.9e6, -3.9e6, 102100)
/** Each test has a place of its own in there. */
let sea = 0

beforeEach(async () => {
  map = plainMap(800, 500)
  await vi.waitUntil(() => map.loaded)
  await map.centerAt(new Point(-4e6 - 1e5 * ++sea, -5e6 + Math.round(Math.random() * 9e5), 102100))
  await map.setScale(5000)
})
afterEach(async () => {
  vi.restoreAllMocks()
  vi.useRealTimers()
  editor?.destroy()
  // Others zoom to where the town's projects are.
  const layer = new FeatureLayer(projects)
  await whenLoaded(layer)
  const { features } = await layer.queryFeatures({ geometry: ocean })
  if (features.length) await layer.applyEdits(null, null, features)
  map.destroy()
  map.container.remove()
})

async function open(address: string, settings: Partial<EditorOptions> = {}) {
  const featureLayer = new FeatureLayer(address)
  map.addLayer(featureLayer)
  await whenLoaded(featureLayer)
  const geometryService = new GeometryService(
    `${services}/server/rest/services/Utilities/Geometry/GeometryServer`,
  )
  editor = new Editor({
    settings: { map, layerInfos: [{ featureLayer }], enableUndoRedo: true, geometryService, ...settings },
  })
  document.body.append(editor.domNode)
  editor.startup()
  expect(editor.loaded).toBe(true)
  const stored = async () => (await featureLayer.queryFeatures({ geometry: map.extent })).features
  return { layer: featureLayer, stored }
}

const middle = () => map.extent.getCenter()
const square = (size: number) => {
  const { x, y } = middle()
  return Polygon.fromExtent(new Extent(x, y, x + size, y + size, 102100))
}
const click = (mapPoint: Point, graphic?: Graphic) =>
  map.onClick({ mapPoint, graphic, screenPoint: map.toScreen(mapPoint) } as MapPointerEvent)

/** Draws what the first template stands for. */
async function draw(shape: Point | Polygon) {
  const { grid } = editor.templatePicker
  await vi.waitUntil(() => grid.cells.length)
  grid.cells[0]!.click()
  editor.settings.drawToolbar.onDrawEnd(shape)
}

/** By its handles on the map. */
function reshape(feature: Graphic, size: number): void {
  editor.editToolbar.onGraphicFirstMove(feature)
  feature.setGeometry(square(size))
  editor.editToolbar.onGraphicMoveStop(feature, {} as never)
}

/** Until the map offers something to do: what takes long says first that it is under way. */
const asked = () => vi.waitUntil(() => map.root.querySelector('.corvaneMapNotices button'))

const isOpen = (feature?: Graphic | null) =>
  vi.waitUntil(() => map.infoWindow.isShowing && editor._currentGraphic && feature !== editor._currentGraphic)

it('saves quick changes one after the other, and undoes exactly the last', async () => {
  const { layer, stored } = await open(projects)
  await draw(square(100))
  await isOpen()
  const feature = editor._currentGraphic!
  const { applyEdits } = layer
  const sent: number[] = []
  vi.spyOn(layer, 'applyEdits').mockImplementation(async function (this: FeatureLayer, ...edits) {
    sent.push(edits[1]?.length ?? 0)
    // The first one is the slowest.
    await new Promise((resolve) => setTimeout(resolve, 300 / sent.length))
    return applyEdits.apply(layer, edits)
  })
  for (const size of [200, 300, 400]) {
    feature.setGeometry(square(size))
    void editor._updateFeature(feature)
  }
  editor.attributeInspector.onAttributeChange(feature, 'NAME', 'Dock')
  const sizes = async () =>
    (await stored()).map(({ geometry }) => Math.round(geometry!.getExtent()!.getWidth()))
  const shown = () => Math.round(feature.geometry!.getExtent()!.getWidth())
  await vi.waitUntil(async () => (await stored())[0]?.attributes['NAME'] === 'Dock')
  expect([await sizes(), shown(), sent]).toEqual([[400], 400, [1, 1, 1, 1]])

  vi.restoreAllMocks()

  // Undone while another is on its way, too.
  void editor._undo()
  await editor._undo()
  expect([await sizes(), shown(), feature.attributes['NAME']]).toEqual([[300], 300, 'New project'])
  await editor._redo()
  expect([await sizes(), shown()]).toEqual([[400], 400])

  // What can't be undone stays done, and can be tried again.
  vi.spyOn(layer, 'applyEdits').mockRejectedValueOnce(new Error('Not now.'))
  await editor._undo()
  expect(map.root.querySelector('.corvaneMapNotices')!.textContent).toContain('Not now.')
  expect(editor.undoManager!.position).toBe(4)
  for (let step = 0; step < 4; step++) await editor._undo()
  expect([await stored(), editor.undoManager!.canUndo]).toEqual([[], false])
  // It has another id now.
  await editor._redo()
  await editor._redo()
  expect(await sizes()).toEqual([200])
  await editor._deleteFeature(feature)
  await editor._undo()
  await editor._undo()
  expect(await sizes()).toEqual([100])

  // The corner of a drawing goes first.
  editor.templatePicker.grid.cells[0]!.click()
  click(middle())
  await editor._undo()
  expect(await sizes()).toEqual([100])

  // The keys are those of another tool as long as that has the map.
  const undo = vi.spyOn(editor, '_undo').mockResolvedValue()
  const press = () => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'z', ctrlKey: true }))
  const other = takeClicks(map, () => handles())
  press()
  expect(undo).not.toHaveBeenCalled()
  editor.templatePicker.clearSelection()
  editor._disableMapClickHandler()
  other.remove()
  press()
  expect(undo).toHaveBeenCalledOnce()
})

it('keeps the hole of an area whose side or corner is pulled across, and undoes that without a question', async () => {
  const { stored } = await open(projects)
  const { x, y } = middle()
  const [outline] = square(100).rings
  const hole = [
    [20, 20],
    [80, 20],
    [80, 80],
    [20, 80],
    [20, 20],
  ].map(([dx, dy]) => [x + dx!, y + dy!])
  const holed = (...rings: number[][][]) => new Polygon({ rings, spatialReference: { wkid: 102100 } })
  const sizes = async () =>
    (await stored()).map(({ geometry }) => Math.round(planarArea(geometry as Polygon) / 100))
  await draw(holed(outline!, hole))
  await isOpen()
  expect(await sizes()).toEqual([64])
  const feature = editor._currentGraphic!
  const mirrored = [outline!, hole].map((ring) => ring.map(([dx, dy]) => [2 * x - dx!, dy!]))
  const pulled = hole.map(([dx, dy]) => (dx === x + 80 && dy === y + 80 ? [x + 10, y + 10] : [dx!, dy!]))
  for (const [shape, size] of [
    [holed(...mirrored), 64],
    [holed(outline!, pulled), 94],
  ] as const) {
    feature.setGeometry(shape)
    await editor._updateFeature(feature)
    expect(await sizes()).toEqual([size])
    await editor._undo()
    expect([await sizes(), editor.undoManager!.position]).toEqual([[64], 1])
  }
})

/** Edits are saved, and the page doesn't hear of it. */
function loseAnswer() {
  const { fetch } = window
  vi.spyOn(window, 'fetch').mockImplementation(async (...request) => {
    const answer = await fetch(...request)
    if (String(request[0]).includes('applyEdits')) throw new TypeError('The line dropped.')
    return answer
  })
}

it('neither cuts nor brings back anything twice when the answers get lost', async () => {
  const { layer, stored } = await open(projects, {
    toolbarVisible: true,
    toolbarOptions: { cutVisible: true },
  })
  vi.spyOn(console, 'error').mockReturnValue()
  const sizes = (features: Graphic[]) =>
    features.map(({ geometry }) => Math.round(geometry!.getExtent()!.getWidth())).sort()
  await layer.applyEdits([new Graphic(square(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })])
  const notice = () => map.root.querySelector('.corvaneMapNotices button')

  loseAnswer()
  const { x, y } = middle()
  const across = [-10, 110].map((dy) => [x + 30, y + dy])
  editor.drawingToolbar!._tools['CUT']!.domNode.click()
  editor.settings.drawToolbar.onDrawEnd(new Polyline({ paths: [across], spatialReference: { wkid: 102100 } }))
  await vi.waitUntil(notice)
  vi.restoreAllMocks()
  ;(notice() as HTMLElement).click()
  await vi.waitUntil(() => editor.undoManager!.canUndo)
  expect([sizes(await stored()), sizes(layer.graphics)]).toEqual([
    [30, 70],
    [30, 70],
  ])

  vi.spyOn(console, 'error').mockReturnValue()
  await editor._deleteFeature(layer.graphics[0])
  loseAnswer()
  await editor._undo()
  expect(editor.undoManager!.position).toBe(2)
  vi.restoreAllMocks()
  await editor._undo()
  expect([sizes(await stored()), sizes(layer.graphics)]).toEqual([
    [30, 70],
    [30, 70],
  ])
  await editor._undo()
  expect([sizes(await stored()), sizes(layer.graphics)]).toEqual([[100], [100]])
})

it('withdraws a cut, a merge or a deletion that failed once it is done anew', async () => {
  const { layer, stored } = await open(projects, {
    toolbarVisible: true,
    toolbarOptions: { cutVisible: true, mergeVisible: true },
  })
  vi.spyOn(console, 'error').mockReturnValue()
  await layer.applyEdits([new Graphic(square(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })])
  const widths = async () =>
    (await stored()).map(({ geometry }) => Math.round(geometry!.getExtent()!.getWidth())).sort()
  const { x, y } = middle()
  const cut = () => {
    const paths = [[-10, 110].map((dy) => [x + 30, y + dy])]
    editor.drawingToolbar!._tools['CUT']!.domNode.click()
    editor.settings.drawToolbar.onDrawEnd(new Polyline({ paths, spatialReference: { wkid: 102100 } }))
  }
  const select = () => editor._selectionHelper.selectFeatures([layer], { geometry: map.extent })
  const merge = async () => {
    await select()
    editor.drawingToolbar!._tools['UNION']!.domNode.click()
  }
  const remove = async () => {
    await select()
    await editor._deleteFeature()
  }
  const { fetch } = window
  for (const [act, before, after] of [
    [cut, [100], [30, 70]],
    [merge, [30, 70], [100]],
    [remove, [100], []],
  ] as const) {
    const down = vi
      .spyOn(window, 'fetch')
      .mockImplementation(async (...request) =>
        String(request[0]).includes('applyEdits') ? new Response('', { status: 503 }) : fetch(...request),
      )
    await act()
    await asked()
    expect(await widths()).toEqual(before)
    down.mockRestore()
    await act()
    await expect.poll(widths).toEqual(after)
    await vi.waitUntil(() => !map.root.querySelector('.corvaneMapNotices'))
  }
  for (const sizes of [[100], [30, 70], [100]]) {
    await editor._undo()
    expect(await widths()).toEqual(sizes)
  }
})

it('changes what another kind forbids with the kind, and brings back all of it', async () => {
  const { layer, stored } = await open(requests('CitizenRequests'))
  const { x, y } = middle()
  const hole = new Graphic(new Point(x, y, 102100), null, { KIND: 1, STATUS: 'assigned' })
  await layer.applyEdits([hole])
  const { OBJECTID } = hole.attributes
  const now = async () => {
    const [feature] = await stored()
    return feature && ['OBJECTID', 'KIND', 'STATUS'].map((name) => feature.attributes[name])
  }
  click(middle(), hole)
  await isOpen()
  vi.spyOn(console, 'error').mockReturnValue()
  loseAnswer()
  editor.attributeInspector.onAttributeChange(hole, 'KIND', 4)
  await expect.poll(now).toEqual([OBJECTID, 4, 'new'])
  await asked()
  vi.restoreAllMocks()
  window.dispatchEvent(new Event('online'))
  await vi.waitUntil(() => editor.undoManager!.canUndo)

  // Others, such as comments, refer to it by its number.
  await editor._deleteFeature(hole)
  expect(await now()).toBeUndefined()
  await editor._undo()
  expect(await now()).toEqual([OBJECTID, 4, 'new'])
  await editor._undo()
  expect(await now()).toEqual([OBJECTID, 1, 'assigned'])
  // As for many at once: only what was entered is handed in.
  await editor._applyEdits([
    { layer, updates: [new Graphic(null, null, { OBJECTID, KIND: 4 })], isBatch: true },
  ])
  expect(await now()).toEqual([OBJECTID, 4, 'new'])
  await layer.applyEdits(null, null, [hole])
})

it('lets the values of what can only be added be filled in before it is saved', async () => {
  const { layer, stored } = await open(requests('NewRequests'))
  await draw(middle())
  await vi.waitUntil(() => map.infoWindow.isShowing)
  const box = document.querySelector<HTMLTextAreaElement>('.corvaneAttributeInspector textarea:enabled')!
  box.value = 'A buoy'
  box.dispatchEvent(new Event('input', { bubbles: true }))
  expect([(await stored()).length, map.graphics.graphics.length]).toEqual([0, 1])
  map.infoWindow.hide()
  await vi.waitUntil(async () => (await stored()).length)
  const [saved] = await stored()
  expect(Object.values(saved!.attributes)).toContain('A buoy')
  await vi.waitUntil(() => !map.graphics.graphics.length)
  // It stays as it is.
  click(middle(), layer.graphics[0])
  await isOpen()
  expect(editor.editToolbar.getCurrentState().tool).toBe(0)

  // What can't be taken isn't left out: it is put right first.
  await draw(middle().offset(90, 0))
  await vi.waitUntil(() => map.infoWindow.isShowing)
  const enter = (priority: string) => {
    const field = document.querySelector<HTMLInputElement>(
      '.corvaneAttributeInspector input.toolkit-number:enabled',
    )!
    field.value = priority
    field.dispatchEvent(new Event('input', { bubbles: true }))
    map.infoWindow.hide()
  }
  enter('99')
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  await asked()
  expect([await stored(), map.infoWindow.isShowing]).toEqual([[expect.anything()], false])
  notice()!.querySelector('button')!.click()
  expect([notice(), map.infoWindow.isShowing]).toEqual([null, true])
  enter('2')
  await vi.waitUntil(async () => (await stored()).length === 2)
  expect((await stored())[1]!.attributes['PRIORITY']).toBe(2)

  // There is a way out.
  await draw(middle().offset(60, 0))
  await vi.waitUntil(() => map.graphics.graphics.length)
  const inWindow = document.querySelector('.corvanePopupContent')!
  expect(inWindow.textContent).toContain('This feature will be saved when you close the window.')
  const buttons = [...inWindow.querySelectorAll('button')]
  buttons.find(({ textContent }) => textContent === 'Discard')!.click()
  expect([map.graphics.graphics.length, map.infoWindow.isShowing]).toEqual([0, false])

  // Whoever closes the editor has said enough.
  await draw(middle().offset(30, 0))
  await vi.waitUntil(() => map.graphics.graphics.length)
  const { attributeInspector: inspector } = editor
  // Another kind of request knows no such state.
  inspector.onAttributeChange(inspector._currentFeature!, 'STATUS', 'assigned')
  inspector.onAttributeChange(inspector._currentFeature!, 'KIND', 4)
  editor.destroy()
  await vi.waitUntil(async () => (await stored()).length === 3)
  expect((await stored()).map(({ attributes }) => attributes['STATUS'])).toEqual(['new', 'new', 'new'])
})

it('sends what is new alone, so that several people can change the same record', async () => {
  const { layer, stored } = await open(projects)
  const area = new Graphic(square(100), null, { NAME: 'Pier', LAND_USE: 'mixed', BUDGET: 5 })
  await layer.applyEdits([area])
  const { OBJECTID } = area.attributes
  const others = new FeatureLayer(projects)
  await whenLoaded(others)
  /** At another page. */
  const change = (attributes: object) =>
    others.applyEdits(null, [new Graphic(null, null, { OBJECTID, ...attributes })])
  const now = async () => {
    const [{ attributes, geometry }] = (await stored()) as [Graphic]
    const { NAME, LAND_USE, BUDGET } = attributes
    return [NAME, LAND_USE, BUDGET, Math.round(geometry!.getExtent()!.getWidth())]
  }
  const inside = middle().offset(50, 50)
  click(inside, area)
  await isOpen()

  // What is emptied is empty.
  editor.attributeInspector.onAttributeChange(area, 'BUDGET', null)
  await expect.poll(now).toEqual(['Pier', 'mixed', null, 100])

  reshape(area, 200)
  await change({ NAME: 'Mole', LAND_USE: 'public', BUDGET: 7 })
  await expect.poll(now).toEqual(['Mole', 'public', 7, 200])

  // What is undone is that alone, and nobody's newer value.
  await change({ NAME: 'Quay' })
  await editor._undo()
  expect(await now()).toEqual(['Quay', 'public', 7, 100])
  await editor._undo()
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  expect([notice()!.textContent, await now()]).toEqual([
    expect.stringMatching(/Someone else has changed this in the meantime: Budget/),
    ['Quay', 'public', 7, 100],
  ])
  notice()!.querySelector('button')!.click()
  await expect.poll(now).toEqual(['Quay', 'public', 5, 100])
  expect(notice()).toBeNull()

  // What is deleted and brought back is as it was last.
  await change({ NAME: 'Wharf' })
  await editor._deleteFeature(area)
  await editor._undo()
  expect(await now()).toEqual(['Wharf', 'public', 5, 100])
})

it('brings back attachments with what was deleted', async () => {
  const { layer, stored } = await open(projects)
  await draw(square(100))
  await isOpen()
  const feature = editor._currentGraphic!
  const idOf = ({ attributes }: Graphic) => attributes['OBJECTID'] as number
  const form = new FormData()
  form.append('attachment', new File(['North is up.'], 'plan.txt', { type: 'text/plain' }))
  await layer.addAttachment(idOf(feature), form)
  const files = async () => {
    const [again] = await stored()
    return again && (await layer.queryAttachmentInfos(idOf(again))).map(({ name, size }) => [name, size])
  }
  await editor._deleteFeature(feature)
  expect(await files()).toBeUndefined()
  await editor._undo()
  await expect.poll(files).toEqual([['plan.txt', 12]])
  // Also when it was deleted by stepping through the history.
  await editor._redo()
  await editor._undo()
  await expect.poll(files).toEqual([['plan.txt', 12]])
  // And when it was gone by the time that somebody heard of it.
  vi.spyOn(console, 'error').mockReturnValue()
  loseAnswer()
  await editor._deleteFeature((await layer.selectFeatures({ geometry: map.extent }))[0])
  vi.restoreAllMocks()
  ;((await asked()) as HTMLElement).click()
  await editor._undo()
  await expect.poll(files).toEqual([['plan.txt', 12]])
  vi.spyOn(console, 'error').mockReturnValue()
  loseAnswer()
  await editor._redo()
  vi.restoreAllMocks()
  await editor._redo()
  await editor._undo()
  await expect.poll(files).toEqual([['plan.txt', 12]])

  // A page in the place of the file isn't taken for it.
  const { fetch } = window
  const isFile = (input: unknown) => /attachments\/\d+/.test(String(input))
  vi.spyOn(window, 'fetch').mockImplementation(async (input, init) =>
    isFile(input) ? new Response('<p>Not today</p>') : fetch(input, init),
  )
  await editor._redo()
  await editor._undo()
  expect(map.root.querySelector('.corvaneMapNotices')!.textContent).toContain('could not be restored')
  expect(await files()).toEqual([])
})

/** What somebody else does to a layer's records meanwhile. */
async function editElsewhere({ url }: FeatureLayer, edits: Record<string, unknown>) {
  const texts = Object.entries(edits).map(([name, value]) => [name, JSON.stringify(value)])
  const content = { f: 'json', ...Object.fromEntries(texts) }
  await request({ url: `${url}/applyEdits`, method: 'POST', content })
}

it('undoes no more than one step, and only what a colleague has left to undo', async () => {
  const { layer, stored } = await open(projects, {
    toolbarVisible: true,
    toolbarOptions: { cutVisible: true },
  })
  vi.spyOn(console, 'error').mockReturnValue()
  const sizes = async () =>
    (await stored()).map(({ geometry }) => Math.round(geometry!.getExtent()!.getWidth())).sort()
  const told = () => map.root.querySelector('.corvaneMapNotices')?.textContent ?? ''
  const pier = new Graphic(square(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })
  await editor._applyEdits([{ layer, adds: [pier] }])
  const { x, y } = middle()
  const paths = [[-10, 110].map((dy) => [x + 30, y + dy])]
  editor.drawingToolbar!._tools['CUT']!.domNode.click()
  editor.settings.drawToolbar.onDrawEnd(new Polyline({ paths, spatialReference: { wkid: 102100 } }))
  await vi.waitUntil(() => editor.undoManager!.length === 2)

  await editElsewhere(layer, { deletes: [pier.attributes['OBJECTID']] })
  const [left] = await sizes()
  await editor._undo()
  expect([await sizes(), editor.undoManager!.position]).toEqual([[left], 1])
  expect(told()).toContain(`There is no record ${pier.attributes['OBJECTID']}.`)

  // Both have deleted it, and both bring it back.
  const piece = (await layer.selectFeatures({ geometry: map.extent }))[0]!
  const form = () => {
    const form = new FormData()
    form.append('attachment', new File(['North is up.'], 'plan.txt', { type: 'text/plain' }))
    return form
  }
  const { OBJECTID, GLOBALID, NAME, LAND_USE } = piece.attributes
  await layer.addAttachment(OBJECTID as number, form())
  await editor._deleteFeature(piece)
  const attributes = { GLOBALID, NAME, LAND_USE }
  await editElsewhere(layer, { adds: [{ geometry: piece.geometry, attributes }], useGlobalIds: true })
  await layer.addAttachment(OBJECTID as number, form())
  await editor._undo()
  expect([await sizes(), editor.undoManager!.position]).toEqual([[left], 1])
  await vi.waitUntil(() => !Upload.of({ layer, objectId: OBJECTID as number }).length)
  expect(await layer.queryAttachmentInfos(OBJECTID as number)).toHaveLength(1)
})

it('fits a kind to what a colleague has stored, and passes a step that the new one forbids', async () => {
  const { layer, stored } = await open(requests('CitizenRequests'))
  vi.spyOn(console, 'error').mockReturnValue()
  const hole = new Graphic(middle(), null, { KIND: 1, STATUS: 'new', PRIORITY: 2 })
  await editor._applyEdits([{ layer, adds: [hole] }])
  const { OBJECTID } = hole.attributes
  const now = async () => {
    const [feature] = await stored()
    return feature && ['KIND', 'STATUS'].map((name) => feature.attributes[name])
  }
  await layer.selectFeatures({ objectIds: [OBJECTID as number] })
  await editElsewhere(layer, { updates: [{ attributes: { OBJECTID, STATUS: 'assigned' } }] })
  editor._onEditFeature(hole)
  editor.attributeInspector.onAttributeChange(hole, 'KIND', 4)
  const again = (await asked()) as HTMLElement
  expect(await now()).toEqual([1, 'assigned'])
  expect(map.root.querySelector('.corvaneMapNotices')!.textContent).toContain('meantime: Status (Assigned)')
  again.click()
  await expect.poll(now).toEqual([4, 'new'])
  await vi.waitUntil(() => editor.undoManager!.length === 2)
  await editor._undo()
  expect(await now()).toEqual([1, 'assigned'])

  editor.attributeInspector.onAttributeChange(hole, 'STATUS', 'new')
  await vi.waitUntil(() => editor.undoManager!.length === 2 && editor.undoManager!.position === 2)
  await editElsewhere(layer, { updates: [{ attributes: { OBJECTID, KIND: 4 } }] })
  await editor._undo()
  expect([await now(), editor.undoManager!.position]).toEqual([[4, 'new'], 1])
  await layer.applyEdits(null, null, [hole])
})

it('asks before an undo takes away what somebody else has filled in', async () => {
  const { layer, stored } = await open(projects)
  await draw(square(100))
  await isOpen()
  const others = new FeatureLayer(projects)
  await whenLoaded(others)
  const { OBJECTID } = editor._currentGraphic!.attributes
  const fill = (BUDGET: number | null) =>
    others.applyEdits(null, [new Graphic(null, null, { OBJECTID, BUDGET })])
  await fill(7)
  await editor._undo()
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  expect([notice()!.textContent, (await stored()).length]).toEqual([
    expect.stringMatching(/meantime: Budget \(million \$\) \(7\). Delete it/),
    1,
  ])
  notice()!.querySelector('button')!.click()
  await expect.poll(async () => (await stored()).length).toBe(0)
  await expect.poll(() => layer.getSelectedFeatures()).toEqual([])
})

it.each([true, false])('saves a shape once, whoever is opened next; arrived: %s', async (arrives) => {
  const { layer, stored } = await open(projects)
  const [area, next] = [0, 300].map((dx) => {
    const { x, y } = middle().offset(dx, 0)
    const shape = Polygon.fromExtent(new Extent(x, y, x + 100, y + 100, 102100))
    return new Graphic(shape, null, { NAME: 'Pier', LAND_USE: 'mixed' })
  }) as [Graphic, Graphic]
  await layer.applyEdits([area, next])
  click(middle().offset(50, 50), area)
  await isOpen()
  vi.spyOn(console, 'error').mockReturnValue()
  const save = vi.spyOn(layer, 'applyEdits')
  const { fetch } = window
  const down = vi
    .spyOn(window, 'fetch')
    .mockImplementation((...request) =>
      !arrives && String(request[0]).includes('applyEdits')
        ? Promise.reject(new TypeError('Down.'))
        : fetch(...request),
    )
  reshape(area, 200)
  await (arrives ? vi.waitUntil(() => editor.undoManager!.canUndo) : asked())
  down.mockRestore()
  const others = new FeatureLayer(projects)
  await whenLoaded(others)
  const { OBJECTID } = area.attributes
  await others.applyEdits(null, [new Graphic(null, null, { OBJECTID, NAME: 'Mole' })])
  click(middle().offset(350, 50), next)
  await isOpen(area)
  await editor._undo()
  const [{ attributes }] = (await stored()) as [Graphic]
  expect([attributes['NAME'], save.mock.calls.length]).toEqual(['Mole', arrives ? 2 : 1])
})

it('leaves alone whoever edits something else by the time that a new feature gets through', async () => {
  const { layer, stored } = await open(projects)
  const area = new Graphic(square(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })
  await layer.applyEdits([area])
  vi.spyOn(console, 'error').mockReturnValue()
  const down = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('The line is down.'))
  await draw(square(-100))
  await asked()
  down.mockRestore()
  click(middle().offset(50, 50), area)
  await isOpen()
  window.dispatchEvent(new Event('online'))
  await expect.poll(async () => (await stored()).length).toBe(2)
  await vi.waitUntil(() => editor.undoManager!.canUndo)
  expect([editor._currentGraphic, editor.attributeInspector._currentFeature]).toEqual([area, area])
})

it('keeps open what is clicked last, whatever an earlier click finds', async () => {
  const { layer } = await open(requests('CitizenRequests'))
  const answered = followRequests()
  await draw(middle())
  await isOpen()
  await answered()
  editor.templatePicker.clearSelection()
  const feature = editor._currentGraphic!
  click(middle().offset(300, 0))
  editor.editToolbar.onGraphicClick(feature, { screenPoint: map.toScreen(middle()) } as never)
  await answered()
  expect([map.infoWindow.isShowing, editor._currentGraphic]).toEqual([true, feature])
  // What is deleted with a button is what is selected.
  expect(layer.getSelectedFeatures()).toEqual([feature])
})

it('asks before a change that had to wait replaces what somebody else has written', async () => {
  const { layer, stored } = await open(projects)
  const area = new Graphic(square(100), null, { NAME: 'Pier', LAND_USE: 'mixed', BUDGET: 5 })
  await layer.applyEdits([area])
  await editor._selectFeatures([layer], { geometry: map.extent })
  vi.spyOn(console, 'error').mockReturnValue()
  const down = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('The line is down.'))
  const save = async (attributes: object) => {
    area.setAttributes({ ...area.attributes, ...attributes })
    await editor._updateFeature(area, null, true)
  }
  await save({ NAME: 'Mole' })
  await save({ BUDGET: 6 })
  // Only the last try for a value counts.
  await save({ NAME: 'Quay' })
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  expect(notice()!.textContent).toMatch(/^2 changes wait/)

  down.mockRestore()
  const others = new FeatureLayer(projects)
  await whenLoaded(others)
  const { OBJECTID } = area.attributes
  await others.applyEdits(null, [new Graphic(null, null, { OBJECTID, NAME: 'Dock', LAND_USE: 'public' })])
  const now = async () => {
    const { NAME, LAND_USE, BUDGET } = (await stored())[0]!.attributes
    return [NAME, LAND_USE, BUDGET]
  }
  window.dispatchEvent(new Event('online'))
  await expect.poll(now).toEqual(['Dock', 'public', 6])
  await expect.poll(() => notice()?.textContent).toMatch(/has changed this in the meantime: Name/)
  notice()!.querySelector('button')!.click()
  await expect.poll(now).toEqual(['Quay', 'public', 6])

  // Nor is it deleted.
  await vi.waitUntil(() => !notice())
  const gone = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('The line is down.'))
  await editor._deleteFeature(area)
  gone.mockRestore()
  await others.applyEdits(null, [new Graphic(null, null, { OBJECTID, BUDGET: 8 })])
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => notice()?.textContent).toMatch(/Nothing was deleted.* meantime: .*Budget/)
  expect(await now()).toEqual(['Quay', 'public', 8])
})

it('asks also when the map has read somebody else’s word while the user’s was being typed', async () => {
  const { layer, stored } = await open(projects)
  const area = new Graphic(square(100), null, { NAME: 'Pier' })
  await layer.applyEdits([area])
  click(middle().offset(50, 50), area)
  await isOpen()
  const name = async () => (await stored())[0]!.attributes['NAME']
  const { domNode } = editor.attributeInspector
  const fields = domNode.querySelectorAll<HTMLInputElement>('input, textarea')
  const input = [...fields].find(({ value }) => value === 'Pier')!
  const type = (text: string) => {
    input.value = text
    input.dispatchEvent(new Event('input', { bubbles: true }))
  }
  type('Pier 1')
  const { OBJECTID } = area.attributes
  const others = new FeatureLayer(projects)
  await whenLoaded(others)
  await others.applyEdits(null, [new Graphic(null, null, { OBJECTID, NAME: 'Mole' })])
  await layer.selectFeatures({ objectIds: [OBJECTID as number] }, FeatureLayer.SELECTION_ADD)
  expect(area.attributes['NAME']).toBe('Mole')
  editor.attributeInspector.commit()
  await expect.poll(() => domNode.textContent).toMatch(/meantime: Name \(.*Mole/)
  expect(await name()).toBe('Mole')

  // Quick changes of one's own are no one else's.
  for (const text of ['Quay', 'Dock', 'Quay']) {
    type(text)
    editor.attributeInspector.commit()
  }
  await expect.poll(() => editor.undoManager!.position).toBe(3)
  expect(await name()).toBe('Quay')
})

it('keeps a refused drawing with the reason, and out of the history', async () => {
  const { layer, stored } = await open(requests('CitizenRequests'))
  const error = vi.spyOn(console, 'error').mockReturnValue()
  const { prototype } = layer.types[0]!.templates[0]!
  prototype!.attributes['PRIORITY'] = 99
  await draw(middle())
  const notices = () => map.root.querySelector('.corvaneMapNotices')
  await asked()
  expect(notices()!.textContent).toMatch(/new feature was not saved in “Requests”. .*Priority/)
  expect([error.mock.calls.length, map.graphics.graphics.length, editor.undoManager!.length]).toEqual([
    1, 1, 0,
  ])
  // It can be put right where it was wrong, or given up.
  const press = (index: number) => notices()!.querySelectorAll('button')[index]!.click()
  press(0)
  expect([notices(), map.infoWindow.isShowing]).toEqual([null, true])
  map.infoWindow.hide()
  await asked()
  press(1)
  expect([map.graphics.graphics.length, await stored()]).toEqual([0, []])
})

it('asks for what a record needs and its template leaves open, and saves it once', async () => {
  const { layer, stored } = await open(projects)
  layer.templates[0]!.prototype!.attributes['NAME'] = null
  vi.spyOn(console, 'error').mockReturnValue()
  await draw(square(100))
  await vi.waitUntil(() => map.infoWindow.isShowing)
  expect(await stored()).toEqual([])
  map.infoWindow.hide()
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  await asked()
  expect(notice()!.textContent).toContain('"Name" must not be empty.')
  notice()!.querySelector('button')!.click()
  const name = document.activeElement as HTMLInputElement
  name.value = 'Quay'
  name.dispatchEvent(new Event('input', { bubbles: true }))
  loseAnswer()
  map.infoWindow.hide()
  await asked()
  vi.restoreAllMocks()
  notice()!.querySelector('button')!.click()
  await vi.waitUntil(() => editor.undoManager!.canUndo)
  expect((await stored()).map(({ attributes }) => attributes['NAME'])).toEqual(['Quay'])

  // It isn't undone while the next one waits for its name.
  await draw(square(50))
  await vi.waitUntil(() => map.graphics.graphics.length)
  expect(editor.canUndo).toBe(false)
  await editor._undo()
  expect(await stored()).toHaveLength(1)

  // Of two that are tried again one waits while the other is asked for.
  vi.spyOn(console, 'error').mockReturnValue()
  editor.templatePicker.grid.cells[0]!.click()
  await asked()
  for (const [x, y] of square(30).rings[0]!.slice(0, 3)) click(new Point(x!, y!, 102100))
  editor.templatePicker.clearSelection()
  notice()!.querySelectorAll('button')[1]!.click()
  await asked()
  expect([map.infoWindow.isShowing, map.graphics.graphics.length]).toEqual([true, 2])
})

it('opens what is drawn where a filter leaves it out, and takes nothing that can’t be seen', async () => {
  const { layer, stored } = await open(projects)
  layer.setDefinitionExpression("NAME = 'Quay'")
  await draw(square(100))
  await isOpen()
  const feature = editor._currentGraphic!
  expect([feature.attributes['NAME'], layer.getSelectedFeatures()]).toEqual(['New project', [feature]])
  layer.setDefinitionExpression(null)

  const { grid } = editor.templatePicker
  grid.cells[0]!.click()
  layer.setMinScale(2000)
  const reason = 'This layer isn’t visible at this scale.'
  await expect.poll(() => grid.domNode.textContent).toContain(reason)
  expect(grid.cells[0]!.ariaLabel).toBe(reason)
  editor.settings.drawToolbar.onDrawEnd(square(-100))
  const again = (await asked()) as HTMLElement
  expect(await stored()).toHaveLength(1)
  layer.setMinScale(0)
  again.click()
  await isOpen(feature)
  expect([(await stored()).length, grid.cells.length]).toEqual([2, 2])
})

it('draws and reshapes several points as one feature', async () => {
  const points = (count: number) => {
    const { x, y } = middle()
    return new Multipoint({
      points: Array.from({ length: count }, (_, index) => [x + 20 * index, y]),
      spatialReference: { wkid: 102100 },
    })
  }
  const featureLayer = new FeatureLayer({
    layerDefinition: {
      name: 'Bulbs',
      geometryType: 'corvaneGeometryMultipoint',
      objectIdField: 'ID',
      fields: [{ name: 'ID', type: 'corvaneFieldTypeOID' }],
      drawingInfo: { renderer: { type: 'simple', symbol: { type: 'corvaneSMS', size: 8 } } },
      templates: [{ name: 'Bulbs', drawingTool: FeatureTemplate.TOOL_POINT, prototype: { attributes: {} } }],
    } as never,
  }).setEditable(true)
  map.addLayer(featureLayer)
  await whenLoaded(featureLayer)
  await open(projects, { layerInfos: [{ featureLayer }], toolbarVisible: true })
  const { drawToolbar, editToolbar } = editor.settings
  await vi.waitUntil(() => editor.templatePicker.grid.cells.length)
  editor.templatePicker.grid.cells[0]!.click()
  expect([drawToolbar._geometryType, drawToolbar.isAtWork]).toEqual(['multipoint', true])
  drawToolbar.onDrawEnd(points(3))
  await isOpen()
  expect(editToolbar._vertexEditor?._vertexMovers[0]).toHaveLength(3)
})

it('selects once for all layers, and leaves what is selected out of the picture of a map service', async () => {
  const space = `${services}/server/rest/services/PublicSpace`
  const picture = new MapServiceLayer(`${space}/MapServer`, { id: 'picture' })
  map.addLayer(picture)
  const lamps = new FeatureLayer(`${space}/FeatureServer/2`, { mode: FeatureLayer.MODE_SELECTION })
  const hidden = new FeatureLayer(`${space}/FeatureServer/1`, { visible: false })
  for (const layer of [lamps, hidden]) map.addLayer(layer)
  await Promise.all([lamps, hidden, picture].map((layer) => whenLoaded(layer)))
  const layerInfos = [lamps, hidden].map((featureLayer) => ({ featureLayer }))
  picture.setLayerDefinitions({ 2: 'OBJECTID > 3 OR OBJECTID < 3' })
  await open(projects, { layerInfos })
  const helper = editor._selectionHelper
  expect(helper.findMapService(lamps)).toBe(picture)
  const told = vi.fn()
  const choose = (...objectIds: number[]) =>
    helper.selectFeatures([lamps, hidden], { objectIds }, FeatureLayer.SELECTION_NEW, told)
  await choose(5, 7)
  expect(told.mock.calls).toEqual([[lamps.getSelectedFeatures()]])
  const definition = () => (picture.layerDefinitions as Record<number, string> | null)?.[2]
  const clause = (ids: string) => `("OBJECTID" NOT IN (${ids}))`
  expect(definition()).toBe(`(OBJECTID > 3 OR OBJECTID < 3) AND${clause("'5','7'")}`)
  // The server understands it.
  const image = await picture.exportMapImage()
  expect(image.href).toContain('http')
  await choose(5)
  expect(definition()).toBe(`(OBJECTID > 3 OR OBJECTID < 3) AND${clause("'5'")}`)
  // What is chosen anew leaves nothing selected that can't be seen any more, or whose layer is silent.
  for (const leave of [
    () => lamps.hide(),
    () => vi.spyOn(lamps, 'selectFeatures').mockReturnValueOnce(Promise.reject(new Error('No.')) as never),
  ]) {
    leave()
    vi.spyOn(console, 'error').mockReturnValue()
    await choose(7)
    expect([lamps.getSelectedFeatures(), definition()]).toEqual([[], 'OBJECTID > 3 OR OBJECTID < 3'])
    lamps.show()
    await choose(5)
  }
  // Others go on filtering meanwhile.
  picture.setLayerDefinitions({ 2: `OBJECTID < 9 AND${clause("'5'")}` })
  editor.destroy()
  expect(definition()).toBe('OBJECTID < 9')
})

it('says that nothing could be selected until something can be', async () => {
  await open(projects)
  vi.spyOn(console, 'error').mockReturnValue()
  const down = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('The line is down.'))
  const notice = () => map.root.querySelector('.corvaneMapNotices')?.textContent
  click(middle())
  await expect.poll(notice).toContain('could not be selected')
  down.mockRestore()
  click(middle())
  await expect.poll(notice).toBeUndefined()
})

it('says why somebody can only look at a feature', async () => {
  const { layer } = await open(requests('OwnRequests'), { toolbarVisible: true })
  const { features } = await layer.queryFeatures({ where: 'OBJECTID < 3' })
  const place = features[0]!.geometry as Point
  await map.centerAt(place)
  click(place)
  await isOpen()
  const content = document.querySelector('.corvanePopupContent')!
  expect(content.textContent).toContain('Only the person who created this feature can change it.')
  expect(editor.editToolbar.getCurrentState().tool).toBe(0)
  expect(content.querySelectorAll('.atiDeleteButton:not([hidden])')).toHaveLength(0)
  const tool = (name: string) => editor.domNode.querySelector<HTMLButtonElement>(`[title="${name}"]`)!
  expect([tool('Delete').disabled, tool('Clear selection').disabled]).toEqual([true, false])
})

it('knows who is signed in, where anybody may edit, too', async () => {
  const { publisher } = inject('accounts')
  const server = `${services}/portal/sharing`
  const content = { f: 'json', ...publisher, referer: location.origin }
  const { token } = await request<{ token: string }>({
    url: `${server}/rest/generateToken`,
    method: 'POST',
    content,
  })
  IdentityManager.registerToken({ server, token, userId: publisher.username })
  const { layer } = await open(requests('OwnRequests'))
  await draw(middle())
  await isOpen()
  const feature = editor._currentGraphic!
  await expect.poll(() => feature.attributes['CREATED_BY']).toBe(publisher.username)

  // What is open follows whoever signs in or out.
  const state = () => [
    document.querySelector('.corvaneEditorNote')!.textContent,
    editor.editToolbar.getCurrentState().tool > 0,
    document.querySelectorAll('.corvaneAttributeInspector textarea').length > 0,
  ]
  expect(state()).toEqual(['', true, true])
  IdentityManager.destroyCredentials()
  expect(state()).toEqual(['Only the person who created this feature can change it.', false, false])
  IdentityManager.registerToken({ server, token, userId: publisher.username })
  await expect.poll(state).toEqual(['', true, true])
  await layer.applyEdits(null, null, [feature])
  IdentityManager.destroyCredentials()
})

it('leaves what a colleague has deleted, and what is switched off', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const { layer } = await open(requests('CitizenRequests'))
  const draws = async () => {
    const before = editor._currentGraphic
    await draw(middle())
    await isOpen(before)
    return editor._currentGraphic!
  }
  const feature = await draws()
  const deletes = feature.attributes['OBJECTID']
  await request({ url: `${layer.url}/applyEdits`, method: 'POST', content: { f: 'json', deletes } })
  await editor._updateFeature(feature.setGeometry(middle().offset(20, 0)))
  const discard = [...map.root.querySelectorAll<HTMLElement>('.corvaneMapNotices button')].at(-1)!
  expect(discard.textContent).toBe('Discard')
  discard.click()
  await expect.poll(() => [feature.getLayer(), editor._currentGraphic]).toEqual([null, null])
  expect(editor.editToolbar.getCurrentState().tool).toBe(0)

  const other = await draws()
  layer.hide()
  expect([map.infoWindow.isShowing, editor.editToolbar.getCurrentState().tool]).toEqual([false, 0])
  await layer.applyEdits(null, null, [other])
})

it('pages through what a rectangle has selected, and draws each template in its own way', async () => {
  const greenery = `${services}/server/rest/services/PublicSpace/FeatureServer/4`
  const { layer } = await open(greenery, { toolbarVisible: true })
  const adds = [50, 60].map((size) => new Graphic(square(size), null, { KIND: 'lawn', CARE: 'short' }))
  await layer.applyEdits(adds)
  await editor._selectionHelper.selectFeatures([layer], { geometry: map.extent })
  editor.drawingToolbar!._tools['ATTRIBUTES']!.domNode.click()
  const title = () => document.querySelector('.corvanePopupTitle')!.textContent
  const next = (map.infoWindow as Popup)._nextFeatureButton
  expect([title(), next.classList.contains('hidden')]).toEqual(['1 of 2', false])
  next.click()
  expect(title()).toBe('2 of 2')
  // In the larger one, close beside the smaller.
  click(middle().offset(52, 25))
  await vi.waitUntil(() => title() === '1 of 2')
  const upper = { OBJECTID: adds[1]!.attributes['OBJECTID'] }
  expect(editor._currentGraphic!.attributes).toMatchObject(upper)
  // In both.
  next.click()
  click(middle().offset(25, 25))
  await vi.waitUntil(() => title() === '1 of 2')
  expect(editor._currentGraphic!.attributes).toMatchObject(upper)
  await layer.applyEdits(null, null, adds)

  const { grid } = editor.templatePicker
  const pick = (name: string) => {
    grid.cells.find(({ textContent }) => textContent.trim() === name)!.click()
    return editor.settings.drawToolbar._geometryType
  }
  expect(['Round flower bed', 'Lawn'].map(pick)).toEqual(['circle', 'polygon'])
  editor.drawingToolbar!._tools['EDITING']!.domNode.querySelector<HTMLElement>('#btnDraw-rectangle')!.click()
  // What was chosen by hand stays for those that are drawn alike.
  expect(['Shrubs', 'Oval flower bed', 'Lawn'].map(pick)).toEqual(['rectangle', 'ellipse', 'polygon'])
})

it('merges areas as they are by now, and asks before others’ values go with one of them', async () => {
  const toolbarOptions = { mergeVisible: true }
  const { layer, stored } = await open(projects, { toolbarVisible: true, toolbarOptions })
  const adds = [100, 200].map((size) => new Graphic(square(size), null, { NAME: 'Pier', LAND_USE: 'mixed' }))
  await layer.applyEdits(adds)
  const [gone] = await editor._selectionHelper.selectFeatures([layer], { geometry: map.extent })
  const others = new FeatureLayer(projects)
  await whenLoaded(others)
  const { OBJECTID } = gone!.attributes
  await others.applyEdits(null, [new Graphic(square(300), null, { OBJECTID, BUDGET: 7 })])
  vi.spyOn(console, 'error').mockReturnValue()
  const press = () => editor.drawingToolbar!._tools['UNION']!.domNode.click()
  const { fetch } = window
  const down = vi
    .spyOn(window, 'fetch')
    .mockImplementation((...request) =>
      String(request[0]).includes('/query') ? Promise.reject(new TypeError('Down.')) : fetch(...request),
    )
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  press()
  await expect
    .poll(() => notice()?.textContent)
    .toMatch(/^Nothing was merged in “Projects”. .*can’t be reached/)
  down.mockRestore()
  notice()!.querySelector('button')!.click()
  press()
  await expect
    .poll(() => notice()?.textContent)
    .toMatch(/^Nothing was merged.* meantime: Budget \(million \$\)/)
  expect(await stored()).toHaveLength(2)
  notice()!.querySelector('button')!.click()
  const widths = async () =>
    (await stored()).map(({ geometry }) => Math.round(geometry!.getExtent()!.getWidth()))
  await expect.poll(widths).toEqual([300])
  // Back come both, as the other one had left them.
  await vi.waitUntil(() => editor.undoManager!.canUndo)
  await editor._undo()
  expect((await widths()).sort()).toEqual([200, 300])
  expect((await stored()).map(({ attributes }) => attributes['BUDGET']).sort()).toEqual([7, null])
})

it('deletes in two layers at once, and one step brings all back', async () => {
  const [areas, lines] = [projects, projects.replace(/1$/, '0')].map((url) => new FeatureLayer(url)) as [
    FeatureLayer,
    FeatureLayer,
  ]
  for (const layer of [areas, lines]) map.addLayer(layer)
  await Promise.all([areas, lines].map((layer) => whenLoaded(layer)))
  const layerInfos = [areas, lines].map((featureLayer) => ({ featureLayer }))
  await open(projects, { layerInfos, toolbarVisible: true, toolbarOptions: { mergeVisible: true } })
  const path = square(50)
  const way = new Polyline({ paths: path.rings, spatialReference: { wkid: 102100 } })
  await areas.applyEdits([new Graphic(path, null, { NAME: 'Pier', LAND_USE: 'mixed' })])
  await lines.applyEdits([new Graphic(way, null, { NAME: 'Mole', STATE: 'proposed' })])
  // The area doesn't hide what lies on it.
  click(middle())
  await vi.waitUntil(() => editor._currentGraphic?.getLayer() === lines)
  await editor._selectionHelper.selectFeatures([areas, lines], { geometry: map.extent })
  const { DELETE, UNION } = editor.drawingToolbar!._tools
  expect(DELETE!.domNode.title).toBe('Delete (2)')
  UNION!.domNode.click()
  expect(map.root.querySelector('.corvaneMapNotices')!.textContent).toContain(
    'two or more areas in the same layer',
  )
  const left = async () =>
    Promise.all([areas, lines].map((layer) => layer.queryCount({ geometry: map.extent })))
  await editor._deleteFeature()
  expect(await left()).toEqual([0, 0])
  await editor._undo()
  expect([await left(), editor.undoManager!.canUndo]).toEqual([[1, 1], false])
  await editor._redo()
  expect(await left()).toEqual([0, 0])
})

it('cuts, reshapes and deletes a record once that two layers show, and in both', async () => {
  const twins = [new FeatureLayer(projects), new FeatureLayer(projects)] as const
  for (const layer of twins) map.addLayer(layer)
  await Promise.all(twins.map((layer) => whenLoaded(layer)))
  const { stored } = await open(projects, {
    layerInfos: twins.map((featureLayer) => ({ featureLayer })),
    toolbarVisible: true,
    toolbarOptions: { cutVisible: true, reshapeVisible: true, mergeVisible: true },
  })
  await twins[0].applyEdits([new Graphic(square(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })])
  const shown = () => twins.map(({ graphics }) => graphics.length)
  await expect.poll(shown).toEqual([1, 1])
  const sizes = async () =>
    (await stored()).map(({ geometry }) => Math.round(geometry!.getExtent()!.getWidth())).sort()
  const { x, y } = middle()
  const { CUT, RESHAPING, UNION } = editor.drawingToolbar!._tools
  const draws = (path: [number, number][]) => {
    const paths = [path.map(([dx, dy]) => [x + dx, y + dy])]
    editor.settings.drawToolbar.onDrawEnd(new Polyline({ paths, spatialReference: { wkid: 102100 } }))
  }
  CUT!.domNode.click()
  draws([
    [30, -10],
    [30, 110],
  ])
  await expect.poll(sizes).toEqual([30, 70])
  await vi.waitUntil(() => !CUT!.domNode.matches('[aria-pressed=true]'))
  await expect.poll(shown).toEqual([2, 2])
  await editor._selectionHelper.selectFeatures([...twins].reverse(), { geometry: map.extent })
  // One of them shows only a part of what is merged.
  const objectIds = [twins[0].graphics[0]!.attributes['OBJECTID'] as number]
  await twins[0].selectFeatures({ objectIds }, FeatureLayer.SELECTION_SUBTRACT)
  UNION!.domNode.click()
  await expect.poll(sizes).toEqual([100])
  await vi.waitUntil(() => editor.undoManager!.length === 2)
  RESHAPING!.domNode.click()
  draws([
    [90, 10],
    [120, 50],
    [90, 90],
  ])
  await expect.poll(sizes).toEqual([120])
  vi.spyOn(console, 'error').mockReturnValue()
  loseAnswer()
  const quay = new Graphic(square(50), null, { NAME: 'Quay', LAND_USE: 'mixed' })
  await expect(twins[0].applyEdits([quay])).rejects.toThrow()
  await expect.poll(shown).toEqual([2, 2])
  vi.restoreAllMocks()
  await editor._selectionHelper.selectFeatures([...twins], { geometry: map.extent })
  await editor._deleteFeature()
  await expect.poll(shown).toEqual([0, 0])
  expect(map.root.querySelector('.corvaneMapNotices')?.textContent ?? '').toBe('')
})

it('fits an area between its neighbours, and keeps it while the service fails', async () => {
  const { layer, stored } = await open(projects)
  await layer.applyEdits([new Graphic(square(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })])
  const { geometryService, drawToolbar, map } = editor.settings
  const fail = vi.spyOn(geometryService!, 'autoComplete').mockImplementationOnce(() => {
    throw new Error('Not today.')
  })
  const { grid } = editor.templatePicker
  await vi.waitUntil(() => grid.cells.length)
  grid.cells[1]!.click()
  drawToolbar.onDrawEnd(square(150))
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  await asked()
  expect([notice()!.textContent, map.graphics.graphics.length]).toEqual([
    expect.stringContaining('Not today.'),
    1,
  ])
  notice()!.querySelector('button')!.click()
  await vi.waitUntil(async () => (await stored()).length === 2)
  expect(fail).toHaveBeenCalledTimes(2)
  const area = (await stored()).map(({ geometry }) => Math.round(planarArea(geometry as Polygon)))
  expect(area).toEqual([100 * 100, 150 * 150 - 100 * 100])
})

it('draws between others as long as that is the tool that is chosen', async () => {
  const { stored } = await open(projects, { toolbarVisible: true })
  const { grid } = editor.templatePicker
  await vi.waitUntil(() => grid.cells.length)
  const { domNode } = editor.drawingToolbar!._tools['EDITING']!
  const choose = (way: string) => domNode.querySelector<HTMLElement>(`#btnDraw-${way}`)!.click()
  const areas = async () =>
    (await stored()).map(({ geometry }) => Math.round(planarArea(geometry as Polygon))).sort((a, b) => a - b)
  const draws = async (size: number) => {
    const count = (await stored()).length
    editor.settings.drawToolbar.onDrawEnd(square(size))
    await vi.waitUntil(async () => (await stored()).length > count)
  }
  const [project, park] = grid.cells as [HTMLElement, HTMLElement]
  park.click()
  expect(domNode.ariaLabel).toBe('Adjoining area')
  project.click()
  expect(domNode.ariaLabel).toBe('Area')
  choose('autocomplete')
  await draws(100)
  project.click()
  expect(domNode.ariaLabel).toBe('Adjoining area')
  await draws(200)
  expect(await areas()).toEqual([100 * 100, 200 * 200 - 100 * 100])
  project.click()
  choose('polygon')
  await draws(50)
  expect(await areas()).toEqual([50 * 50, 100 * 100, 200 * 200 - 100 * 100])

  // What isn't ended when its user goes on to something else waits on the map.
  project.click()
  for (const [x, y] of square(30).rings[0]!.slice(0, 3)) click(new Point(x!, y!, 102100))
  choose('autocomplete')
  const again = (await asked()) as HTMLElement
  again.click()
  await vi.waitUntil(async () => (await stored()).length === 4)
})
