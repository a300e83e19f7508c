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
import Popup from '../Popup'
import Upload from './attachments/Upload'
import Editor, { type EditorOptions } from './Editor'

const services = inject('services')
const requests = (name: string) => `${services}/demo/server/rest/services/${name}/FeatureServer/0`
const projects = `${services}/server/rest/services/CityProjects/FeatureServer/1`

let map: CorvaneMap
let editor: Editor
const ocean = new Extent(-6e6, -5.1e6, -3.9e6, -3.9e6, 102100)
/** Gives each test its own location in the ocean. */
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
  // Other tests zoom to the extent of all projects, so leave none in the ocean.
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

/** Draws a feature with the first template. */
async function draw(shape: Point | Polygon) {
  const { grid } = editor.templatePicker
  await vi.waitUntil(() => grid.cells.length)
  grid.cells[0]!.click()
  editor.settings.drawToolbar.onDrawEnd(shape)
}

/** Reshapes a feature as if the user had dragged its handles. */
function reshape(feature: Graphic, size: number): void {
  editor.editToolbar.onGraphicFirstMove(feature)
  feature.setGeometry(square(size))
  editor.editToolbar.onGraphicMoveStop(feature, {} as never)
}

/** Waits for a notice with a button. While slow work is running, there may be one without. */
const asked = () => vi.waitUntil(() => map.root.querySelector('.corvaneMapNotices button'))

const isOpen = (feature?: Graphic | null) =>
  vi.waitUntil(() => map.infoWindow.isShowing && editor._currentGraphic && feature !== editor._currentGraphic)

