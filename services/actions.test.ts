import { afterAll, beforeAll, expect, inject, test } from 'vitest'

const root = inject('services')
const { publisher } = inject('accounts')
const portal = `${root}/portal/sharing/rest`
const content = `${portal}/content/users/${publisher.username}`
const services = `${root}/server/rest/services`
const requests = `${root}/demo/server/rest/services/CitizenRequests/FeatureServer/0`
const review = `${services}/DataReview/MapServer/exts/Vettra`
const elsewhere = 'https://elsewhere.example'
/** Marks the data of this test. */
const title = `Untouched ${Math.random()}`
const place = { x: -96.7, y: 40.81, spatialReference: { wkid: 4326 } }
const features = JSON.stringify({ features: [{ geometry: place }] })
const file = new File(['NAME,LAT,LON\nHall,40.8,-96.7'], 'places.csv', { type: 'text/csv' })

// biome-ignore lint/suspicious/noExplicitAny: responses have many shapes, and the tests check their contents
type Answer = any
type Fields = Record<string, string | File>

let token = ''
/** The IDs of what exists before the tests. */
let [item, record, attachment, job] = ['', '', '', '']

async function post(address: string, fields: Fields, headers?: Record<string, string>): Promise<Answer> {
  const body = new FormData()
  for (const [name, value] of Object.entries({ f: 'json', token, ...fields })) body.set(name, value)
  return (await fetch(address, { method: 'POST', body, headers })).json()
}

function withFields(address: string, fields: Fields): string {
  const texts = Object.entries(fields).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  )
  return `${address}?${new URLSearchParams(texts)}`
}

beforeAll(async () => {
  token = (await post(`${portal}/generateToken`, { ...publisher })).token
  item = (await post(`${content}/addItem`, { title, type: 'Web Map', text: '{}' })).id
  const adds = JSON.stringify([{ attributes: { DESCRIPTION: title }, geometry: place }])
  record = String((await post(`${requests}/applyEdits`, { adds })).addResults[0].objectId)
  const { addAttachmentResult } = await post(`${requests}/${record}/addAttachment`, { attachment: file })
  attachment = String(addAttachmentResult.objectId)
  job = (await post(`${services}/Planning/Reports/GPServer/CheckSpacing/submitJob`, {})).jobId
})

afterAll(async () => {
  const { results } = await post(`${portal}/search`, { q: `title:"${title}"` })
  for (const { id } of results) await post(`${content}/items/${id}/delete`, {})
  const { objectIds } = await post(`${requests}/query`, {
    where: `DESCRIPTION = '${title}'`,
    returnIdsOnly: 'true',
  })
  await post(`${requests}/applyEdits`, { deletes: objectIds.join() })
})

