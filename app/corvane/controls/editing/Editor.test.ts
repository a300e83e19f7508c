import { handles } from 'toolkit/Handle'
import trackRequests from 'toolkit/trackRequests.fixture'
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
import UniqueValueRenderer from '../../renderers/UniqueValueRenderer'
import request from '../../request'
import SimpleFillSymbol from '../../symbols/SimpleFillSymbol'
import GeometryService from '../../tasks/GeometryService'
import Popup from '../Popup'
import Upload from './attachments/Upload'
import Editor, { type EditorOptions } from './Editor'

const services = inject('services')
const getLayerUrl = (name: string) => `${services}/demo/server/rest/services/${name}/FeatureServer/0`
const projectsUrl = `${services}/server/rest/services/CityProjects/FeatureServer/1`

let map: CorvaneMap
let editor: Editor
const ocean = new Extent(-6e6, -5.1e6, -3.9e6, -3.9e6, 102100)
/** Gives each test its own location in the ocean. */
let testNumber = 0

beforeEach(async () => {
  map = plainMap(800, 500)
  await vi.waitUntil(() => map.loaded)
  await map.centerAt(new Point(-4e6 - 1e5 * ++testNumber, -5e6 + Math.round(Math.random() * 9e5), 102100))
  await map.setScale(5000)
})
afterEach(async () => {
  vi.restoreAllMocks()
  vi.useRealTimers()
  editor?.destroy()
  // Other tests zoom to the extent of all projects, so leave none in the ocean.
  const layer = new FeatureLayer(projectsUrl)
  await whenLoaded(layer)
  const { features } = await layer.queryFeatures({ geometry: ocean })
  if (features.length) await layer.applyEdits(null, null, features)
  map.destroy()
  map.container.remove()
})

async function open(url: string, settings: Partial<EditorOptions> = {}) {
  const featureLayer = new FeatureLayer(url)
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
  const loadFeatures = async () => (await featureLayer.queryFeatures({ geometry: map.extent })).features
  return { layer: featureLayer, loadFeatures }
}

const getCenter = () => map.extent.getCenter()
const makeSquare = (size: number) => {
  const { x, y } = getCenter()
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
  feature.setGeometry(makeSquare(size))
  editor.editToolbar.onGraphicMoveStop(feature, {} as never)
}

/** Waits for a notice with a button. While slow work is running, there may be one without. */
const waitForNotice = () => vi.waitUntil(() => map.root.querySelector('.corvaneMapNotices button'))

const waitForPopup = (feature?: Graphic | null) =>
  vi.waitUntil(() => map.infoWindow.isShowing && editor._currentGraphic && feature !== editor._currentGraphic)

it('saves quick changes in order, and undoes only the last one', async () => {
  const { layer, loadFeatures } = await open(projectsUrl)
  await draw(makeSquare(100))
  await waitForPopup()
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
    feature.setGeometry(makeSquare(size))
    void editor._updateFeature(feature)
  }
  editor.attributeInspector.onAttributeChange(feature, 'NAME', 'Dock')
  const sizes = async () =>
    (await loadFeatures()).map(({ geometry }) => Math.round(geometry!.getExtent()!.getWidth()))
  const getShownWidth = () => Math.round(feature.geometry!.getExtent()!.getWidth())
  await vi.waitUntil(async () => (await loadFeatures())[0]?.attributes['NAME'] === 'Dock')
  expect([await sizes(), getShownWidth(), sent]).toEqual([[400], 400, [1, 1, 1, 1]])

  vi.restoreAllMocks()

  // The second undo starts while the first one is still being saved.
  void editor._undo()
  await editor._undo()
  expect([await sizes(), getShownWidth(), feature.attributes['NAME']]).toEqual([[300], 300, 'New project'])
  await editor._redo()
  expect([await sizes(), getShownWidth()]).toEqual([[400], 400])

  // If an undo fails, the change stays, and the user can try again.
  vi.spyOn(layer, 'applyEdits').mockRejectedValueOnce(new Error('Not now.'))
  await editor._undo()
  expect(map.root.querySelector('.corvaneMapNotices')!.textContent).toContain('Not now.')
  expect(editor.undoManager!.position).toBe(4)
  for (let step = 0; step < 4; step++) await editor._undo()
  expect([await loadFeatures(), editor.undoManager!.canUndo]).toEqual([[], false])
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
  click(getCenter())
  await editor._undo()
  expect(await sizes()).toEqual([100])

  // Ctrl+Z is ignored while another tool has the map's clicks.
  const undo = vi.spyOn(editor, '_undo').mockResolvedValue()
  const pressUndo = () => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'z', ctrlKey: true }))
  const otherTool = takeClicks(map, () => handles())
  pressUndo()
  expect(undo).not.toHaveBeenCalled()
  editor.templatePicker.clearSelection()
  editor._disableMapClickHandler()
  otherTool.remove()
  pressUndo()
  expect(undo).toHaveBeenCalledOnce()
})

it('undoes only the latest edit by key if two editors are open', async () => {
  await open(projectsUrl)
  const other = editor
  await open(projectsUrl)
  const editors = [other, editor]
  const spies = editors.map((each) => vi.spyOn(each, '_undo').mockResolvedValue())
  for (const each of editors) each._disableMapClickHandler()
  for (const each of [editor, other]) each.undoManager!.onChange()
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'z', ctrlKey: true }))
  expect(spies.map(({ mock }) => mock.calls.length)).toEqual([1, 0])
  other.destroy()
})

it("keeps a polygon's hole when a side or corner is dragged across it, and undoes that without asking", async () => {
  const { loadFeatures } = await open(projectsUrl)
  const { x, y } = getCenter()
  const [outline] = makeSquare(100).rings
  const hole = [
    [20, 20],
    [80, 20],
    [80, 80],
    [20, 80],
    [20, 20],
  ].map(([dx, dy]) => [x + dx!, y + dy!])
  const makePolygon = (...rings: number[][][]) => new Polygon({ rings, spatialReference: { wkid: 102100 } })
  const sizes = async () =>
    (await loadFeatures()).map(({ geometry }) => Math.round(planarArea(geometry as Polygon) / 100))
  await draw(makePolygon(outline!, hole))
  await waitForPopup()
  expect(await sizes()).toEqual([64])
  const feature = editor._currentGraphic!
  const mirrored = [outline!, hole].map((ring) =>
    ring.map(([vertexX, vertexY]) => [2 * x - vertexX!, vertexY!]),
  )
  const draggedHole = hole.map(([vertexX, vertexY]) =>
    vertexX === x + 80 && vertexY === y + 80 ? [x + 10, y + 10] : [vertexX!, vertexY!],
  )
  for (const [shape, size] of [
    [makePolygon(...mirrored), 64],
    [makePolygon(outline!, draggedHole), 94],
  ] as const) {
    feature.setGeometry(shape)
    await editor._updateFeature(feature)
    expect(await sizes()).toEqual([size])
    await editor._undo()
    expect([await sizes(), editor.undoManager!.position]).toEqual([[64], 1])
  }
})

/** Loses the responses to edits: the service saves them, but the page gets a network error. */
function loseResponses() {
  const { fetch } = window
  vi.spyOn(window, 'fetch').mockImplementation(async (...request) => {
    const response = await fetch(...request)
    if (String(request[0]).includes('applyEdits')) throw new TypeError('The connection was lost.')
    return response
  })
}

