import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest'
import Point from '../../geometry/Point'
import Graphic from '../../graphic'
import CorvaneMap from '../../map'
import RelationshipQuery from '../../tasks/RelationshipQuery'
import FeatureLayer from '../FeatureLayer'
import OpenStreetMapLayer from '../OpenStreetMapLayer'
import whenLoaded from '../whenLoaded'
import type { EditResults } from './edits'

const citizenRequestsPath = '/demo/server/rest/services/CitizenRequests/FeatureServer/0'
const location = new Point(20, -60, 4326)
let map: CorvaneMap
beforeEach(() => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: location, zoom: 12 })
  map.addLayer(new OpenStreetMapLayer({ tileServers: ['data:image/png;base64,'] }))
})
afterEach(() => {
  vi.restoreAllMocks()
  map.destroy()
  map.container.remove()
})

async function open(servicePath = citizenRequestsPath, resourceInfo?: string) {
  const layer = new FeatureLayer(inject('services') + servicePath, { resourceInfo })
  const updated = new Promise((resolve) => layer.once('update-end', resolve))
  map.addLayer(layer)
  await updated
  return layer
}

it('shows features that were saved, and reverts edits that failed', async () => {
  const layer = await open()
  expect(layer.getEditCapabilities()).toEqual({ canCreate: true, canUpdate: true, canDelete: true })
  const events: EditResults[] = []
  layer.on('edits-complete', (results) => events.push(results))
  const created = ['one', 'two'].map(
    (text) => new Graphic(location, null, { KIND: 1, STATUS: 'new', PRIORITY: 2, DESCRIPTION: text }),
  )
  const { adds } = await layer.applyEdits(created)
  expect(adds.map(({ success }) => success)).toEqual([true, true])
  const ids = created.map(({ attributes }) => attributes[layer.objectIdField] as number)
  expect(ids).toEqual(adds.map(({ objectId }) => objectId))
  expect(created.every((graphic) => layer.graphics.includes(graphic))).toBe(true)

  // If one feature can't be saved, none is, and all edits are reverted.
  const selected = await layer.selectFeatures({ objectIds: ids })
  expect(selected).toEqual(created)
  const [one, two] = selected as [Graphic, Graphic]
  one.attributes['STATUS'] = 'done'
  two.attributes['PRIORITY'] = 99
  two.setGeometry(new Point(21, -60, 4326))
  const failed = await layer.applyEdits(null, [one, two])
  expect(failed.updates.map(({ objectId, success, error }) => [objectId, success, !!error?.message])).toEqual(
    ids.map((id) => [id, false, true]),
  )
  expect([one.attributes['STATUS'], two.attributes['PRIORITY']]).toEqual(['new', 2])
  expect(map.toScreen(two.geometry as Point)).toEqual(map.toScreen(location))

  one.attributes['STATUS'] = 'done'
  await layer.applyEdits(null, [one])
  layer.clearSelection()
  layer.refresh()
  await new Promise((resolve) => layer.once('update-end', resolve))
  expect(layer.getFeature(ids[0]!)).toBe(one)
  expect(one.attributes['STATUS']).toBe('done')
  expect(layer.getEditSummary(one)).toMatch(/^Created .*\. Edited .*\.$/)

  const { deletes } = await layer.applyEdits(null, null, created)
  expect(deletes.every(({ success }) => success)).toBe(true)
  expect(created.some((graphic) => layer.graphics.includes(graphic))).toBe(false)
  expect(await layer.queryCount({ objectIds: ids })).toBe(0)
  expect(events.map((results) => results.updates.length)).toEqual([0, 2, 1, 0])
})

it('reports a failure for every feature if the whole request failed', async () => {
  const description = (await open())._json
  const layer = new FeatureLayer(`${inject('services')}/switch/status:503${citizenRequestsPath}`, {
    resourceInfo: description,
    mode: FeatureLayer.MODE_SELECTION,
  })
  map.addLayer(layer)
  const editsComplete = new Promise<EditResults>((resolve) => layer.once('edits-complete', resolve))
  const newFeature = new Graphic(location, null, { KIND: 1 })
  const deleted = new Graphic(location, null, { OBJECTID: 7 })
  await expect(layer.applyEdits([newFeature], null, [deleted])).rejects.toThrow()
  const { adds, deletes } = await editsComplete
  expect([...adds, ...deletes].map(({ objectId, success }) => [objectId, success])).toEqual([
    [-1, false],
    [7, false],
  ])
  expect(layer.graphics).toEqual([])
})

