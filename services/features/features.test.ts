import { randomUUID } from 'node:crypto'
import { expect, inject, test } from 'vitest'

const server = inject('services')
const { publisher } = inject('accounts')
const requestsUrl = `${server}/demo/server/rest/services/CitizenRequests/FeatureServer/0`
const projects = `${server}/server/rest/services/CityProjects/FeatureServer/1`

// biome-ignore lint/suspicious/noExplicitAny: the tests check the contents themselves
type Json = Record<string, any>

async function post(url: string, parameters: Record<string, unknown> | FormData): Promise<Json> {
  const entries = Object.entries(parameters).map(([name, value]): [string, string] => [
    name,
    typeof value === 'string' ? value : JSON.stringify(value),
  ])
  const body = parameters instanceof FormData ? parameters : new URLSearchParams(entries)
  return (await fetch(url, { method: 'POST', body })).json() as Promise<Json>
}

async function read(layer: string, objectId: number): Promise<Json | undefined> {
  const { features } = await post(`${layer}/query`, {
    objectIds: String(objectId),
    outFields: '*',
    outSR: '4326',
  })
  return features[0]
}

const point = { x: -96.7, y: 40.81, spatialReference: { wkid: 4326 } }

test('a record can be added, changed, and deleted, and stores who edited it', async () => {
  const { token } = await post(`${server}/portal/sharing/rest/generateToken`, { ...publisher })
  const text = `Lamp "7" at O'Brien's – aus; '); DROP TABLE requests`
  const added = await post(`${requestsUrl}/applyEdits`, {
    adds: [{ attributes: { kind: 2, DESCRIPTION: text, REPORTED: 1_700_000_000_123 }, geometry: point }],
    token,
  })
  const [{ objectId, globalId, success }] = added.addResults
  expect(success).toBe(true)
  const before = await read(requestsUrl, objectId)
  expect(before?.attributes).toMatchObject({
    GLOBALID: globalId,
    KIND: 2,
    STATUS: 'new',
    DESCRIPTION: text,
    REPORTED: 1_700_000_000_123,
    CREATED_BY: publisher.username,
    EDITED_BY: publisher.username,
  })
  expect(before?.geometry.x).toBeCloseTo(point.x, 6)

  const changes = { OBJECTID: objectId, STATUS: 'done', CREATED_BY: 'somebody else', PRIORITY: null }
  // The program that sends this doesn't know the location.
  const updates = [{ attributes: changes, geometry: { x: null, y: null } }]
  const updated = await post(`${requestsUrl}/applyEdits`, { updates })
  expect(updated.updateResults).toEqual([{ objectId, globalId, success: true }])
  const after = await read(requestsUrl, objectId)
  expect(after?.attributes).toMatchObject({
    STATUS: 'done',
    KIND: 2,
    CREATED_BY: publisher.username,
    EDITED_BY: null,
  })
  expect(after?.geometry).toEqual(before?.geometry)

  // The stored type determines which values are allowed.
  const change = (attributes: object) =>
    post(`${requestsUrl}/applyEdits`, { updates: [{ attributes: { OBJECTID: objectId, ...attributes } }] })
  await change({ KIND: 4 })
  expect((await change({ STATUS: 'assigned' })).updateResults).toMatchObject([{ success: false }])

  const deleted = await post(`${requestsUrl}/applyEdits`, { deletes: String(objectId) })
  expect(deleted.deleteResults[0].success).toBe(true)
  expect(await read(requestsUrl, objectId)).toBeUndefined()
})

