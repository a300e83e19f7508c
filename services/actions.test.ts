import { afterAll, beforeAll, expect, inject, test } from 'vitest'

const root = inject('services')
const { publisher } = inject('accounts')
const portal = `${root}/portal/sharing/rest`
const content = `${portal}/content/users/${publisher.username}`
const services = `${root}/server/rest/services`
const requestsUrl = `${root}/demo/server/rest/services/CitizenRequests/FeatureServer/0`
const review = `${services}/DataReview/MapServer/exts/Vettra`
const otherOrigin = 'https://elsewhere.example'
/** Marks the data of this test. */
const title = `Untouched ${Math.random()}`
const point = { x: -96.7, y: 40.81, spatialReference: { wkid: 4326 } }
const features = JSON.stringify({ features: [{ geometry: point }] })
const file = new File(['NAME,LAT,LON\nHall,40.8,-96.7'], 'places.csv', { type: 'text/csv' })

// biome-ignore lint/suspicious/noExplicitAny: responses have many shapes, and the tests check their contents
type Json = any
type Fields = Record<string, string | File>

let token = ''
/** The IDs of what exists before the tests. */
let [item, record, attachment, job] = ['', '', '', '']

async function post(url: string, fields: Fields, headers?: Record<string, string>): Promise<Json> {
  const body = new FormData()
  for (const [name, value] of Object.entries({ f: 'json', token, ...fields })) body.set(name, value)
  return (await fetch(url, { method: 'POST', body, headers })).json()
}

function addParameters(url: string, fields: Fields): string {
  const texts = Object.entries(fields).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  )
  return `${url}?${new URLSearchParams(texts)}`
}

beforeAll(async () => {
  token = (await post(`${portal}/generateToken`, { ...publisher })).token
  item = (await post(`${content}/addItem`, { title, type: 'Web Map', text: '{}' })).id
  const adds = JSON.stringify([{ attributes: { DESCRIPTION: title }, geometry: point }])
  record = String((await post(`${requestsUrl}/applyEdits`, { adds })).addResults[0].objectId)
  const { addAttachmentResult } = await post(`${requestsUrl}/${record}/addAttachment`, { attachment: file })
  attachment = String(addAttachmentResult.objectId)
  job = (await post(`${services}/Planning/Reports/GPServer/CheckSpacing/submitJob`, {})).jobId
})

afterAll(async () => {
  const { results } = await post(`${portal}/search`, { q: `title:"${title}"` })
  for (const { id } of results) await post(`${content}/items/${id}/delete`, {})
  const { objectIds } = await post(`${requestsUrl}/query`, {
    where: `DESCRIPTION = '${title}'`,
    returnIdsOnly: 'true',
  })
  await post(`${requestsUrl}/applyEdits`, { deletes: objectIds.join() })
})

/** Everything that a link or a page from another site could do with the rights of the user who opens it. */
const actions: Record<string, () => [url: string, fields: Fields, expected: object]> = {
  'add an item': () => [`${content}/addItem`, { title, type: 'Web Map' }, { success: true }],
  'change an item': () => [`${content}/items/${item}/update`, { snippet: 'x' }, { success: true }],
  'share an item': () => [`${content}/items/${item}/share`, { everyone: 'true' }, { notSharedWith: [] }],
  'stop sharing an item': () => [
    `${content}/items/${item}/unshare`,
    { groups: 'planning' },
    { notUnsharedFrom: [] },
  ],
  'delete an item': () => [`${content}/items/${item}/delete`, {}, { success: true }],
  'convert a file to features': () => [
    `${portal}/content/features/generate`,
    { file, filetype: 'csv' },
    { featureCollection: {} },
  ],
  'exchange a sign-in code': () => [`${portal}/oauth2/token`, { grant_type: 'x' }, { error: { code: 400 } }],
  'add a record': () => [
    `${requestsUrl}/applyEdits`,
    { adds: JSON.stringify([{ attributes: { DESCRIPTION: title }, geometry: point }]) },
    { addResults: [{ success: true }] },
  ],
  'add an attachment': () => [
    `${requestsUrl}/${record}/addAttachment`,
    { attachment: file },
    { addAttachmentResult: { success: true } },
  ],
  'replace an attachment': () => [
    `${requestsUrl}/${record}/updateAttachment`,
    { attachmentId: attachment, attachment: file },
    { updateAttachmentResult: { success: true } },
  ],
  'delete an attachment': () => [
    `${requestsUrl}/${record}/deleteAttachments`,
    { attachmentIds: attachment },
    { deleteAttachmentResults: [{ success: true }] },
  ],
  'delete a record': () => [
    `${requestsUrl}/applyEdits`,
    { deletes: record },
    { deleteResults: [{ success: true }] },
  ],
  'start a review session': () => [
    `${review}/Utilities/createReviewerSession`,
    { sessionName: title },
    { sessionAttributes: { sessionName: title } },
  ],
  // Without a location, so that the counts of reports in other tests don't change.
  'report an error': () => [`${review}/ReviewerResults/writeResult`, {}, { result: 'error' }],
  "report a feature's error": () => [
    `${review}/ReviewerResults/writeFeatureAsResult`,
    {},
    { result: 'error' },
  ],
  'change the status of reports': () => [
    `${review}/ReviewerResults/updateLifecycleStatus`,
    {
      lifecycleStatus: '2',
      filtersArray: JSON.stringify({
        filtersArray: [{ singleAttributeFilter: [{ fieldName: 'notes', fieldValue: 'nobody wrote this' }] }],
      }),
    },
    { updateResults: [] },
  ],
  'upload a file': () => [
    `${services}/Planning/Reports/GPServer/uploads/upload`,
    { file },
    { success: true },
  ],
  'submit a job': () => [
    `${services}/Planning/Nearby/GPServer/FindBuildings/submitJob`,
    { Places: features },
    { jobStatus: expect.any(String) },
  ],
  'end a job': () => [
    `${services}/Planning/Reports/GPServer/CheckSpacing/jobs/${job}/cancel`,
    {},
    { jobId: job },
  ],
  'print a map': () => [
    `${services}/Utilities/PrintingTools/GPServer/Export%20Web%20Map%20Task/execute`,
    { Web_Map_as_JSON: '{}', Layout_Template: 'MAP_ONLY' },
    // The request was accepted, and only failed because the map is empty.
    { error: { code: 400 } },
  ],
  'save the result of an analysis': () => [
    `${services}/Utilities/Analysis/GPServer/CreateBuffers/execute`,
    { inputLayer: features, distances: '[1]', outputName: title },
    { results: [{ value: { itemId: expect.any(String) } }] },
  ],
}