it("doesn't cut or restore features twice if a response gets lost", async () => {
  const { layer, loadFeatures } = await open(projectsUrl, {
    toolbarVisible: true,
    toolbarOptions: { cutVisible: true },
  })
  vi.spyOn(console, 'error').mockReturnValue()
  const sizes = (features: Graphic[]) =>
    features.map(({ geometry }) => Math.round(geometry!.getExtent()!.getWidth())).sort()
  await layer.applyEdits([new Graphic(makeSquare(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })])
  const findButton = () => map.root.querySelector('.corvaneMapNotices button')

  loseResponses()
  const { x, y } = getCenter()
  const cutLine = [-10, 110].map((dy) => [x + 30, y + dy])
  editor.drawingToolbar!._tools['CUT']!.domNode.click()
  editor.settings.drawToolbar.onDrawEnd(
    new Polyline({ paths: [cutLine], spatialReference: { wkid: 102100 } }),
  )
  await vi.waitUntil(findButton)
  vi.restoreAllMocks()
  ;(findButton() as HTMLElement).click()
  await vi.waitUntil(() => editor.undoManager!.canUndo)
  expect([sizes(await loadFeatures()), sizes(layer.graphics)]).toEqual([
    [30, 70],
    [30, 70],
  ])

  vi.spyOn(console, 'error').mockReturnValue()
  await editor._deleteFeature(layer.graphics[0])
  loseResponses()
  await editor._undo()
  expect(editor.undoManager!.position).toBe(2)
  vi.restoreAllMocks()
  await editor._undo()
  expect([sizes(await loadFeatures()), sizes(layer.graphics)]).toEqual([
    [30, 70],
    [30, 70],
  ])
  await editor._undo()
  expect([sizes(await loadFeatures()), sizes(layer.graphics)]).toEqual([[100], [100]])
})

it('discards a failed cut, merge, or deletion when the user repeats it', async () => {
  const { layer, loadFeatures } = await open(projectsUrl, {
    toolbarVisible: true,
    toolbarOptions: { cutVisible: true, mergeVisible: true },
  })
  vi.spyOn(console, 'error').mockReturnValue()
  await layer.applyEdits([new Graphic(makeSquare(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })])
  const widths = async () =>
    (await loadFeatures()).map(({ geometry }) => Math.round(geometry!.getExtent()!.getWidth())).sort()
  const { x, y } = getCenter()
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
  for (const [action, before, after] of [
    [cut, [100], [30, 70]],
    [merge, [30, 70], [100]],
    [remove, [100], []],
  ] as const) {
    const fetchSpy = vi
      .spyOn(window, 'fetch')
      .mockImplementation(async (...request) =>
        String(request[0]).includes('applyEdits') ? new Response('', { status: 503 }) : fetch(...request),
      )
    await action()
    await waitForNotice()
    expect(await widths()).toEqual(before)
    fetchSpy.mockRestore()
    await action()
    await expect.poll(widths).toEqual(after)
    await vi.waitUntil(() => !map.root.querySelector('.corvaneMapNotices'))
  }
  for (const sizes of [[100], [30, 70], [100]]) {
    await editor._undo()
    expect(await widths()).toEqual(sizes)
  }
})

it("resets values that a new feature type doesn't allow, and restores them on undo", async () => {
  const { layer, loadFeatures } = await open(getLayerUrl('CitizenRequests'))
  const { x, y } = getCenter()
  const pothole = new Graphic(new Point(x, y, 102100), null, { KIND: 1, STATUS: 'assigned' })
  await layer.applyEdits([pothole])
  const { OBJECTID } = pothole.attributes
  const loadValues = async () => {
    const [feature] = await loadFeatures()
    return feature && ['OBJECTID', 'KIND', 'STATUS'].map((name) => feature.attributes[name])
  }
  click(getCenter(), pothole)
  await waitForPopup()
  vi.spyOn(console, 'error').mockReturnValue()
  loseResponses()
  editor.attributeInspector.onAttributeChange(pothole, 'KIND', 4)
  await vi.waitUntil(() => editor.undoManager!.canUndo)
  expect(await loadValues()).toEqual([OBJECTID, 4, 'new'])
  vi.restoreAllMocks()

  // Comments and other records refer to the feature by its object ID, so an undo has to keep it.
  await editor._deleteFeature(pothole)
  expect(await loadValues()).toBeUndefined()
  await editor._undo()
  expect(await loadValues()).toEqual([OBJECTID, 4, 'new'])
  await editor._undo()
  expect(await loadValues()).toEqual([OBJECTID, 1, 'assigned'])
  // Like a batch edit, which passes only the values that the user entered.
  await editor._applyEdits([
    { layer, updates: [new Graphic(null, null, { OBJECTID, KIND: 4 })], isBatch: true },
  ])
  expect(await loadValues()).toEqual([OBJECTID, 4, 'new'])
  await layer.applyEdits(null, null, [pothole])
})

it('selects a feature under what other tools have drawn', async () => {
  const { layer } = await open(getLayerUrl('CitizenRequests'))
  const pothole = new Graphic(getCenter(), null, { KIND: 1, STATUS: 'assigned' })
  await layer.applyEdits([pothole])
  const drawings = new FeatureLayer({
    layerDefinition: { geometryType: 'corvaneGeometryPolygon' },
    featureSet: null,
  })
  map.addLayer(drawings)
  for (const layerAbove of [map.graphics, drawings]) {
    await waitForPopup()
    map.infoWindow.hide()
    click(getCenter(), layerAbove.add(new Graphic(makeSquare(100))))
  }
  await waitForPopup()
  await layer.applyEdits(null, null, [pothole])
})

it("asks for a new feature's values before saving it if they can't be changed later", async () => {
  const { layer, loadFeatures } = await open(getLayerUrl('NewRequests'))
  await draw(getCenter())
  await vi.waitUntil(() => map.infoWindow.isShowing)
  const textBox = document.querySelector<HTMLTextAreaElement>('.corvaneAttributeInspector textarea:enabled')!
  textBox.value = 'A buoy'
  textBox.dispatchEvent(new Event('input', { bubbles: true }))
  expect([(await loadFeatures()).length, map.graphics.graphics.length]).toEqual([0, 1])
  map.infoWindow.hide()
  await vi.waitUntil(async () => (await loadFeatures()).length)
  const [saved] = await loadFeatures()
  expect(Object.values(saved!.attributes)).toContain('A buoy')
  await vi.waitUntil(() => !map.graphics.graphics.length)
  // The saved feature can't be edited.
  click(getCenter(), layer.graphics[0])
  await waitForPopup()
  expect(editor.editToolbar.getCurrentState().tool).toBe(0)

  // An invalid value isn't dropped: the user has to correct it before the feature is saved.
  await draw(getCenter().offset(90, 0))
  await vi.waitUntil(() => map.infoWindow.isShowing)
  const enterPriority = (priority: string) => {
    const field = document.querySelector<HTMLInputElement>(
      '.corvaneAttributeInspector input.toolkit-number:enabled',
    )!
    field.value = priority
    field.dispatchEvent(new Event('input', { bubbles: true }))
    map.infoWindow.hide()
  }
  enterPriority('99')
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  await waitForNotice()
  expect([await loadFeatures(), map.infoWindow.isShowing]).toEqual([[expect.anything()], false])
  notice()!.querySelector('button')!.click()
  expect([notice(), map.infoWindow.isShowing]).toEqual([null, true])
  enterPriority('2')
  await vi.waitUntil(async () => (await loadFeatures()).length === 2)
  expect((await loadFeatures())[1]!.attributes['PRIORITY']).toBe(2)

  // The form has a button to discard the feature.
  await draw(getCenter().offset(60, 0))
  await vi.waitUntil(() => map.graphics.graphics.length)
  const popupContent = document.querySelector('.corvanePopupContent')!
  expect(popupContent.textContent).toContain('This feature will be saved when you close the window.')
  const buttons = [...popupContent.querySelectorAll('button')]
  buttons.find(({ textContent }) => textContent === 'Discard')!.click()
  expect([map.graphics.graphics.length, map.infoWindow.isShowing]).toEqual([0, false])

  // Closing the editor saves the feature, too.
  await draw(getCenter().offset(30, 0))
  await vi.waitUntil(() => map.graphics.graphics.length)
  const { attributeInspector: inspector } = editor
  // The new type doesn't allow the status "assigned".
  inspector.onAttributeChange(inspector._currentFeature!, 'STATUS', 'assigned')
  inspector.onAttributeChange(inspector._currentFeature!, 'KIND', 4)
  editor.destroy()
  await vi.waitUntil(async () => (await loadFeatures()).length === 3)
  expect((await loadFeatures()).map(({ attributes }) => attributes['STATUS'])).toEqual(['new', 'new', 'new'])
})