test('a single failure undoes the whole edit, unless the caller wants to keep the rest', async () => {
  const invalidFeatures: [string, object][] = [
    ['an unknown code', { attributes: { KIND: 9 }, geometry: point }],
    ['a code of another type', { attributes: { KIND: 4, STATUS: 'assigned' }, geometry: point }],
    ['a value out of range', { attributes: { PRIORITY: 6 }, geometry: point }],
    ['text that is too long', { attributes: { REPORTED_BY: 'x'.repeat(81) }, geometry: point }],
    ['a missing value', { attributes: { KIND: null }, geometry: point }],
    ['text instead of a number', { attributes: { PRIORITY: 'high' }, geometry: point }],
    ['an unknown field', { attributes: { COLOR: 'red' }, geometry: point }],
    ['a point outside the world', { geometry: { x: 1e17, y: 0, spatialReference: { wkid: 102100 } } }],
    [
      'a point outside its coordinate system',
      { geometry: { x: 1e300, y: 0, spatialReference: { wkid: 4326 } } },
    ],
    [
      'a line',
      {
        attributes: {},
        geometry: {
          paths: [
            [
              [0, 0],
              [1, 1],
            ],
          ],
        },
      },
    ],
  ]
  const description = `test ${Math.random()}`
  const validFeature = { attributes: { DESCRIPTION: description }, geometry: point }
  const edit = {
    adds: [validFeature, ...invalidFeatures.map(([, feature]) => feature)],
    updates: [{ attributes: { OBJECTID: 987_654 } }],
  }
  const count = async () =>
    (await post(`${requestsUrl}/query`, { where: `DESCRIPTION = '${description}'`, returnCountOnly: 'true' }))
      .count

  const atomic = await post(`${requestsUrl}/applyEdits`, edit)
  for (const result of [...atomic.addResults, ...atomic.updateResults]) {
    expect(result).toMatchObject({ success: false, error: { message: expect.any(String) } })
  }
  expect(await count()).toBe(0)

  const independent = await post(`${requestsUrl}/applyEdits`, { ...edit, rollbackOnFailure: 'false' })
  expect(independent.addResults[0].success).toBe(true)
  for (const [index, [name]] of invalidFeatures.entries())
    expect(independent.addResults[index + 1].success, name).toBe(false)
  expect(await count()).toBe(1)
  await post(`${requestsUrl}/applyEdits`, { deletes: [independent.addResults[0].objectId] })
})

test('changing a record while someone else deletes it reports that it is gone', async () => {
  const adds = Array(20).fill({ geometry: point })
  const { addResults } = await post(`${requestsUrl}/applyEdits`, { adds })
  const reasons = await Promise.all(
    addResults.map(async ({ objectId: OBJECTID }: Json) => {
      const deleting = post(`${requestsUrl}/applyEdits`, { deletes: [OBJECTID] })
      const updates = [{ attributes: { OBJECTID, PRIORITY: 1 } }]
      const [{ error }] = (await post(`${requestsUrl}/applyEdits`, { updates })).updateResults
      await deleting
      return error?.code ?? 404
    }),
  )
  expect(new Set(reasons)).toEqual(new Set([404]))
})

test('a large edit takes effect all at once or not at all', async () => {
  const description = `test ${Math.random()}`
  const count = async () =>
    (await post(`${requestsUrl}/query`, { where: `DESCRIPTION = '${description}'`, returnCountOnly: 'true' }))
      .count
  const [existing] = (await post(`${requestsUrl}/applyEdits`, { adds: [{ geometry: point }] })).addResults
  const adds = Array.from({ length: 6500 }, (_, index) => ({
    attributes: { DESCRIPTION: description, GLOBALID: index === 4100 ? existing.globalId : undefined },
    geometry: point,
  }))
  const failed = await post(`${requestsUrl}/applyEdits`, { adds, useGlobalIds: 'true' })
  const reasons = failed.addResults.map(({ error }: Json) => error.message)
  expect(new Set(reasons.toSpliced(4100, 1))).toEqual(new Set([expect.stringContaining('another record')]))
  expect(reasons[4100]).not.toContain('another record')

  const counts = new Set([await count()])
  let isSaving = true
  const saving = post(`${requestsUrl}/applyEdits`, { adds }).finally(() => (isSaving = false))
  while (isSaving) counts.add(await count())
  const ids = (await saving).addResults.map(({ objectId }: Json) => objectId)
  expect([...counts.add(await count())]).toEqual([0, 6500])

  const [first, ...others] = [...ids, existing.objectId]
  const updates = [{ PRIORITY: 1 }, { STATUS: 'done' }].flatMap((attributes) =>
    ids.map((OBJECTID: number) => ({ attributes: { OBJECTID, ...attributes } })),
  )
  const { updateResults } = await post(`${requestsUrl}/applyEdits`, { updates, deletes: String(others) })
  expect(updateResults.every(({ success }: Json) => success)).toBe(true)
  expect(await count()).toBe(1)
  expect((await read(requestsUrl, first))?.attributes).toMatchObject({ PRIORITY: 1, STATUS: 'done' })
  await post(`${requestsUrl}/applyEdits`, { deletes: [first] })
})

test('a deleted record can be added again with its global ID', async () => {
  const square = {
    rings: [
      [
        [0, 0],
        [0, 100],
        [100, 100],
        [100, 0],
        [0, 0],
      ],
    ],
  }
  const attributes = { NAME: 'Test', GLOBALID: '{0A1B2C3D-0000-4000-8000-00000000ABCD}' }
  const edit = (parameters: object) => post(`${projects}/applyEdits`, { useGlobalIds: 'true', ...parameters })
  for (let round = 0; round < 2; round++) {
    const { addResults } = await edit({ adds: [{ attributes, geometry: square }] })
    expect(addResults).toMatchObject([{ globalId: attributes.GLOBALID, success: true }])
    const again = await edit({ adds: [{ attributes, geometry: square }] })
    expect(again).toMatchObject({ addResults: [{ success: false, error: { code: 409 } }] })
    const { deleteResults } = await edit({ deletes: [attributes.GLOBALID] })
    expect(deleteResults).toMatchObject([{ globalId: attributes.GLOBALID, success: true }])
  }
})

