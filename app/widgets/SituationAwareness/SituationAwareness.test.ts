import Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import Graphic from 'corvane/graphic'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import { openPopupFor } from 'corvane/map/showFeatures'
import type IncidentConfig from 'kesto/incident/IncidentConfig'
import openWebMap from 'kesto/openWebMap.fixture'
import topic from 'toolkit/topic'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget from '../openWidget.fixture'
import type Widget from './Widget'

const point = new Point([-96.7, 40.815], { wkid: 4326 })
const attributes = { NAME: 'Spill', LAND_USE: 'mixed' }

async function open(config: Partial<IncidentConfig> = {}) {
  const map = await openWebMap('demonstration', 'width: 900px; height: 500px')
  const widget = await openWidget<Widget>('SituationAwareness', {
    map,
    width: 1200,
    height: 140,
    config: {
      saveEnabled: true,
      editLayer: 'projects',
      editTemplate: { prototype: { attributes } },
      bufferRange: { minimum: 0.2, maximum: 1 },
      ...config,
    },
  })
  await widget.setIncident(point)
  return { map, widget, layer: map.getLayer('projects') as FeatureLayer }
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const querySaved = async (layer: FeatureLayer) =>
  (await layer.queryFeatures({ where: "NAME LIKE 'Spill%'", outFields: ['*'] })).features

async function expectMessage(text: string): Promise<void> {
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent(text)
  await userEvent.click(button('OK'))
}

/** Clicks "Delete" in the pop-up, and answers the question that follows. */
async function deleteFeature(choice = 'Delete'): Promise<void> {
  await userEvent.click(button('Delete'))
  await userEvent.click(page.getByRole('alertdialog').getByRole('button', { name: choice, exact: true }))
}

/** Whether the browser would warn of unsaved changes if the user left the page now. */
const asksBeforeUnload = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }))

const nameField = () => page.getByRole('textbox', { name: 'Name' })

beforeEach(() => localStorage.clear())

test('an incident can be saved, found again, changed, and deleted', async () => {
  const first = await open()
  await expect.poll(() => first.widget.lyrEdit).toBeTruthy()
  await userEvent.click(button('Save incident'))
  await expectMessage('The incident has been saved.')
  await userEvent.fill(page.getByRole('textbox', { name: 'Name' }), 'Spill at the station')
  await userEvent.click(button('Update'))
  await expectMessage('The feature has been updated.')
  expect(attributes.NAME).toBe('Spill')
  first.widget.destroy()
  first.map.destroy()
  localStorage.clear()

  const { widget, layer } = await open()
  await expect.poll(() => widget.lyrEdit).toBeTruthy()
  const [feature, ...others] = await querySaved(layer)
  expect(others).toEqual([])
  expect(feature!.attributes).toMatchObject({ NAME: 'Spill at the station', LAND_USE: 'mixed' })
  expect((feature!.geometry as Polygon).getExtent()!.getWidth()).toBeCloseTo(849, -1)
  await widget._updatePopup(feature!.attributes['OBJECTID'] as number)
  await deleteFeature()
  await expectMessage('The feature has been deleted.')
  expect(await querySaved(layer)).toEqual([])
})