it('sends only what has changed, so that several users can edit the same feature', async () => {
  const { layer, loadFeatures } = await open(projectsUrl)
  const area = new Graphic(makeSquare(100), null, { NAME: 'Pier', LAND_USE: 'mixed', BUDGET: 5 })
  await layer.applyEdits([area])
  const { OBJECTID } = area.attributes
  const otherLayer = new FeatureLayer(projectsUrl)
  await whenLoaded(otherLayer)
  /** Changes the feature from another page. */
  const changeElsewhere = (attributes: object) =>
    otherLayer.applyEdits(null, [new Graphic(null, null, { OBJECTID, ...attributes })])
  const loadValues = async () => {
    const [{ attributes, geometry }] = (await loadFeatures()) as [Graphic]
    const { NAME, LAND_USE, BUDGET } = attributes
    return [NAME, LAND_USE, BUDGET, Math.round(geometry!.getExtent()!.getWidth())]
  }
  const insidePoint = getCenter().offset(50, 50)
  click(insidePoint, area)
  await waitForPopup()

  // A cleared field is saved as empty.
  editor.attributeInspector.onAttributeChange(area, 'BUDGET', null)
  await expect.poll(loadValues).toEqual(['Pier', 'mixed', null, 100])

  reshape(area, 200)
  await changeElsewhere({ NAME: 'Mole', LAND_USE: 'public', BUDGET: 7 })
  await expect.poll(loadValues).toEqual(['Mole', 'public', 7, 200])

  // Undo restores only what the user has changed, and asks before it overwrites a newer value.
  await changeElsewhere({ NAME: 'Quay' })
  await editor._undo()
  expect(await loadValues()).toEqual(['Quay', 'public', 7, 100])
  await editor._undo()
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  expect([notice()!.textContent, await loadValues()]).toEqual([
    expect.stringMatching(/Someone else has changed this in the meantime: Budget/),
    ['Quay', 'public', 7, 100],
  ])
  notice()!.querySelector('button')!.click()
  await expect.poll(loadValues).toEqual(['Quay', 'public', 5, 100])
  expect(notice()).toBeNull()

  // Undoing a deletion restores the latest values, including those of other users.
  await changeElsewhere({ NAME: 'Wharf' })
  await editor._deleteFeature(area)
  await editor._undo()
  expect(await loadValues()).toEqual(['Wharf', 'public', 5, 100])
})

it('restores attachments when a deletion is undone', async () => {
  const { layer, loadFeatures } = await open(projectsUrl)
  await draw(makeSquare(100))
  await waitForPopup()
  const feature = editor._currentGraphic!
  const idOf = ({ attributes }: Graphic) => attributes['OBJECTID'] as number
  const form = new FormData()
  form.append('attachment', new File(['North is up.'], 'plan.txt', { type: 'text/plain' }))
  await layer.addAttachment(idOf(feature), form)
  const listFiles = async () => {
    const [restored] = await loadFeatures()
    return (
      restored && (await layer.queryAttachmentInfos(idOf(restored))).map(({ name, size }) => [name, size])
    )
  }
  await editor._deleteFeature(feature)
  expect(await listFiles()).toBeUndefined()
  await editor._undo()
  await expect.poll(listFiles).toEqual([['plan.txt', 12]])
  // Undo also restores the file if Redo deleted the feature.
  await editor._redo()
  await editor._undo()
  await expect.poll(listFiles).toEqual([['plan.txt', 12]])
  // Undo also restores the file if the response to the deletion got lost.
  vi.spyOn(console, 'error').mockReturnValue()
  loseResponses()
  await editor._deleteFeature((await layer.selectFeatures({ geometry: map.extent }))[0])
  vi.restoreAllMocks()
  ;((await waitForNotice()) as HTMLElement).click()
  await editor._undo()
  await expect.poll(listFiles).toEqual([['plan.txt', 12]])
  vi.spyOn(console, 'error').mockReturnValue()
  loseResponses()
  await editor._redo()
  vi.restoreAllMocks()
  await editor._redo()
  await editor._undo()
  await expect.poll(listFiles).toEqual([['plan.txt', 12]])

  // A web page that the server sends instead of the file isn't restored as an attachment.
  const { fetch } = window
  const isFile = (input: unknown) => /attachments\/\d+/.test(String(input))
  vi.spyOn(window, 'fetch').mockImplementation(async (input, init) =>
    isFile(input) ? new Response('<p>Not today</p>') : fetch(input, init),
  )
  await editor._redo()
  await editor._undo()
  expect(map.root.querySelector('.corvaneMapNotices')!.textContent).toContain('could not be restored')
  expect(await listFiles()).toEqual([])
})

/** Edits a layer's features as if from another user's page. */
async function editElsewhere({ url }: FeatureLayer, edits: Record<string, unknown>) {
  const texts = Object.entries(edits).map(([name, value]) => [name, JSON.stringify(value)])
  const content = { f: 'json', ...Object.fromEntries(texts) }
  await request({ url: `${url}/applyEdits`, method: 'POST', content })
}

it('undo drops only the step that a colleague has made impossible, and restores nothing twice', async () => {
  const { layer, loadFeatures } = await open(projectsUrl, {
    toolbarVisible: true,
    toolbarOptions: { cutVisible: true },
  })
  vi.spyOn(console, 'error').mockReturnValue()
  const sizes = async () =>
    (await loadFeatures()).map(({ geometry }) => Math.round(geometry!.getExtent()!.getWidth())).sort()
  const getNotice = () => map.root.querySelector('.corvaneMapNotices')?.textContent ?? ''
  const pier = new Graphic(makeSquare(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })
  await editor._applyEdits([{ layer, adds: [pier] }])
  const { x, y } = getCenter()
  const paths = [[-10, 110].map((dy) => [x + 30, y + dy])]
  editor.drawingToolbar!._tools['CUT']!.domNode.click()
  editor.settings.drawToolbar.onDrawEnd(new Polyline({ paths, spatialReference: { wkid: 102100 } }))
  await vi.waitUntil(() => editor.undoManager!.length === 2)

  await editElsewhere(layer, { deletes: [pier.attributes['OBJECTID']] })
  const [remainingSize] = await sizes()
  await editor._undo()
  expect([await sizes(), editor.undoManager!.position]).toEqual([[remainingSize], 1])
  expect(getNotice()).toContain(`There is no record ${pier.attributes['OBJECTID']}.`)

  // The user deletes a feature, a colleague restores it, and then the user undoes the deletion.
  const piece = (await layer.selectFeatures({ geometry: map.extent }))[0]!
  const createForm = () => {
    const form = new FormData()
    form.append('attachment', new File(['North is up.'], 'plan.txt', { type: 'text/plain' }))
    return form
  }
  const { OBJECTID, GLOBALID, NAME, LAND_USE } = piece.attributes
  await layer.addAttachment(OBJECTID as number, createForm())
  await editor._deleteFeature(piece)
  const attributes = { GLOBALID, NAME, LAND_USE }
  await editElsewhere(layer, { adds: [{ geometry: piece.geometry, attributes }], useGlobalIds: true })
  await layer.addAttachment(OBJECTID as number, createForm())
  await editor._undo()
  expect([await sizes(), editor.undoManager!.position]).toEqual([[remainingSize], 1])
  await vi.waitUntil(() => !Upload.findFor({ layer, objectId: OBJECTID as number }).length)
  expect(await layer.queryAttachmentInfos(OBJECTID as number)).toHaveLength(1)
})

