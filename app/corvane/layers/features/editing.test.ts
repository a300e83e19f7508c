import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest'
import Point from '../../geometry/Point'
import Graphic from '../../graphic'
import CorvaneMap from '../../map'
import RelationshipQuery from '../../tasks/RelationshipQuery'
import FeatureLayer from '../FeatureLayer'
import OpenStreetMapLayer from '../OpenStreetMapLayer'
import whenLoaded from '../whenLoaded'
import type { EditResults } from './edits'

const requests = '/demo/server/rest/services/CitizenRequests/FeatureServer/0'
const place = new Point(20, -60, 4326)
let map: CorvaneMap
beforeEach(() => {
  const box = document.createElement('div')
  box.style.cssText = 'width: 400px; height: 300px'
  document.body.append(box)
  map = new CorvaneMap(box, { center: place, zoom: 12 })
  map.addLayer(new OpenStreetMapLayer({ tileServers: ['data:image/png;base64,'] }))
})
afterEach(() => {
  vi.restoreAllMocks()
  map.destroy()
  map.container.remove()
})

async function open(address = requests, resourceInfo?: string) {
  const layer = new FeatureLayer(inject('services') + address, { resourceInfo })
  const updated = new Promise((resolve) => layer.once('update-end', resolve))
  map.addLayer(layer)
  await updated
  return layer
}

it('shows features that were saved, and reverts edits that failed', async () => {
  const layer = await open()
  expect(layer.getEditCapabilities()).toEqual({ canCreate: true, canUpdate: true, canDelete: true })
  const told: EditResults[] = []
  layer.on('edits-complete', (results) => told.push(results))
  const made = ['one', 'two'].map(
    (text) => new Graphic(place, null, { KIND: 1, STATUS: 'new', PRIORITY: 2, DESCRIPTION: text }),
  )
  const { adds } = await layer.applyEdits(made)
  expect(adds.map(({ success }) => success)).toEqual([true, true])
  const ids = made.map(({ attributes }) => attributes[layer.objectIdField] as number)
  expect(ids).toEqual(adds.map(({ objectId }) => objectId))
  expect(made.every((graphic) => layer.graphics.includes(graphic))).toBe(true)

  // If one feature can't be saved, none is, and all edits are reverted.
  const chosen = await layer.selectFeatures({ objectIds: ids })
  expect(chosen).toEqual(made)
  const [one, two] = chosen as [Graphic, Graphic]
  one.attributes['STATUS'] = 'done'
  two.attributes['PRIORITY'] = 99
  two.setGeometry(new Point(21, -60, 4326))
  const failed = await layer.applyEdits(null, [one, two])
  expect(failed.updates.map(({ objectId, success, error }) => [objectId, success, !!error?.message])).toEqual(
    ids.map((id) => [id, false, true]),
  )
  expect([one.attributes['STATUS'], two.attributes['PRIORITY']]).toEqual(['new', 2])
  expect(map.toScreen(two.geometry as Point)).toEqual(map.toScreen(place))

  one.attributes['STATUS'] = 'done'
  await layer.applyEdits(null, [one])
  layer.clearSelection()
  layer.refresh()
  await new Promise((resolve) => layer.once('update-end', resolve))
  expect(layer.getFeature(ids[0]!)).toBe(one)
  expect(one.attributes['STATUS']).toBe('done')
  expect(layer.getEditSummary(one)).toMatch(/^Created .*\. Edited .*\.$/)

  const { deletes } = await layer.applyEdits(null, null, made)
  expect(deletes.every(({ success }) => success)).toBe(true)
  expect(made.some((graphic) => layer.graphics.includes(graphic))).toBe(false)
  expect(await layer.queryCount({ objectIds: ids })).toBe(0)
  expect(told.map((results) => results.updates.length)).toEqual([0, 2, 1, 0])
})