test('deleting a saved incident clears it, and rejected edits are kept until the user discards them', async () => {
  const { widget, layer } = await open()
  await expect.poll(() => widget.lyrEdit).toBeTruthy()
  await userEvent.click(button('Save incident'))
  await expectMessage('The incident has been saved.')
  const [feature] = await querySaved(layer)
  const { applyEdits } = layer
  const error = Object.assign(new Error('The records are locked.'), { code: 1 })
  const failure = { success: false, error } as never
  layer.applyEdits = async () => ({ adds: [failure], updates: [failure], deletes: [failure] })
  const update = async () => {
    await userEvent.fill(nameField(), 'Spill and fire')
    await userEvent.click(button('Update'))
  }
  for (const attempt of [() => userEvent.click(button('Save incident')), update, () => deleteFeature()]) {
    await widget._updatePopup(feature!.attributes['OBJECTID'] as number)
    await expect.element(nameField()).toHaveValue('Spill')
    await attempt()
    await expect.element(page.getByText('The records are locked.')).toBeVisible()
    expect([!!widget.incident, asksBeforeUnload()]).toEqual([true, true])
    await userEvent.click(button('Discard'))
  }
  layer.applyEdits = applyEdits
  await widget._updatePopup(feature!.attributes['OBJECTID'] as number)
  await deleteFeature()
  await expectMessage('The feature has been deleted.')
  expect([widget.incident, asksBeforeUnload()]).toEqual([null, false])
  await expect.element(button('Save incident')).toBeDisabled()
})

test('a colleague’s changes are shown and kept, and aren’t overwritten without asking', async () => {
  const { widget, layer, map } = await open()
  await expect.poll(() => widget.lyrEdit).toBeTruthy()
  await userEvent.click(button('Save incident'))
  await expectMessage('The incident has been saved.')
  expect(asksBeforeUnload()).toBe(false)
  const [feature] = await querySaved(layer)
  const colleague = new FeatureLayer(layer.url!, { outFields: ['*'] })
  await expect.poll(() => colleague.loaded).toBe(true)
  const { OBJECTID } = feature!.attributes
  const shape = (feature!.geometry as Polygon).getExtent()!.expand(0.5)
  const area = Polygon.fromExtent(shape)
  const editAsColleague = (values: object) =>
    colleague.applyEdits(null, [new Graphic(area, null, { OBJECTID, ...values })])
  await editAsColleague({ LAND_USE: 'public', NAME: 'Spill 2' })
  await userEvent.fill(nameField(), 'Spill 3')
  expect(asksBeforeUnload()).toBe(true)
  await userEvent.tab()
  layer.onEditsComplete([], [{ objectId: OBJECTID, success: true } as never], [])
  await expect.element(nameField()).toHaveValue('Spill 3')
  // The pop-up switches to other content.
  map.infoWindow.setContent('')
  await expect.element(page.getByText('The change was not saved in “Projects”.')).toBeVisible()
  expect(asksBeforeUnload()).toBe(true)
  await userEvent.click(button('Try again'))
  const question = page.getByText('Someone else has changed this')
  await expect.element(question).toHaveTextContent(/: Name/)
  expect((await querySaved(layer))[0]!.attributes['NAME']).toBe('Spill 2')
  await userEvent.click(button('Try again'))
  await expect.poll(async () => (await querySaved(layer))[0]!.attributes['NAME']).toBe('Spill 3')
  const [changed] = await querySaved(layer)
  expect(changed!.attributes['LAND_USE']).toBe('public')
  expect((changed!.geometry as Polygon).getExtent()!.getWidth()).toBeCloseTo(shape.getWidth(), 0)

  await editAsColleague({ NAME: 'Spill 4' })
  await widget._updatePopup(OBJECTID as number)
  await expect.element(nameField()).toHaveValue('Spill 4')
  await deleteFeature('Cancel')
  await editAsColleague({ NAME: 'Spill 5' })
  await deleteFeature()
  await expect.element(question).toHaveTextContent(/: Name/)
  expect(await querySaved(layer)).toHaveLength(1)
  await userEvent.click(button('Try again'))
  await expect.poll(() => querySaved(layer)).toEqual([])
  await expect.poll(asksBeforeUnload).toBe(false)
  // Another page may still show the deleted feature.
  await openPopupFor(map, [layer.add(changed!)])
  await expect.element(page.getByText('This record no longer exists.')).toBeVisible()
})