it("asks before a new feature type resets a colleague's value, and skips an undo that the colleague's type doesn't allow", async () => {
  const { layer, loadFeatures } = await open(getLayerUrl('CitizenRequests'))
  vi.spyOn(console, 'error').mockReturnValue()
  const pothole = new Graphic(getCenter(), null, { KIND: 1, STATUS: 'new', PRIORITY: 2 })
  await editor._applyEdits([{ layer, adds: [pothole] }])
  const { OBJECTID } = pothole.attributes
  const loadValues = async () => {
    const [feature] = await loadFeatures()
    return feature && ['KIND', 'STATUS'].map((name) => feature.attributes[name])
  }
  await layer.selectFeatures({ objectIds: [OBJECTID as number] })
  await editElsewhere(layer, { updates: [{ attributes: { OBJECTID, STATUS: 'assigned' } }] })
  editor._onEditFeature(pothole)
  editor.attributeInspector.onAttributeChange(pothole, 'KIND', 4)
  const retryButton = (await waitForNotice()) as HTMLElement
  expect(await loadValues()).toEqual([1, 'assigned'])
  expect(map.root.querySelector('.corvaneMapNotices')!.textContent).toContain('meantime: Status (Assigned)')
  retryButton.click()
  await expect.poll(loadValues).toEqual([4, 'new'])
  await vi.waitUntil(() => editor.undoManager!.length === 2)
  await editor._undo()
  expect(await loadValues()).toEqual([1, 'assigned'])

  editor.attributeInspector.onAttributeChange(pothole, 'STATUS', 'new')
  await vi.waitUntil(() => editor.undoManager!.length === 2 && editor.undoManager!.position === 2)
  await editElsewhere(layer, { updates: [{ attributes: { OBJECTID, KIND: 4 } }] })
  await editor._undo()
  expect([await loadValues(), editor.undoManager!.position]).toEqual([[4, 'new'], 1])
  await layer.applyEdits(null, null, [pothole])
})

it('asks before an undo deletes a new feature that someone else has edited', async () => {
  const { layer, loadFeatures } = await open(projectsUrl)
  await draw(makeSquare(100))
  await waitForPopup()
  const otherLayer = new FeatureLayer(projectsUrl)
  await whenLoaded(otherLayer)
  const { OBJECTID } = editor._currentGraphic!.attributes
  const setBudget = (BUDGET: number | null) =>
    otherLayer.applyEdits(null, [new Graphic(null, null, { OBJECTID, BUDGET })])
  await setBudget(7)
  await editor._undo()
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  expect([notice()!.textContent, (await loadFeatures()).length]).toEqual([
    expect.stringMatching(/meantime: Budget \(million \$\) \(7\). Delete it/),
    1,
  ])
  notice()!.querySelector('button')!.click()
  await expect.poll(async () => (await loadFeatures()).length).toBe(0)
  await expect.poll(() => layer.getSelectedFeatures()).toEqual([])
})

it.each([true, false])('opening another feature saves a shape only once; online: %s', async (isOnline) => {
  const { layer, loadFeatures } = await open(projectsUrl)
  const [area, nextArea] = [0, 300].map((dx) => {
    const { x, y } = getCenter().offset(dx, 0)
    const shape = Polygon.fromExtent(new Extent(x, y, x + 100, y + 100, 102100))
    return new Graphic(shape, null, { NAME: 'Pier', LAND_USE: 'mixed' })
  }) as [Graphic, Graphic]
  await layer.applyEdits([area, nextArea])
  click(getCenter().offset(50, 50), area)
  await waitForPopup()
  vi.spyOn(console, 'error').mockReturnValue()
  const saveSpy = vi.spyOn(layer, 'applyEdits')
  const { fetch } = window
  const fetchSpy = vi
    .spyOn(window, 'fetch')
    .mockImplementation((...request) =>
      !isOnline && String(request[0]).includes('applyEdits')
        ? Promise.reject(new TypeError('Down.'))
        : fetch(...request),
    )
  reshape(area, 200)
  await (isOnline ? vi.waitUntil(() => editor.undoManager!.canUndo) : waitForNotice())
  fetchSpy.mockRestore()
  const otherLayer = new FeatureLayer(projectsUrl)
  await whenLoaded(otherLayer)
  const { OBJECTID } = area.attributes
  await otherLayer.applyEdits(null, [new Graphic(null, null, { OBJECTID, NAME: 'Mole' })])
  click(getCenter().offset(350, 50), nextArea)
  await waitForPopup(area)
  await editor._undo()
  const [{ attributes }] = (await loadFeatures()) as [Graphic]
  expect([attributes['NAME'], saveSpy.mock.calls.length]).toEqual(['Mole', isOnline ? 2 : 1])
})

it("doesn't open a new feature that is saved late if the user is editing another one", async () => {
  const { layer, loadFeatures } = await open(projectsUrl)
  const area = new Graphic(makeSquare(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })
  await layer.applyEdits([area])
  vi.spyOn(console, 'error').mockReturnValue()
  const fetchSpy = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('The network is down.'))
  await draw(makeSquare(-100))
  await waitForNotice()
  fetchSpy.mockRestore()
  click(getCenter().offset(50, 50), area)
  await waitForPopup()
  window.dispatchEvent(new Event('online'))
  await expect.poll(async () => (await loadFeatures()).length).toBe(2)
  await vi.waitUntil(() => editor.undoManager!.canUndo)
  expect([editor._currentGraphic, editor.attributeInspector._currentFeature]).toEqual([area, area])
})

it("a late response to an earlier click doesn't close the feature that was clicked last", async () => {
  const { layer } = await open(getLayerUrl('CitizenRequests'))
  const requestsFinished = trackRequests()
  await draw(getCenter())
  await waitForPopup()
  await requestsFinished()
  editor.templatePicker.clearSelection()
  const feature = editor._currentGraphic!
  click(getCenter().offset(300, 0))
  editor.editToolbar.onGraphicClick(feature, { screenPoint: map.toScreen(getCenter()) } as never)
  await requestsFinished()
  expect([map.infoWindow.isShowing, editor._currentGraphic]).toEqual([true, feature])
  // The Delete button deletes the selected features, so the selection has to match the form.
  expect(layer.getSelectedFeatures()).toEqual([feature])
})