it('reports a failure for every feature if the whole request failed', async () => {
  const description = (await open())._json
  const layer = new FeatureLayer(`${inject('services')}/switch/status:503${requests}`, {
    resourceInfo: description,
    mode: FeatureLayer.MODE_SELECTION,
  })
  map.addLayer(layer)
  const told = new Promise<EditResults>((resolve) => layer.once('edits-complete', resolve))
  const made = new Graphic(place, null, { KIND: 1 })
  const gone = new Graphic(place, null, { OBJECTID: 7 })
  await expect(layer.applyEdits([made], null, [gone])).rejects.toThrow()
  const { adds, deletes } = await told
  expect([...adds, ...deletes].map(({ objectId, success }) => [objectId, success])).toEqual([
    [-1, false],
    [7, false],
  ])
  expect(layer.graphics).toEqual([])
})

/** A response that doesn't mention the feature that was sent. */
const saysNothing = '{"addResults": []}'

it.each([true, false])(
  'finds the feature that was saved although the response got lost, not an older one like it (with global IDs: %s)',
  async (hasIds) => {
    const others = await open()
    const DESCRIPTION = `Lamp ${Math.random()}`
    const lamp = () => new Graphic(place, null, { KIND: 1, DESCRIPTION, PRIORITY: 2 })
    const older = lamp()
    await others.applyEdits([older])
    // This layer has read no features, and its filter hides all of them.
    const layer = new FeatureLayer(others.url!, {
      resourceInfo: JSON.stringify({ ...JSON.parse(others._json), supportsApplyEditsWithGlobalIds: hasIds }),
      mode: FeatureLayer.MODE_SELECTION,
      definitionExpression: 'PRIORITY > 4',
    })
    await whenLoaded(layer)
    const idsOf = async () => {
      const ids = await others.queryIds({ where: `DESCRIPTION LIKE '${DESCRIPTION}%'` })
      return ids.map(Number).sort((one, other) => one - other)
    }
    vi.spyOn(console, 'error').mockReturnValue()
    const own = lamp()
    const { fetch } = window
    const tries = [
      [false, null, 'reached'],
      [true, saysNothing, 'can’t be read'],
    ] as const
    for (const [arrives, answers, reason] of tries) {
      const line = vi.spyOn(window, 'fetch').mockImplementation(async (...request) => {
        const isEdit = String(request[0]).includes('applyEdits')
        const answer = !isEdit || arrives ? await fetch(...request) : null
        if (isEdit && !answers) throw new TypeError('The connection was lost.')
        return isEdit ? new Response(answers) : answer!
      })
      await expect(layer.applyEdits([own])).rejects.toThrow(reason)
      line.mockRestore()
    }
    const [first, OBJECTID, ...more] = await idsOf()
    expect([first, more]).toEqual([older.attributes['OBJECTID'], []])
    // Someone has edited the feature in the meantime.
    const change = { OBJECTID, DESCRIPTION: `${DESCRIPTION} is lit` }
    await others.applyEdits(null, [new Graphic(null, null, change)])
    await layer.applyEdits([own])
    expect([own.attributes['OBJECTID'], await idsOf()]).toEqual([OBJECTID, [first, OBJECTID]])
    await others.applyEdits(null, null, [older, own])
  },
)

it('saves attachments and related records of a feature', async () => {
  const layer = await open()
  const { adds } = await layer.applyEdits([new Graphic(place, null, { KIND: 2 })])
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
  const written = new Graphic(null, null, { REQUEST_ID: objectId, COMMENT: 'Seen.' })
  await new Promise((resolve) => comments.once('load', resolve))
  expect((await comments.applyEdits([written])).adds[0]!.error).toBeNull()
  const query = new RelationshipQuery()
  Object.assign(query, { objectIds: [objectId], relationshipId: 0, outFields: ['*'] })
  const related = await layer.queryRelatedFeatures(query)
  expect(related[objectId]!.features[0]!.attributes['COMMENT']).toBe('Seen.')
})