test("an area whose parts lack each other's vertices is saved, whatever else is in the edit", async () => {
  const rings = JSON.parse(`[[[0,0],[2.45,0.78],[2.56,0.78],[6.23,2],[7.35,2.34],[0,13.25],[0,0]],
    [[0,0],[7.35,2.34],[13.25,0],[0,0]]]`)
  // Sides that are straight in another coordinate system aren't quite straight in ours.
  const bent = JSON.parse(`[[[562262.63,5761426.55],[562378.3,5760672.21],[562275.55,5761320.72]],
    [[562262.63,5761426.55],[562275.55,5761320.72],[562273.52,5761337.35],[562263.9,5761416.11],[562263.67,5761418.04]]]`)
  const shapes = [{ rings }, { rings: rings.slice(1) }, { rings: bent, spatialReference: { wkid: 32633 } }]
  const adds = shapes.map((geometry) => ({ attributes: { NAME: 'Test' }, geometry }))
  const { addResults } = await post(`${projects}/applyEdits`, { adds })
  expect(addResults).toMatchObject(adds.map(() => ({ success: true })))
  const objectIds = addResults.map(({ objectId }: Json) => objectId).join()
  const { features } = await post(`${projects}/query`, { objectIds, outSR: '102100' })
  const corners = features.map(({ geometry }: Json) => new Set(geometry.rings[0].map(String)))
  expect(corners.slice(0, 2)).toEqual([
    new Set(['0,0', '0,13.25', '7.35,2.34', '13.25,0']),
    new Set(['0,0', '7.35,2.34', '13.25,0']),
  ])
  await post(`${projects}/applyEdits`, { deletes: objectIds })
})

test('attachments are stored with their record', async () => {
  const { addResults } = await post(`${requestsUrl}/applyEdits`, {
    adds: [{ attributes: {}, geometry: point }],
  })
  const record = `${requestsUrl}/${addResults[0].objectId}`
  const form = (name: string, type: string, content: string) => {
    const data = new FormData()
    data.append('f', 'json')
    data.append('attachment', new Blob([content], { type }), name)
    return data
  }
  const { addAttachmentResult } = await post(
    `${record}/addAttachment`,
    form('Übersicht 1.txt', 'text/plain', 'one'),
  )
  const id = addAttachmentResult.objectId
  const { attachmentInfos } = await post(`${record}/attachments`, {})
  expect(attachmentInfos).toEqual([{ id, name: 'Übersicht 1.txt', contentType: 'text/plain', size: 3 }])
  expect(await (await fetch(`${record}/attachments/${id}`)).text()).toBe('one')

  for (const [type, isShown] of [
    ['text/html', false],
    ['application/json', false],
    ['audio/json', false],
    ['video/quicktime', true],
  ] as const) {
    const other = form('other', type, '<script>alert(1)</script>')
    other.append('attachmentId', String(id))
    await post(`${record}/updateAttachment`, other)
    const { headers } = await fetch(`${record}/attachments/${id}`)
    expect(headers.get('content-type')).toBe(isShown ? type : 'application/octet-stream')
    expect(headers.get('content-disposition')).toMatch(isShown ? /^inline/ : /^attachment/)
  }

  const { deleteAttachmentResults } = await post(`${record}/deleteAttachments`, {
    attachmentIds: `${id},987654`,
  })
  expect(deleteAttachmentResults.map(({ success }: Json) => success)).toEqual([true, false])
  await post(`${requestsUrl}/applyEdits`, { deletes: [addResults[0].objectId] })
  expect(await post(`${record}/addAttachment`, form('a', 'text/plain', ''))).toMatchObject({
    error: { code: 404 },
  })
})

test('a file that the browser sends again after the connection broke is stored only once', async () => {
  const { addResults } = await post(`${requestsUrl}/applyEdits`, {
    adds: [{ attributes: {}, geometry: point }],
  })
  const record = `${requestsUrl}/${addResults[0].objectId}`
  for (const idempotencyKey of [randomUUID(), randomUUID()]) {
    const form = new FormData()
    form.append('attachment', new Blob(['one']), 'one.txt')
    form.append('idempotencyKey', idempotencyKey)
    const response = await post(`${record}/addAttachment`, form)
    expect(response).toMatchObject({ addAttachmentResult: { success: true } })
    expect(await post(`${record}/addAttachment`, form)).toEqual(response)
  }
  expect((await post(`${record}/attachments`, {})).attachmentInfos).toHaveLength(2)
  await post(`${requestsUrl}/applyEdits`, { deletes: [addResults[0].objectId] })
})