it("asks before a change that was made offline overwrites someone else's", async () => {
  const { layer, loadFeatures } = await open(projectsUrl)
  const area = new Graphic(makeSquare(100), null, { NAME: 'Pier', LAND_USE: 'mixed', BUDGET: 5 })
  await layer.applyEdits([area])
  await editor._selectFeatures([layer], { geometry: map.extent })
  vi.spyOn(console, 'error').mockReturnValue()
  const fetchSpy = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('The network is down.'))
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

  fetchSpy.mockRestore()
  const otherLayer = new FeatureLayer(projectsUrl)
  await whenLoaded(otherLayer)
  const { OBJECTID } = area.attributes
  await otherLayer.applyEdits(null, [new Graphic(null, null, { OBJECTID, NAME: 'Dock', LAND_USE: 'public' })])
  const loadValues = async () => {
    const { NAME, LAND_USE, BUDGET } = (await loadFeatures())[0]!.attributes
    return [NAME, LAND_USE, BUDGET]
  }
  window.dispatchEvent(new Event('online'))
  await expect.poll(loadValues).toEqual(['Dock', 'public', 6])
  await expect.poll(() => notice()?.textContent).toMatch(/has changed this in the meantime: Name/)
  notice()!.querySelector('button')!.click()
  await expect.poll(loadValues).toEqual(['Quay', 'public', 6])

  // A deletion that was made offline asks, too.
  await vi.waitUntil(() => !notice())
  const offlineSpy = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('The network is down.'))
  await editor._deleteFeature(area)
  offlineSpy.mockRestore()
  await otherLayer.applyEdits(null, [new Graphic(null, null, { OBJECTID, BUDGET: 8 })])
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => notice()?.textContent).toMatch(/Nothing was deleted.* meantime: .*Budget/)
  expect(await loadValues()).toEqual(['Quay', 'public', 8])
})

it("doesn't save a value that the user has reset while the network was down", async () => {
  const { layer, loadFeatures } = await open(projectsUrl)
  const area = new Graphic(makeSquare(100), null, { NAME: 'Pier' })
  await layer.applyEdits([area])
  click(getCenter().offset(50, 50), area)
  await waitForPopup()
  vi.spyOn(console, 'error').mockReturnValue()
  const fetchSpy = vi.spyOn(window, 'fetch').mockImplementation(async () => new Response('', { status: 503 }))
  const { domNode } = editor.attributeInspector
  const fields = domNode.querySelectorAll<HTMLInputElement>('input, textarea')
  const input = [...fields].find(({ value }) => value === 'Pier')!
  input.value = 'Mole'
  input.dispatchEvent(new Event('input', { bubbles: true }))
  editor.attributeInspector.commit()
  const findButton = () =>
    [...domNode.querySelectorAll('button')].find((node) => node.textContent === 'Reset')
  ;(await vi.waitUntil(findButton)).click()
  fetchSpy.mockRestore()
  const reloaded = new Promise((resolve) => layer.once('selection-complete', resolve))
  window.dispatchEvent(new Event('online'))
  await reloaded
  expect((await loadFeatures())[0]!.attributes['NAME']).toBe('Pier')
})