test('an incident that is cleared while it’s being saved isn’t lost', async () => {
  const { widget, layer } = await open()
  await expect.poll(() => widget.lyrEdit).toBeTruthy()
  const { applyEdits } = layer
  layer.applyEdits = async () => {
    widget._clear()
    expect(asksBeforeUnload()).toBe(true)
    throw new Error('The line is dead.')
  }
  await userEvent.click(button('Save incident'))
  await expect.element(page.getByText('The line is dead.')).toBeVisible()
  layer.applyEdits = applyEdits
  await userEvent.click(button('Try again'))
  await expect.poll(() => querySaved(layer)).toHaveLength(1)
  const [feature] = await querySaved(layer)
  await widget._updatePopup(feature!.attributes['OBJECTID'] as number)
  await deleteFeature()
  await expectMessage('The feature has been deleted.')
  expect(asksBeforeUnload()).toBe(false)
})

test('if the widget is closed while its incident is being deleted, the incident is still cleared', async () => {
  const { widget, layer } = await open()
  await expect.poll(() => widget.lyrEdit).toBeTruthy()
  await userEvent.click(button('Save incident'))
  await expectMessage('The incident has been saved.')
  const { applyEdits } = layer
  layer.applyEdits = (...edits) => {
    widget.onClose()
    return applyEdits.apply(layer, edits)
  }
  await deleteFeature()
  await expectMessage('The feature has been deleted.')
  expect(widget.incident).toBeNull()
})

test('an incident is saved only once, even if a response is lost and the user saves it again', async () => {
  const { widget, layer } = await open()
  await expect.poll(() => widget.lyrEdit).toBeTruthy()
  // A colleague has saved an incident at the same location.
  const older = new Graphic(widget.buffer!.geometry, null, { ...attributes })
  await layer.applyEdits([older])
  const { fetch } = window
  const fetchSpy = vi.spyOn(window, 'fetch').mockImplementation(async (...request) => {
    const response = await fetch(...request)
    if (response.url.includes('applyEdits')) throw new TypeError('Failed to fetch')
    return response
  })
  await userEvent.click(button('Save incident'))
  await expect.element(page.getByText('can’t be reached')).toBeVisible()
  await expect.element(button('Save incident')).toBeDisabled()
  fetchSpy.mockRestore()
  await userEvent.click(button('Try again'))
  await userEvent.click(button('Save incident'))
  await expectMessage('The incident has been saved.')
  expect(await querySaved(layer)).toHaveLength(2)
  await deleteFeature()
  await expectMessage('The feature has been deleted.')
  const { OBJECTID } = older.attributes
  expect((await querySaved(layer)).map(({ attributes }) => attributes['OBJECTID'])).toEqual([OBJECTID])
  await layer.applyEdits(null, null, [older])
})

test('the map ends above the widget until it closes, even if other tools move the map’s edge', async () => {
  const { widget, map } = await open()
  let mapBottom: unknown
  const subscription = topic.subscribe('changeMapPosition', ({ bottom }) => {
    mapBottom = bottom
  })
  topic.publish('changeMapPosition', { bottom: 300 })
  expect(mapBottom).toBe(300)
  topic.publish('changeMapPosition', { bottom: 0 })
  expect(document.documentElement.style.getPropertyValue('--bar-below-map')).toBe('140px')
  widget.onClose()
  topic.publish('changeMapPosition', { bottom: 0 })
  expect(mapBottom).toBe(0)
  subscription.remove()
  map.destroy()
})

test.each<[string, Partial<IncidentConfig>]>([
  ['Only areas can be saved.', { bufferRange: { minimum: 0, maximum: 1 } }],
  ['The layer for saved incidents isn’t on the map.', { editLayer: 'gone' }],
  ['"Name" must not be empty.', { editTemplate: null }],
])('shows the message "%s" if an incident can’t be saved', async (text, config) => {
  const { widget } = await open(config)
  if (config.editLayer !== 'gone') await expect.poll(() => widget.lyrEdit).toBeTruthy()
  await userEvent.click(button('Save incident'))
  await expect.element(page.getByText(text)).toBeVisible()
})