const names = Object.keys(actions)

test.each(names)('neither a link nor another site can %s', async (name) => {
  const [url, fields] = actions[name]()
  const response = await fetch(addParameters(url, { f: 'json', token, ...fields }))
  expect(await response.json()).toMatchObject({ error: { code: 405 } })
  expect(await post(url, fields, { origin: otherOrigin })).toMatchObject({ error: { code: 403 } })
  expect(await post(url, fields, { origin: 'null' })).toMatchObject({ error: { code: 403 } })
})

test('an empty form changes nothing, whatever parameters are in its URL', async () => {
  for (const name of names) {
    const [url, fields] = actions[name]()
    // The path of another operation may end up in a parameter.
    for (const name of ['x', 'f', 'token'])
      await post(addParameters(url, { ...fields, [name]: '/query' }), {})
  }
  const found = await post(`${portal}/search`, { q: `title:"${title}"` })
  expect(found.results).toMatchObject([{ id: item, access: 'private', snippet: '' }])
  const where = `DESCRIPTION = '${title}'`
  expect(await post(`${requestsUrl}/query`, { where, returnIdsOnly: 'true' })).toMatchObject({
    objectIds: [Number(record)],
  })
  expect(await post(`${requestsUrl}/${record}/attachments`, {})).toMatchObject({
    attachmentInfos: [{ id: Number(attachment) }],
  })
  const running = await post(`${services}/Planning/Reports/GPServer/CheckSpacing/jobs/${job}`, {})
  expect(running.jobStatus).toMatch(/Submitted|Executing/)
})

test("the services' own pages can do everything that links and other sites can't", async () => {
  // Delete and cancel last.
  const isDestructive = (name: string) => /^delete|^end/.test(name)
  for (const name of [...names].sort((a, b) => Number(isDestructive(a)) - Number(isDestructive(b)))) {
    const [url, fields, expected] = actions[name]()
    expect(await post(url, fields, { origin: root }), name).toMatchObject(expected)
  }
})

test("other sites can't sign users in or out, and passwords in URLs are refused", async () => {
  const credentials = {
    client_id: 'mapping-application',
    response_type: 'token',
    redirect_uri: `${root}/kesto/oauth-callback.html`,
    action: 'signin',
    ...publisher,
  }
  for (const [operation, form] of Object.entries({ authorize: credentials, signout: {} })) {
    const body = new URLSearchParams(form)
    const send = (origin: string) =>
      fetch(`${portal}/oauth2/${operation}`, {
        method: 'POST',
        body,
        headers: { origin },
        redirect: 'manual',
      })
    expect((await send(otherOrigin)).headers.get('set-cookie')).toBeNull()
    expect((await send(root)).headers.get('set-cookie')).toMatch(/^portal_user_\d+=/)
  }
  expect((await fetch(`${portal}/oauth2/signout`)).headers.get('set-cookie')).toBeNull()
  const url = addParameters(`${portal}/generateToken`, { ...publisher })
  for (const method of ['GET', 'POST'])
    expect(await (await fetch(url, { method })).json()).toMatchObject({ error: { code: 400 } })
})

test('a page of the same origin is trusted even if a proxy hides the original URL', async () => {
  const fields = { adds: '[]' }
  const applyEditsFrom = (site: string) =>
    post(`${requestsUrl}/applyEdits`, fields, { origin: otherOrigin, 'sec-fetch-site': site })
  expect(await applyEditsFrom('same-origin')).toMatchObject({ addResults: [] })
  expect(await applyEditsFrom('same-site')).toMatchObject({ error: { code: 403 } })
})

test('any site can send read-only requests, with the parameters in the URL', async () => {
  const headers = { origin: otherOrigin }
  const task = `${services}/Planning/Nearby/GPServer/FindBuildings/execute`
  for (const url of [
    addParameters(`${requestsUrl}/query`, { where: '1=0' }),
    addParameters(task, { Places: features }),
  ]) {
    const response = await fetch(url, { headers })
    expect(await response.json()).not.toHaveProperty('error')
    expect(response.headers.get('access-control-allow-origin')).toBe('*')
  }
  expect(await post(`${requestsUrl}/query`, { where: '1=0' }, headers)).toMatchObject({ features: [] })
})