it("asks before overwriting someone else's value that the map loaded while the user was typing", async () => {
  const { layer, loadFeatures } = await open(projectsUrl)
  const area = new Graphic(makeSquare(100), null, { NAME: 'Pier' })
  await layer.applyEdits([area])
  click(getCenter().offset(50, 50), area)
  await waitForPopup()
  const loadName = async () => (await loadFeatures())[0]!.attributes['NAME']
  const { domNode } = editor.attributeInspector
  const fields = domNode.querySelectorAll<HTMLInputElement>('input, textarea')
  const input = [...fields].find(({ value }) => value === 'Pier')!
  const type = (text: string) => {
    input.value = text
    input.dispatchEvent(new Event('input', { bubbles: true }))
  }
  type('Pier 1')
  const { OBJECTID } = area.attributes
  const otherLayer = new FeatureLayer(projectsUrl)
  await whenLoaded(otherLayer)
  await otherLayer.applyEdits(null, [new Graphic(null, null, { OBJECTID, NAME: 'Mole' })])
  await layer.selectFeatures({ objectIds: [OBJECTID as number] }, FeatureLayer.SELECTION_ADD)
  expect(area.attributes['NAME']).toBe('Mole')
  editor.attributeInspector.commit()
  await expect.poll(() => domNode.textContent).toMatch(/meantime: Name \(.*Mole/)
  expect(await loadName()).toBe('Mole')

  // The user's own quick changes don't count as someone else's.
  for (const text of ['Quay', 'Dock', 'Quay']) {
    type(text)
    editor.attributeInspector.commit()
  }
  await expect.poll(() => editor.undoManager!.position).toBe(3)
  expect(await loadName()).toBe('Quay')
})

it('keeps a rejected new feature on the map with the reason, and out of the undo history', async () => {
  const { layer, loadFeatures } = await open(getLayerUrl('CitizenRequests'))
  const errorSpy = vi.spyOn(console, 'error').mockReturnValue()
  const { prototype } = layer.types[0]!.templates[0]!
  prototype!.attributes['PRIORITY'] = 99
  await draw(getCenter())
  const notices = () => map.root.querySelector('.corvaneMapNotices')
  await waitForNotice()
  expect(notices()!.textContent).toMatch(/new feature was not saved in “Requests”. .*Priority/)
  expect([errorSpy.mock.calls.length, map.graphics.graphics.length, editor.undoManager!.length]).toEqual([
    1, 1, 0,
  ])
  // The user can correct the feature in its form, or discard it.
  const pressButton = (index: number) => notices()!.querySelectorAll('button')[index]!.click()
  pressButton(0)
  expect([notices(), map.infoWindow.isShowing]).toEqual([null, true])
  map.infoWindow.hide()
  await waitForNotice()
  pressButton(1)
  expect([map.graphics.graphics.length, await loadFeatures()]).toEqual([0, []])
})

it("asks for required values that the template doesn't set, and saves the feature once", async () => {
  const { layer, loadFeatures } = await open(projectsUrl)
  layer.templates[0]!.prototype!.attributes['NAME'] = null
  vi.spyOn(console, 'error').mockReturnValue()
  await draw(makeSquare(100))
  await vi.waitUntil(() => map.infoWindow.isShowing)
  expect(await loadFeatures()).toEqual([])
  map.infoWindow.hide()
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  await waitForNotice()
  expect(notice()!.textContent).toContain('"Name" must not be empty.')
  notice()!.querySelector('button')!.click()
  const nameField = document.activeElement as HTMLInputElement
  nameField.value = 'Quay'
  nameField.dispatchEvent(new Event('input', { bubbles: true }))
  loseResponses()
  map.infoWindow.hide()
  await waitForNotice()
  vi.restoreAllMocks()
  notice()!.querySelector('button')!.click()
  await vi.waitUntil(() => editor.undoManager!.canUndo)
  expect((await loadFeatures()).map(({ attributes }) => attributes['NAME'])).toEqual(['Quay'])

  // The saved feature can't be undone while the next one waits for its name.
  await draw(makeSquare(50))
  await vi.waitUntil(() => map.graphics.graphics.length)
  expect(editor.canUndo).toBe(false)
  await editor._undo()
  expect(await loadFeatures()).toHaveLength(1)

  // When two features are tried again, one waits while the form asks for the other's name.
  vi.spyOn(console, 'error').mockReturnValue()
  editor.templatePicker.grid.cells[0]!.click()
  await waitForNotice()
  for (const [x, y] of makeSquare(30).rings[0]!.slice(0, 3)) click(new Point(x!, y!, 102100))
  editor.templatePicker.clearSelection()
  notice()!.querySelectorAll('button')[1]!.click()
  await waitForNotice()
  expect([map.infoWindow.isShowing, map.graphics.graphics.length]).toEqual([true, 2])
})

it('gives a new feature the value of its class if the layer has no templates', async () => {
  const { layer } = await open(projectsUrl)
  layer.templates = []
  const classes: [value: string, field2: string | undefined, attributes: object][] = [
    ['park', undefined, { LAND_USE: 'park' }],
    ['<Null>', undefined, { LAND_USE: null }],
    ['park, Quay', 'NAME', {}],
  ]
  for (const [value, field2, attributes] of classes) {
    const renderer = new UniqueValueRenderer(null, 'LAND_USE', field2)
    renderer.addValue(value, new SimpleFillSymbol())
    layer.setRenderer(renderer)
    editor.templatePicker.update()
    await draw(makeSquare(100))
    // The form asks for the required name.
    await vi.waitUntil(() => map.graphics.graphics.length)
    expect(map.graphics.graphics[0]!.attributes).toEqual(attributes)
    ;(editor.attributeInspector.deleteBtn.domNode.nextElementSibling as HTMLElement).click()
  }
})

it('a retried drawing opens the form for required values only while the editor is in use', async () => {
  const { layer, loadFeatures } = await open(projectsUrl)
  layer.templates[0]!.prototype!.attributes['NAME'] = null
  const tryAgain = async () => ((await waitForNotice()) as HTMLElement).click()
  await vi.waitUntil(() => editor.templatePicker.grid.cells.length)
  editor.templatePicker.grid.cells[0]!.click()
  for (const [x, y] of makeSquare(100).rings[0]!.slice(0, 3)) click(new Point(x!, y!, 102100))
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
  expect([map.infoWindow.isShowing, await loadFeatures()]).toEqual([true, []])
  editor.attributeInspector.onAttributeChange(map.graphics.graphics[0]!, 'NAME', 'Quay')
  map.infoWindow.hide()
  await vi.waitUntil(async () => (await loadFeatures())[0]?.attributes['NAME'] === 'Quay')
})

it("opens a new feature even if a filter hides it, and adds none to a layer that isn't visible", async () => {
  const { layer, loadFeatures } = await open(projectsUrl)
  layer.setDefinitionExpression("NAME = 'Quay'")
  await draw(makeSquare(100))
  await waitForPopup()
  const feature = editor._currentGraphic!
  expect([feature.attributes['NAME'], layer.getSelectedFeatures()]).toEqual(['New project', [feature]])
  layer.setDefinitionExpression(null)

  const { grid } = editor.templatePicker
  grid.cells[0]!.click()
  layer.setMinScale(2000)
  const reason = 'This layer isn’t visible at this scale.'
  await expect.poll(() => grid.domNode.textContent).toContain(reason)
  expect(grid.cells[0]!.ariaLabel).toBe(reason)
  editor.settings.drawToolbar.onDrawEnd(makeSquare(-100))
  const retryButton = (await waitForNotice()) as HTMLElement
  expect(await loadFeatures()).toHaveLength(1)
  layer.setMinScale(0)
  retryButton.click()
  await waitForPopup(feature)
  expect([(await loadFeatures()).length, grid.cells.length]).toEqual([2, 2])
})

it('draws and reshapes a multipoint feature', async () => {
  const makeMultipoint = (count: number) => {
    const { x, y } = getCenter()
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
  await open(projectsUrl, { layerInfos: [{ featureLayer }], toolbarVisible: true })
  const { drawToolbar, editToolbar } = editor.settings
  await vi.waitUntil(() => editor.templatePicker.grid.cells.length)
  editor.templatePicker.grid.cells[0]!.click()
  expect([drawToolbar._geometryType, drawToolbar.isReceivingClicks]).toEqual(['multipoint', true])
  drawToolbar.onDrawEnd(makeMultipoint(3))
  await waitForPopup()
  expect(editToolbar._vertexEditor?._vertexMovers[0]).toHaveLength(3)
})

it("selects in all layers at once, and hides the selected features in a map service's image", async () => {
  const serviceUrl = `${services}/server/rest/services/PublicSpace`
  const mapService = new MapServiceLayer(`${serviceUrl}/MapServer`, { id: 'picture' })
  map.addLayer(mapService)
  const lamps = new FeatureLayer(`${serviceUrl}/FeatureServer/2`, { mode: FeatureLayer.MODE_SELECTION })
  const hidden = new FeatureLayer(`${serviceUrl}/FeatureServer/1`, { visible: false })
  for (const layer of [lamps, hidden]) map.addLayer(layer)
  await Promise.all([lamps, hidden, mapService].map((layer) => whenLoaded(layer)))
  const layerInfos = [lamps, hidden].map((featureLayer) => ({ featureLayer }))
  mapService.setLayerDefinitions({ 2: 'OBJECTID > 3 OR OBJECTID < 3' })
  await open(projectsUrl, { layerInfos })
  const helper = editor._selectionHelper
  expect(helper.findMapService(lamps)).toBe(mapService)
  const callback = vi.fn()
  const select = (...objectIds: number[]) =>
    helper.selectFeatures([lamps, hidden], { objectIds }, FeatureLayer.SELECTION_NEW, callback)
  await select(5, 7)
  expect(callback.mock.calls).toEqual([[lamps.getSelectedFeatures()]])
  const getDefinition = () => (mapService.layerDefinitions as Record<number, string> | null)?.[2]
  const getClause = (ids: string) => `("OBJECTID" NOT IN (${ids}))`
  expect(getDefinition()).toBe(`(OBJECTID > 3 OR OBJECTID < 3) AND${getClause("'5','7'")}`)
  // The service accepts the filter.
  const image = await mapService.exportMapImage()
  expect(image.href).toContain('http')
  await select(5)
  expect(getDefinition()).toBe(`(OBJECTID > 3 OR OBJECTID < 3) AND${getClause("'5'")}`)
  // A new selection also clears the old one in layers that are hidden or fail.
  for (const makeUnavailable of [
    () => lamps.hide(),
    () => vi.spyOn(lamps, 'selectFeatures').mockReturnValueOnce(Promise.reject(new Error('No.')) as never),
  ]) {
    makeUnavailable()
    vi.spyOn(console, 'error').mockReturnValue()
    await select(7)
    expect([lamps.getSelectedFeatures(), getDefinition()]).toEqual([[], 'OBJECTID > 3 OR OBJECTID < 3'])
    lamps.show()
    await select(5)
  }
  // Other code may change the filter in the meantime.
  mapService.setLayerDefinitions({ 2: `OBJECTID < 9 AND${getClause("'5'")}` })
  editor.destroy()
  expect(getDefinition()).toBe('OBJECTID < 9')
})

it('shows that nothing could be selected until selecting works again', async () => {
  await open(projectsUrl)
  vi.spyOn(console, 'error').mockReturnValue()
  const fetchSpy = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('The network is down.'))
  const notice = () => map.root.querySelector('.corvaneMapNotices')?.textContent
  click(getCenter())
  await expect.poll(notice).toContain('could not be selected')
  fetchSpy.mockRestore()
  click(getCenter())
  await expect.poll(notice).toBeUndefined()
})

it("says why the user can't edit a feature", async () => {
  const { layer } = await open(getLayerUrl('OwnRequests'), { toolbarVisible: true })
  const { features } = await layer.queryFeatures({ where: 'OBJECTID < 3' })
  const location = features[0]!.geometry as Point
  await map.centerAt(location)
  click(location)
  await waitForPopup()
  const content = document.querySelector('.corvanePopupContent')!
  expect(content.textContent).toContain('Only the person who created this feature can change it.')
  expect(editor.editToolbar.getCurrentState().tool).toBe(0)
  expect(content.querySelectorAll('.atiDeleteButton:not([hidden])')).toHaveLength(0)
  const findTool = (name: string) => editor.domNode.querySelector<HTMLButtonElement>(`[title="${name}"]`)!
  expect([findTool('Delete').disabled, findTool('Clear selection').disabled]).toEqual([true, false])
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
  const { layer } = await open(getLayerUrl('OwnRequests'))
  await draw(getCenter())
  await waitForPopup()
  const feature = editor._currentGraphic!
  await expect.poll(() => feature.attributes['CREATED_BY']).toBe(publisher.username)

  // The open form adapts when the user signs in or out.
  const getState = () => [
    document.querySelector('.corvaneEditorNote')!.textContent,
    editor.editToolbar.getCurrentState().tool > 0,
    document.querySelectorAll('.corvaneAttributeInspector textarea').length > 0,
  ]
  expect(getState()).toEqual(['', true, true])
  IdentityManager.destroyCredentials()
  expect(getState()).toEqual(['Only the person who created this feature can change it.', false, false])
  IdentityManager.registerToken({ server, token, userId: publisher.username })
  await expect.poll(getState).toEqual(['', true, true])
  await layer.applyEdits(null, null, [feature])
  IdentityManager.destroyCredentials()
})

it('stops editing a feature that a colleague has deleted, or whose layer is turned off', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const { layer } = await open(getLayerUrl('CitizenRequests'))
  const drawFeature = async () => {
    const before = editor._currentGraphic
    await draw(getCenter())
    await waitForPopup(before)
    return editor._currentGraphic!
  }
  const feature = await drawFeature()
  const deletes = feature.attributes['OBJECTID']
  await request({ url: `${layer.url}/applyEdits`, method: 'POST', content: { f: 'json', deletes } })
  await editor._updateFeature(feature.setGeometry(getCenter().offset(20, 0)))
  const discardButton = [...map.root.querySelectorAll<HTMLElement>('.corvaneMapNotices button')].at(-1)!
  expect(discardButton.textContent).toBe('Discard')
  discardButton.click()
  await expect.poll(() => [feature.getLayer(), editor._currentGraphic]).toEqual([null, null])
  expect(editor.editToolbar.getCurrentState().tool).toBe(0)

  const other = await drawFeature()
  layer.hide()
  expect([map.infoWindow.isShowing, editor.editToolbar.getCurrentState().tool]).toEqual([false, 0])
  await layer.applyEdits(null, null, [other])
})