it('saves quick changes in order, and undoes only the last one', async () => {
  const { layer, stored } = await open(projects)
  await draw(square(100))
  await isOpen()
  const feature = editor._currentGraphic!
  const { applyEdits } = layer
  const sent: number[] = []
  vi.spyOn(layer, 'applyEdits').mockImplementation(async function (this: FeatureLayer, ...edits) {
    sent.push(edits[1]?.length ?? 0)
    // The first request is the slowest.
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

  // The second undo starts while the first one is still being saved.
  void editor._undo()
  await editor._undo()
  expect([await sizes(), shown(), feature.attributes['NAME']]).toEqual([[300], 300, 'New project'])
  await editor._redo()
  expect([await sizes(), shown()]).toEqual([[400], 400])

  // If an undo fails, the change stays, and the user can try again.
  vi.spyOn(layer, 'applyEdits').mockRejectedValueOnce(new Error('Not now.'))
  await editor._undo()
  expect(map.root.querySelector('.corvaneMapNotices')!.textContent).toContain('Not now.')
  expect(editor.undoManager!.position).toBe(4)
  for (let step = 0; step < 4; step++) await editor._undo()
  expect([await stored(), editor.undoManager!.canUndo]).toEqual([[], false])
  // Redo adds the deleted feature again, and then repeats its first change.
  await editor._redo()
  await editor._redo()
  expect(await sizes()).toEqual([200])
  await editor._deleteFeature(feature)
  await editor._undo()
  await editor._undo()
  expect(await sizes()).toEqual([100])

  // While the user is drawing, Undo removes the last corner instead.
  editor.templatePicker.grid.cells[0]!.click()
  click(middle())
  await editor._undo()
  expect(await sizes()).toEqual([100])

  // Ctrl+Z is ignored while another tool has the map's clicks.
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

it("keeps a polygon's hole when a side or corner is dragged across it, and undoes that without asking", async () => {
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

/** Loses the responses to edits: the service saves them, but the page gets a network error. */
function loseAnswer() {
  const { fetch } = window
  vi.spyOn(window, 'fetch').mockImplementation(async (...request) => {
    const answer = await fetch(...request)
    if (String(request[0]).includes('applyEdits')) throw new TypeError('The connection was lost.')
    return answer
  })
}

it("doesn't cut or restore features twice if a response gets lost", async () => {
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

it('withdraws a failed cut, merge, or deletion once the user repeats it', async () => {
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

it("resets values that a new feature type doesn't allow, and restores them on undo", async () => {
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

  // Comments and other records refer to the feature by its object ID, so an undo has to keep it.
  await editor._deleteFeature(hole)
  expect(await now()).toBeUndefined()
  await editor._undo()
  expect(await now()).toEqual([OBJECTID, 4, 'new'])
  await editor._undo()
  expect(await now()).toEqual([OBJECTID, 1, 'assigned'])
  // Like a batch edit, which passes only the values that the user entered.
  await editor._applyEdits([
    { layer, updates: [new Graphic(null, null, { OBJECTID, KIND: 4 })], isBatch: true },
  ])
  expect(await now()).toEqual([OBJECTID, 4, 'new'])
  await layer.applyEdits(null, null, [hole])
})

it("asks for a new feature's values before saving it if they can't be changed later", async () => {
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
  // The saved feature can't be edited.
  click(middle(), layer.graphics[0])
  await isOpen()
  expect(editor.editToolbar.getCurrentState().tool).toBe(0)

  // An invalid value isn't dropped: the user has to correct it before the feature is saved.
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

  // The form has a button to discard the feature.
  await draw(middle().offset(60, 0))
  await vi.waitUntil(() => map.graphics.graphics.length)
  const inWindow = document.querySelector('.corvanePopupContent')!
  expect(inWindow.textContent).toContain('This feature will be saved when you close the window.')
  const buttons = [...inWindow.querySelectorAll('button')]
  buttons.find(({ textContent }) => textContent === 'Discard')!.click()
  expect([map.graphics.graphics.length, map.infoWindow.isShowing]).toEqual([0, false])

  // Closing the editor saves the feature, too.
  await draw(middle().offset(30, 0))
  await vi.waitUntil(() => map.graphics.graphics.length)
  const { attributeInspector: inspector } = editor
  // The new type doesn't allow the status "assigned".
  inspector.onAttributeChange(inspector._currentFeature!, 'STATUS', 'assigned')
  inspector.onAttributeChange(inspector._currentFeature!, 'KIND', 4)
  editor.destroy()
  await vi.waitUntil(async () => (await stored()).length === 3)
  expect((await stored()).map(({ attributes }) => attributes['STATUS'])).toEqual(['new', 'new', 'new'])
})

it('sends only what has changed, so that several users can edit the same feature', async () => {
  const { layer, stored } = await open(projects)
  const area = new Graphic(square(100), null, { NAME: 'Pier', LAND_USE: 'mixed', BUDGET: 5 })
  await layer.applyEdits([area])
  const { OBJECTID } = area.attributes
  const others = new FeatureLayer(projects)
  await whenLoaded(others)
  /** Changes the feature from another page. */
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

  // A cleared field is saved as empty.
  editor.attributeInspector.onAttributeChange(area, 'BUDGET', null)
  await expect.poll(now).toEqual(['Pier', 'mixed', null, 100])

  reshape(area, 200)
  await change({ NAME: 'Mole', LAND_USE: 'public', BUDGET: 7 })
  await expect.poll(now).toEqual(['Mole', 'public', 7, 200])

  // Undo restores only what the user has changed, and asks before it overwrites a newer value.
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

  // Undoing a deletion restores the latest values, including those of other users.
  await change({ NAME: 'Wharf' })
  await editor._deleteFeature(area)
  await editor._undo()
  expect(await now()).toEqual(['Wharf', 'public', 5, 100])
})

it('restores attachments when a deletion is undone', async () => {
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
  // Undo also restores the file if Redo deleted the feature.
  await editor._redo()
  await editor._undo()
  await expect.poll(files).toEqual([['plan.txt', 12]])
  // Undo also restores the file if the response to the deletion got lost.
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

  // A web page that the server sends instead of the file isn't restored as an attachment.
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

/** Edits a layer's features as if from another user's page. */
async function editElsewhere({ url }: FeatureLayer, edits: Record<string, unknown>) {
  const texts = Object.entries(edits).map(([name, value]) => [name, JSON.stringify(value)])
  const content = { f: 'json', ...Object.fromEntries(texts) }
  await request({ url: `${url}/applyEdits`, method: 'POST', content })
}

it('undo drops only the step that a colleague has made impossible, and restores nothing twice', async () => {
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

  // The user deletes a feature, a colleague restores it, and then the user undoes the deletion.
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

it("asks before a new feature type resets a colleague's value, and skips an undo that the colleague's type doesn't allow", async () => {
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

it('asks before an undo deletes a new feature that someone else has edited', async () => {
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

it.each([true, false])('opening another feature saves a shape only once; online: %s', async (arrives) => {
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

it("doesn't open a new feature that is saved late if the user is editing another one", async () => {
  const { layer, stored } = await open(projects)
  const area = new Graphic(square(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })
  await layer.applyEdits([area])
  vi.spyOn(console, 'error').mockReturnValue()
  const down = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('The network is down.'))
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

it("a late response to an earlier click doesn't close the feature that was clicked last", async () => {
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
  // The Delete button deletes the selected features, so the selection has to match the form.
  expect(layer.getSelectedFeatures()).toEqual([feature])
})

it("asks before a change that was made offline overwrites someone else's", async () => {
  const { layer, stored } = await open(projects)
  const area = new Graphic(square(100), null, { NAME: 'Pier', LAND_USE: 'mixed', BUDGET: 5 })
  await layer.applyEdits([area])
  await editor._selectFeatures([layer], { geometry: map.extent })
  vi.spyOn(console, 'error').mockReturnValue()
  const down = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('The network is down.'))
  const save = async (attributes: object) => {
    area.setAttributes({ ...area.attributes, ...attributes })
    await editor._updateFeature(area, null, true)
  }
  await save({ NAME: 'Mole' })
  await save({ BUDGET: 6 })
  // This change replaces the first one, which is still waiting.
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

  // A deletion that was made offline asks, too.
  await vi.waitUntil(() => !notice())
  const gone = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('The network is down.'))
  await editor._deleteFeature(area)
  gone.mockRestore()
  await others.applyEdits(null, [new Graphic(null, null, { OBJECTID, BUDGET: 8 })])
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => notice()?.textContent).toMatch(/Nothing was deleted.* meantime: .*Budget/)
  expect(await now()).toEqual(['Quay', 'public', 8])
})

it("asks before overwriting someone else's value that the map loaded while the user was typing", async () => {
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

  // The user's own quick changes don't count as someone else's.
  for (const text of ['Quay', 'Dock', 'Quay']) {
    type(text)
    editor.attributeInspector.commit()
  }
  await expect.poll(() => editor.undoManager!.position).toBe(3)
  expect(await name()).toBe('Quay')
})

it('keeps a rejected new feature on the map with the reason, and out of the undo history', async () => {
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
  // The user can correct the feature in its form, or discard it.
  const press = (index: number) => notices()!.querySelectorAll('button')[index]!.click()
  press(0)
  expect([notices(), map.infoWindow.isShowing]).toEqual([null, true])
  map.infoWindow.hide()
  await asked()
  press(1)
  expect([map.graphics.graphics.length, await stored()]).toEqual([0, []])
})

it("asks for required values that the template doesn't set, and saves the feature once", async () => {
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

  // The saved feature can't be undone while the next one waits for its name.
  await draw(square(50))
  await vi.waitUntil(() => map.graphics.graphics.length)
  expect(editor.canUndo).toBe(false)
  await editor._undo()
  expect(await stored()).toHaveLength(1)

  // When two features are tried again, one waits while the form asks for the other's name.
  vi.spyOn(console, 'error').mockReturnValue()
  editor.templatePicker.grid.cells[0]!.click()
  await asked()
  for (const [x, y] of square(30).rings[0]!.slice(0, 3)) click(new Point(x!, y!, 102100))
  editor.templatePicker.clearSelection()
  notice()!.querySelectorAll('button')[1]!.click()
  await asked()
  expect([map.infoWindow.isShowing, map.graphics.graphics.length]).toEqual([true, 2])
})

it('a retried drawing opens the form for required values only while the editor is in use', async () => {
  const { layer, stored } = await open(projects)
  layer.templates[0]!.prototype!.attributes['NAME'] = null
  const tryAgain = async () => ((await asked()) as HTMLElement).click()
  await vi.waitUntil(() => editor.templatePicker.grid.cells.length)
  editor.templatePicker.grid.cells[0]!.click()
  for (const [x, y] of square(100).rings[0]!.slice(0, 3)) click(new Point(x!, y!, 102100))
  editor.destroy()
  const openEditor = (infoWindow = map.infoWindow) => {
    editor = new Editor({ settings: { map, layerInfos: [{ featureLayer: layer }], infoWindow } })
    editor.startup()
  }
  const notice = () => map.root.querySelector('.corvaneMapNotices')?.textContent
  await tryAgain()
  await expect.poll(notice).toContain('Switch to the editing tool')

  // While another tool is in use, the map has that tool's window.
  openEditor(new Popup())
  await tryAgain()
  await expect.poll(notice).toContain('Switch to the editing tool')
  editor.destroy()

  openEditor()
  await tryAgain()
  expect([map.infoWindow.isShowing, await stored()]).toEqual([true, []])
  editor.attributeInspector.onAttributeChange(map.graphics.graphics[0]!, 'NAME', 'Quay')
  map.infoWindow.hide()
  await vi.waitUntil(async () => (await stored())[0]?.attributes['NAME'] === 'Quay')
})

it("opens a new feature even if a filter hides it, and adds none to a layer that isn't visible", async () => {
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

it('draws and reshapes a multipoint feature', async () => {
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

it("selects in all layers at once, and hides the selected features in a map service's image", async () => {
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
  // The service accepts the filter.
  const image = await picture.exportMapImage()
  expect(image.href).toContain('http')
  await choose(5)
  expect(definition()).toBe(`(OBJECTID > 3 OR OBJECTID < 3) AND${clause("'5'")}`)
  // A new selection also clears the old one in layers that are hidden or fail.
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
  // Other code may change the filter in the meantime.
  picture.setLayerDefinitions({ 2: `OBJECTID < 9 AND${clause("'5'")}` })
  editor.destroy()
  expect(definition()).toBe('OBJECTID < 9')
})

it('shows that nothing could be selected until selecting works again', async () => {
  await open(projects)
  vi.spyOn(console, 'error').mockReturnValue()
  const down = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('The network is down.'))
  const notice = () => map.root.querySelector('.corvaneMapNotices')?.textContent
  click(middle())
  await expect.poll(notice).toContain('could not be selected')
  down.mockRestore()
  click(middle())
  await expect.poll(notice).toBeUndefined()
})

it("says why the user can't edit a feature", async () => {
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

it('identifies the signed-in user even in a layer that everyone may add to', async () => {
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

  // The open form adapts when the user signs in or out.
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

it('stops editing a feature that a colleague has deleted, or whose layer is turned off', async () => {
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

it('pages through the selected features, and draws with the tool of each template', async () => {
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
  // Inside the larger feature, just outside the smaller one.
  click(middle().offset(52, 25))
  await vi.waitUntil(() => title() === '1 of 2')
  const upper = { OBJECTID: adds[1]!.attributes['OBJECTID'] }
  expect(editor._currentGraphic!.attributes).toMatchObject(upper)
  // Inside both features.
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
  // The tool that the user selected stays active for templates with the same default tool.
  expect(['Shrubs', 'Oval flower bed', 'Lawn'].map(pick)).toEqual(['rectangle', 'ellipse', 'polygon'])
})

it("merges areas with their latest shapes, and asks before someone else's values get lost", async () => {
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
  // Undo restores both areas with the other user's changes.
  await vi.waitUntil(() => editor.undoManager!.canUndo)
  await editor._undo()
  expect((await widths()).sort()).toEqual([200, 300])
  expect((await stored()).map(({ attributes }) => attributes['BUDGET']).sort()).toEqual([7, null])
})

it('deletes features from two layers at once, and restores them with one undo', async () => {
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
  // A click selects the line rather than the area below it.
  click(middle())
  await vi.waitUntil(() => editor._currentGraphic?.getLayer() === lines)
  // A finger close beside the line selects it, too, but not from the middle of the area.
  const touch = (dx: number) => {
    const mapPoint = middle().offset(dx, 25)
    const [graphic] = areas.graphics
    map.onClick({
      mapPoint,
      graphic,
      screenPoint: map.toScreen(mapPoint),
      pointerType: 'touch',
    } as MapPointerEvent)
  }
  for (const [dx, layer] of [
    [25, areas],
    [10, lines],
  ] as const) {
    touch(dx)
    await vi.waitUntil(() => editor._currentGraphic?.getLayer() === layer)
  }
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

it('cuts, reshapes, and deletes a feature only once if two layers show it, and updates both layers', async () => {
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
  // In one of the layers, only some of the areas are selected.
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

it('fits a new area between its neighbors, and keeps the drawing if the service fails', async () => {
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

it('fits new areas between their neighbors only while that tool is selected', async () => {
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

  // An unfinished drawing stays on the map when the user switches to another tool.
  project.click()
  for (const [x, y] of square(30).rings[0]!.slice(0, 3)) click(new Point(x!, y!, 102100))
  choose('autocomplete')
  const again = (await asked()) as HTMLElement
  again.click()
  await vi.waitUntil(async () => (await stored()).length === 4)
})