/** Everything that a stranger's link or page could do with the rights of the user who opens it. */
const actions: Record<string, () => [address: string, fields: Fields, done: object]> = {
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
    `${requests}/applyEdits`,
    { adds: JSON.stringify([{ attributes: { DESCRIPTION: title }, geometry: place }]) },
    { addResults: [{ success: true }] },
  ],
  'add an attachment': () => [
    `${requests}/${record}/addAttachment`,
    { attachment: file },
    { addAttachmentResult: { success: true } },
  ],
  'replace an attachment': () => [
    `${requests}/${record}/updateAttachment`,
    { attachmentId: attachment, attachment: file },
    { updateAttachmentResult: { success: true } },
  ],
  'delete an attachment': () => [
    `${requests}/${record}/deleteAttachments`,
    { attachmentIds: attachment },
    { deleteAttachmentResults: [{ success: true }] },
  ],
  'delete a record': () => [
    `${requests}/applyEdits`,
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

test.each(names)('neither a link nor a stranger’s page can %s', async (name) => {
  const [address, fields] = actions[name]()
  const asked = await fetch(withFields(address, { f: 'json', token, ...fields }))
  expect(await asked.json()).toMatchObject({ error: { code: 405 } })
  expect(await post(address, fields, { origin: elsewhere })).toMatchObject({ error: { code: 403 } })
  expect(await post(address, fields, { origin: 'null' })).toMatchObject({ error: { code: 403 } })
})

test('an empty form changes nothing, whatever parameters are in its URL', async () => {
  for (const name of names) {
    const [address, fields] = actions[name]()
    // The path of another operation may end up in a parameter.
    for (const name of ['x', 'f', 'token'])
      await post(withFields(address, { ...fields, [name]: '/query' }), {})
  }
  const found = await post(`${portal}/search`, { q: `title:"${title}"` })
  expect(found.results).toMatchObject([{ id: item, access: 'private', snippet: '' }])
  const where = `DESCRIPTION = '${title}'`
  expect(await post(`${requests}/query`, { where, returnIdsOnly: 'true' })).toMatchObject({
    objectIds: [Number(record)],
  })
  expect(await post(`${requests}/${record}/attachments`, {})).toMatchObject({
    attachmentInfos: [{ id: Number(attachment) }],
  })
  const running = await post(`${services}/Planning/Reports/GPServer/CheckSpacing/jobs/${job}`, {})
  expect(running.jobStatus).toMatch(/Submitted|Executing/)
})

test("the services' own pages can do everything that links and other sites can't", async () => {
  // Delete and cancel last.
  const isEnd = (name: string) => /^delete|^end/.test(name)
  for (const name of [...names].sort((a, b) => Number(isEnd(a)) - Number(isEnd(b)))) {
    const [address, fields, done] = actions[name]()
    expect(await post(address, fields, { origin: root }), name).toMatchObject(done)
  }
})

test("other sites can't sign users in or out, and passwords in URLs are refused", async () => {
  const asked = {
    client_id: 'mapping-application',
    response_type: 'token',
    redirect_uri: `${root}/kesto/oauth-callback.html`,
    action: 'signin',
    ...publisher,
  }
  for (const [operation, form] of Object.entries({ authorize: asked, signout: {} })) {
    const body = new URLSearchParams(form)
    const send = (origin: string) =>
      fetch(`${portal}/oauth2/${operation}`, {
        method: 'POST',
        body,
        headers: { origin },
        redirect: 'manual',
      })
    expect((await send(elsewhere)).headers.get('set-cookie')).toBeNull()
    expect((await send(root)).headers.get('set-cookie')).toMatch(/^portal_user_\d+=/)
  }
  expect((await fetch(`${portal}/oauth2/signout`)).headers.get('set-cookie')).toBeNull()
  const address = withFields(`${portal}/generateToken`, { ...publisher })
  for (const method of ['GET', 'POST'])
    expect(await (await fetch(address, { method })).json()).toMatchObject({ error: { code: 400 } })
})

test('a page of the same origin is trusted even if a proxy hides the original URL', async () => {
  const fields = { adds: '[]' }
  const ask = (site: string) =>
    post(`${requests}/applyEdits`, fields, { origin: elsewhere, 'sec-fetch-site': site })
  expect(await ask('same-origin')).toMatchObject({ addResults: [] })
  expect(await ask('same-site')).toMatchObject({ error: { code: 403 } })
})

test('any site can send read-only requests, with the parameters in the URL', async () => {
  const headers = { origin: elsewhere }
  const task = `${services}/Planning/Nearby/GPServer/FindBuildings/execute`
  for (const address of [
    withFields(`${requests}/query`, { where: '1=0' }),
    withFields(task, { Places: features }),
  ]) {
    const answer = await fetch(address, { headers })
    expect(await answer.json()).not.toHaveProperty('error')
    expect(answer.headers.get('access-control-allow-origin')).toBe('*')
  }
  expect(await post(`${requests}/query`, { where: '1=0' }, headers)).toMatchObject({ features: [] })
})