it('pages through the selected features, and draws with the tool of each template', async () => {
  const greeneryUrl = `${services}/server/rest/services/PublicSpace/FeatureServer/4`
  const { layer } = await open(greeneryUrl, { toolbarVisible: true })
  const adds = [50, 60].map((size) => new Graphic(makeSquare(size), null, { KIND: 'lawn', CARE: 'short' }))
  await layer.applyEdits(adds)
  await editor._selectionHelper.selectFeatures([layer], { geometry: map.extent })
  editor.drawingToolbar!._tools['ATTRIBUTES']!.domNode.click()
  const getTitle = () => document.querySelector('.corvanePopupTitle')!.textContent
  const nextButton = (map.infoWindow as Popup)._nextFeatureButton
  expect([getTitle(), nextButton.classList.contains('hidden')]).toEqual(['1 of 2', false])
  nextButton.click()
  expect(getTitle()).toBe('2 of 2')
  // Inside the larger feature, just outside the smaller one.
  click(getCenter().offset(52, 25))
  await vi.waitUntil(() => getTitle() === '1 of 2')
  const upper = { OBJECTID: adds[1]!.attributes['OBJECTID'] }
  expect(editor._currentGraphic!.attributes).toMatchObject(upper)
  // Inside both features.
  nextButton.click()
  click(getCenter().offset(25, 25))
  await vi.waitUntil(() => getTitle() === '1 of 2')
  expect(editor._currentGraphic!.attributes).toMatchObject(upper)
  // Another tool shows a single place in the same window.
  map.infoWindow.setContent('Found')
  expect(nextButton.checkVisibility()).toBe(false)
  await layer.applyEdits(null, null, adds)

  const { grid } = editor.templatePicker
  const selectTemplate = (name: string) => {
    grid.cells.find(({ textContent }) => textContent.trim() === name)!.click()
    return editor.settings.drawToolbar._geometryType
  }
  expect(['Round flower bed', 'Lawn'].map(selectTemplate)).toEqual(['circle', 'polygon'])
  editor.drawingToolbar!._tools['EDITING']!.domNode.querySelector<HTMLElement>('#btnDraw-rectangle')!.click()
  // The tool that the user selected stays active for templates with the same default tool.
  expect(['Shrubs', 'Oval flower bed', 'Lawn'].map(selectTemplate)).toEqual([
    'rectangle',
    'ellipse',
    'polygon',
  ])
})

it("merges areas with their latest shapes, and asks before someone else's values get lost", async () => {
  const toolbarOptions = { mergeVisible: true }
  const { layer, loadFeatures } = await open(projectsUrl, { toolbarVisible: true, toolbarOptions })
  const adds = [100, 200].map(
    (size) => new Graphic(makeSquare(size), null, { NAME: 'Pier', LAND_USE: 'mixed' }),
  )
  await layer.applyEdits(adds)
  const [firstArea] = await editor._selectionHelper.selectFeatures([layer], { geometry: map.extent })
  const otherLayer = new FeatureLayer(projectsUrl)
  await whenLoaded(otherLayer)
  const { OBJECTID } = firstArea!.attributes
  await otherLayer.applyEdits(null, [new Graphic(makeSquare(300), null, { OBJECTID, BUDGET: 7 })])
  vi.spyOn(console, 'error').mockReturnValue()
  const pressMerge = () => editor.drawingToolbar!._tools['UNION']!.domNode.click()
  const { fetch } = window
  const fetchSpy = vi
    .spyOn(window, 'fetch')
    .mockImplementation((...request) =>
      String(request[0]).includes('/query') ? Promise.reject(new TypeError('Down.')) : fetch(...request),
    )
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  pressMerge()
  await expect
    .poll(() => notice()?.textContent)
    .toMatch(/^Nothing was merged in “Projects”. .*can’t be reached/)
  fetchSpy.mockRestore()
  notice()!.querySelector('button')!.click()
  pressMerge()
  await expect
    .poll(() => notice()?.textContent)
    .toMatch(/^Nothing was merged.* meantime: Budget \(million \$\)/)
  expect(await loadFeatures()).toHaveLength(2)
  notice()!.querySelector('button')!.click()
  const widths = async () =>
    (await loadFeatures()).map(({ geometry }) => Math.round(geometry!.getExtent()!.getWidth()))
  await expect.poll(widths).toEqual([300])
  // Undo restores both areas with the other user's changes.
  await vi.waitUntil(() => editor.undoManager!.canUndo)
  await editor._undo()
  expect((await widths()).sort()).toEqual([200, 300])
  expect((await loadFeatures()).map(({ attributes }) => attributes['BUDGET']).sort()).toEqual([7, null])
})