test('if several users replace an attachment at the same time, its name and content still match', async () => {
  const { addResults } = await post(`${requestsUrl}/applyEdits`, {
    adds: [{ attributes: {}, geometry: point }],
  })
  const record = `${requestsUrl}/${addResults[0].objectId}`
  const form = (name: string, id?: number) => {
    const data = new FormData()
    data.append('attachment', new Blob([name.repeat(100_000)]), name)
    if (id) data.append('attachmentId', String(id))
    return data
  }
  const { addAttachmentResult } = await post(`${record}/addAttachment`, form('first'))
  const id: number = addAttachmentResult.objectId
  for (let round = 0; round < 8; round++) {
    const names = ['a', 'bc', 'def', 'ghij']
    const responses = await Promise.all(
      names.map((name) => post(`${record}/updateAttachment`, form(name, id))),
    )
    for (const response of responses) expect(response.updateAttachmentResult).toMatchObject({ success: true })
    const [{ name }] = (await post(`${record}/attachments`, {})).attachmentInfos
    const content = await (await fetch(`${record}/attachments/${id}`)).text()
    expect(content === name.repeat(100_000), name).toBe(true)
  }
  await post(`${requestsUrl}/applyEdits`, { deletes: [addResults[0].objectId] })
})

test("adding something that isn't a feature is refused", async () => {
  for (const invalidFeature of [
    [],
    {},
    null,
    'x',
    { attributes: [] },
    { attributes: null },
    { geometry: 1 },
  ]) {
    const response = await post(`${requestsUrl}/applyEdits`, { adds: [invalidFeature] })
    expect(response, JSON.stringify(invalidFeature)).toMatchObject({ error: { code: 400 } })
  }
})

test('only editable layers can be edited, and only with POST', async () => {
  const adds = [{ attributes: { NAME: 'Atlantis' } }]
  const countries = `${server}/server/rest/services/World/FeatureServer/2/applyEdits`
  expect(await post(countries, { adds })).toMatchObject({ error: { code: 403 } })
  const link = await fetch(`${requestsUrl}/applyEdits?deletes=1`)
  expect(await link.json()).toMatchObject({ error: { code: 405 } })
})

test('a service can let only creators change their records, or only accept new records', async () => {
  const [ownRequests, newRequests] = ['OwnRequests', 'NewRequests'].map(
    (name) => `${server}/demo/server/rest/services/${name}/FeatureServer/0`,
  )
  const { token } = await post(`${server}/portal/sharing/rest/generateToken`, { ...publisher })
  const adds = [{ attributes: { KIND: 1 }, geometry: point }]
  const [{ objectId }] = (await post(`${ownRequests}/applyEdits`, { adds, token })).addResults
  const change = { updates: [{ attributes: { OBJECTID: objectId, STATUS: 'done' } }] }
  const refused = [{ success: false, error: { code: 403 } }]

  expect(await post(`${ownRequests}/applyEdits`, change)).toMatchObject({ updateResults: refused })
  expect(await post(`${ownRequests}/${objectId}/deleteAttachments`, { attachmentIds: '1' })).toMatchObject({
    error: { code: 403 },
  })
  expect(await post(`${ownRequests}/applyEdits`, { ...change, token })).toMatchObject({
    updateResults: [{ success: true }],
  })
  expect((await post(newRequests, {})).capabilities).toBe('Query,Create,Editing')
  expect(await post(`${newRequests}/applyEdits`, { deletes: String(objectId), token })).toMatchObject({
    deleteResults: refused,
  })
  const attachmentForm = (attachmentId = '') => {
    const form = new FormData()
    form.set('attachment', new Blob(['x']), 'lamp.txt')
    form.set('attachmentId', attachmentId)
    return form
  }
  const { addAttachmentResult } = await post(`${newRequests}/${objectId}/addAttachment`, attachmentForm())
  const attachmentId = String(addAttachmentResult.objectId)
  for (const response of [
    await post(`${newRequests}/${objectId}/updateAttachment`, attachmentForm(attachmentId)),
    await post(`${newRequests}/${objectId}/deleteAttachments`, { attachmentIds: attachmentId }),
  ])
    expect(response).toMatchObject({ error: { code: 403 } })
  expect(await post(`${ownRequests}/applyEdits`, { deletes: String(objectId), token })).toMatchObject({
    deleteResults: [{ success: true }],
  })
})