it("reports that a value wasn't saved even if it differs only in its last digits", async () => {
  const layer = await open('/server/rest/services/CityProjects/FeatureServer/1')
  const [project] = (await layer.queryFeatures({ where: 'BUDGET > 1', outFields: ['*'] })).features
  const { OBJECTID, BUDGET } = project!.attributes as Record<string, number>
  vi.spyOn(console, 'error').mockReturnValue()
  const { fetch } = window
  vi.spyOn(window, 'fetch').mockImplementation(async (...request) => {
    if (String(request[0]).includes('applyEdits')) throw new TypeError('The connection was lost.')
    return fetch(...request)
  })
  const change = new Graphic(null, null, { OBJECTID, BUDGET: BUDGET! + 1e-6 })
  await expect(layer.applyEdits(null, [change])).rejects.toThrow('reached')
})

/** A response that doesn't mention the feature that was sent. */
const emptyResponse = '{"addResults": []}'

it.each([true, false])(
  'after a lost response, finds the feature that was saved, not an older one like it (with global IDs: %s)',
  async (hasIds) => {
    const otherLayer = await open()
    const DESCRIPTION = `Lamp ${Math.random()}`
    const createLamp = () => new Graphic(location, null, { KIND: 1, DESCRIPTION, PRIORITY: 2 })
    const oldLamp = createLamp()
    await otherLayer.applyEdits([oldLamp])
    // This layer has read no features, and its filter hides all of them.
    const layer = new FeatureLayer(otherLayer.url!, {
      resourceInfo: JSON.stringify({
        ...JSON.parse(otherLayer._json),
        supportsApplyEditsWithGlobalIds: hasIds,
      }),
      mode: FeatureLayer.MODE_SELECTION,
      definitionExpression: 'PRIORITY > 4',
    })
    await whenLoaded(layer)
    const findIds = async () => {
      const ids = await otherLayer.queryIds({ where: `DESCRIPTION LIKE '${DESCRIPTION}%'` })
      return ids.map(Number).sort((a, b) => a - b)
    }
    vi.spyOn(console, 'error').mockReturnValue()
    const newLamp = createLamp()
    const { fetch } = window
    const attempts = [
      [false, null, 'reached'],
      [true, emptyResponse, 'can’t be read'],
    ] as const
    for (const [isReceived, responseText, reason] of attempts) {
      const fetchSpy = vi.spyOn(window, 'fetch').mockImplementation(async (...request) => {
        const isEdit = String(request[0]).includes('applyEdits')
        const response = !isEdit || isReceived ? await fetch(...request) : null
        if (isEdit && !responseText) throw new TypeError('The connection was lost.')
        return isEdit ? new Response(responseText) : response!
      })
      await expect(layer.applyEdits([newLamp])).rejects.toThrow(reason)
      fetchSpy.mockRestore()
    }
    const [first, OBJECTID, ...more] = await findIds()
    expect([first, more]).toEqual([oldLamp.attributes['OBJECTID'], []])
    // Someone has edited the feature in the meantime.
    const change = { OBJECTID, DESCRIPTION: `${DESCRIPTION} is lit` }
    await otherLayer.applyEdits(null, [new Graphic(null, null, change)])
    await layer.applyEdits([newLamp])
    expect([newLamp.attributes['OBJECTID'], await findIds()]).toEqual([OBJECTID, [first, OBJECTID]])
    await otherLayer.applyEdits(null, null, [oldLamp, newLamp])
  },
)

it('saves attachments and related records of a feature', async () => {
  const layer = await open()
  const { adds } = await layer.applyEdits([new Graphic(location, null, { KIND: 2 })])
  const { objectId } = adds[0]!
  const form = new FormData()
  form.append('attachment', new File(['A lamp.'], 'lamp.txt', { type: 'text/plain' }))
  const { attachmentId } = await layer.addAttachment(objectId, form)
  const [info] = await layer.queryAttachmentInfos(objectId)
  expect(info).toMatchObject({ id: attachmentId, objectId, name: 'lamp.txt', size: 7 })
  expect(await (await fetch(info!.url)).text()).toBe('A lamp.')
  const results = await layer.deleteAttachments(objectId, [attachmentId, 999_999])
  expect(results.map(({ success }) => success)).toEqual([true, false])
  await expect(layer.addAttachment(999_999, form)).rejects.toThrow(/record/)

  const comments = new FeatureLayer(layer.url!.replace(/0$/, '1'))
  const comment = new Graphic(null, null, { REQUEST_ID: objectId, COMMENT: 'Seen.' })
  await new Promise((resolve) => comments.once('load', resolve))
  expect((await comments.applyEdits([comment])).adds[0]!.error).toBeNull()
  const query = new RelationshipQuery()
  Object.assign(query, { objectIds: [objectId], relationshipId: 0, outFields: ['*'] })
  const related = await layer.queryRelatedFeatures(query)
  expect(related[objectId]!.features[0]!.attributes['COMMENT']).toBe('Seen.')
})