it('deletes features from two layers at once, and restores them with one undo', async () => {
  const [areas, lines] = [projectsUrl, projectsUrl.replace(/1$/, '0')].map(
    (url) => new FeatureLayer(url),
  ) as [FeatureLayer, FeatureLayer]
  for (const layer of [areas, lines]) map.addLayer(layer)
  await Promise.all([areas, lines].map((layer) => whenLoaded(layer)))
  const layerInfos = [areas, lines].map((featureLayer) => ({ featureLayer }))
  await open(projectsUrl, { layerInfos, toolbarVisible: true, toolbarOptions: { mergeVisible: true } })
  const outline = makeSquare(50)
  const line = new Polyline({ paths: outline.rings, spatialReference: { wkid: 102100 } })
  await areas.applyEdits([new Graphic(outline, null, { NAME: 'Pier', LAND_USE: 'mixed' })])
  await lines.applyEdits([new Graphic(line, null, { NAME: 'Mole', STATE: 'proposed' })])
  // A click selects the line rather than the area below it.
  click(getCenter())
  await vi.waitUntil(() => editor._currentGraphic?.getLayer() === lines)
  // A touch next to the line selects it, too, but a touch in the center of the area doesn't.
  const tapAt = (dx: number) => {
    const mapPoint = getCenter().offset(dx, 25)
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
    tapAt(dx)
    await vi.waitUntil(() => editor._currentGraphic?.getLayer() === layer)
  }
  await editor._selectionHelper.selectFeatures([areas, lines], { geometry: map.extent })
  const { DELETE, UNION } = editor.drawingToolbar!._tools
  expect(DELETE!.domNode.title).toBe('Delete (2)')
  UNION!.domNode.click()
  expect(map.root.querySelector('.corvaneMapNotices')!.textContent).toContain(
    'two or more areas in the same layer',
  )
  const countFeatures = async () =>
    Promise.all([areas, lines].map((layer) => layer.queryCount({ geometry: map.extent })))
  await editor._deleteFeature()
  expect(await countFeatures()).toEqual([0, 0])
  await editor._undo()
  expect([await countFeatures(), editor.undoManager!.canUndo]).toEqual([[1, 1], false])
  await editor._redo()
  expect(await countFeatures()).toEqual([0, 0])
})

it('cuts, reshapes, and deletes a feature only once if two layers show it, and updates both layers', async () => {
  const twins = [new FeatureLayer(projectsUrl), new FeatureLayer(projectsUrl)] as const
  for (const layer of twins) map.addLayer(layer)
  await Promise.all(twins.map((layer) => whenLoaded(layer)))
  const { loadFeatures } = await open(projectsUrl, {
    layerInfos: twins.map((featureLayer) => ({ featureLayer })),
    toolbarVisible: true,
    toolbarOptions: { cutVisible: true, reshapeVisible: true, mergeVisible: true },
  })
  await twins[0].applyEdits([new Graphic(makeSquare(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })])
  const countShown = () => twins.map(({ graphics }) => graphics.length)
  await expect.poll(countShown).toEqual([1, 1])
  const sizes = async () =>
    (await loadFeatures()).map(({ geometry }) => Math.round(geometry!.getExtent()!.getWidth())).sort()
  const { x, y } = getCenter()
  const { CUT, RESHAPING, UNION } = editor.drawingToolbar!._tools
  const drawLine = (path: [number, number][]) => {
    const paths = [path.map(([dx, dy]) => [x + dx, y + dy])]
    editor.settings.drawToolbar.onDrawEnd(new Polyline({ paths, spatialReference: { wkid: 102100 } }))
  }
  CUT!.domNode.click()
  drawLine([
    [30, -10],
    [30, 110],
  ])
  await expect.poll(sizes).toEqual([30, 70])
  await vi.waitUntil(() => !CUT!.domNode.matches('[aria-pressed=true]'))
  await expect.poll(countShown).toEqual([2, 2])
  await editor._selectionHelper.selectFeatures([...twins].reverse(), { geometry: map.extent })
  // In one of the layers, only some of the areas are selected.
  const objectIds = [twins[0].graphics[0]!.attributes['OBJECTID'] as number]
  await twins[0].selectFeatures({ objectIds }, FeatureLayer.SELECTION_SUBTRACT)
  UNION!.domNode.click()
  await expect.poll(sizes).toEqual([100])
  await vi.waitUntil(() => editor.undoManager!.length === 2)
  RESHAPING!.domNode.click()
  drawLine([
    [90, 10],
    [120, 50],
    [90, 90],
  ])
  await expect.poll(sizes).toEqual([120])
  vi.spyOn(console, 'error').mockReturnValue()
  loseResponses()
  const quay = new Graphic(makeSquare(50), null, { NAME: 'Quay', LAND_USE: 'mixed' })
  await expect(twins[0].applyEdits([quay])).rejects.toThrow()
  await expect.poll(countShown).toEqual([2, 2])
  vi.restoreAllMocks()
  await editor._selectionHelper.selectFeatures([...twins], { geometry: map.extent })
  await editor._deleteFeature()
  await expect.poll(countShown).toEqual([0, 0])
  expect(map.root.querySelector('.corvaneMapNotices')?.textContent ?? '').toBe('')
})

it('fits a new area between its neighbors, and keeps the drawing if the service fails', async () => {
  const { layer, loadFeatures } = await open(projectsUrl)
  await layer.applyEdits([new Graphic(makeSquare(100), null, { NAME: 'Pier', LAND_USE: 'mixed' })])
  const { geometryService, drawToolbar, map } = editor.settings
  const autoCompleteSpy = vi.spyOn(geometryService!, 'autoComplete').mockImplementationOnce(() => {
    throw new Error('Not today.')
  })
  const { grid } = editor.templatePicker
  await vi.waitUntil(() => grid.cells.length)
  grid.cells[1]!.click()
  drawToolbar.onDrawEnd(makeSquare(150))
  const notice = () => map.root.querySelector('.corvaneMapNotices')
  await waitForNotice()
  expect([notice()!.textContent, map.graphics.graphics.length]).toEqual([
    expect.stringContaining('Not today.'),
    1,
  ])
  notice()!.querySelector('button')!.click()
  await vi.waitUntil(async () => (await loadFeatures()).length === 2)
  expect(autoCompleteSpy).toHaveBeenCalledTimes(2)
  const areas = (await loadFeatures()).map(({ geometry }) => Math.round(planarArea(geometry as Polygon)))
  expect(areas).toEqual([100 * 100, 150 * 150 - 100 * 100])
})

it('fits new areas between their neighbors only while that tool is selected', async () => {
  const { loadFeatures } = await open(projectsUrl, { toolbarVisible: true })
  const { grid } = editor.templatePicker
  await vi.waitUntil(() => grid.cells.length)
  const { domNode } = editor.drawingToolbar!._tools['EDITING']!
  const selectTool = (name: string) => domNode.querySelector<HTMLElement>(`#btnDraw-${name}`)!.click()
  const areas = async () =>
    (await loadFeatures())
      .map(({ geometry }) => Math.round(planarArea(geometry as Polygon)))
      .sort((a, b) => a - b)
  const drawSquare = async (size: number) => {
    const count = (await loadFeatures()).length
    editor.settings.drawToolbar.onDrawEnd(makeSquare(size))
    await vi.waitUntil(async () => (await loadFeatures()).length > count)
  }
  const [project, park] = grid.cells as [HTMLElement, HTMLElement]
  park.click()
  expect(domNode.ariaLabel).toBe('Adjoining area')
  project.click()
  expect(domNode.ariaLabel).toBe('Area')
  selectTool('autocomplete')
  await drawSquare(100)
  project.click()
  expect(domNode.ariaLabel).toBe('Adjoining area')
  await drawSquare(200)
  expect(await areas()).toEqual([100 * 100, 200 * 200 - 100 * 100])
  project.click()
  selectTool('polygon')
  await drawSquare(50)
  expect(await areas()).toEqual([50 * 50, 100 * 100, 200 * 200 - 100 * 100])

  // An unfinished drawing stays on the map when the user switches to another tool.
  project.click()
  for (const [x, y] of makeSquare(30).rings[0]!.slice(0, 3)) click(new Point(x!, y!, 102100))
  selectTool('autocomplete')
  const retryButton = (await waitForNotice()) as HTMLElement
  retryButton.click()
  await vi.waitUntil(async () => (await loadFeatures()).length === 4)
})
