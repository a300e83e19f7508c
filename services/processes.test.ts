import { once } from 'node:events'
import pg from 'pg'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import createTestDatabase from '../tests/createTestDatabase'
import startProcesses from '../tests/startProcesses'

// biome-ignore lint/suspicious/noExplicitAny: responses have many shapes, and the tests check their contents
type Json = any

const requests = '/demo/server/rest/services/CitizenRequests/FeatureServer/0'
const reports = '/server/rest/services/Planning/Reports/GPServer'
const portal = '/portal/sharing/rest'
const geometry = { x: -96.7, y: 40.81, spatialReference: { wkid: 4326 } }

async function post(url: string, parameters: Record<string, unknown> = {}): Promise<Json> {
  const form = new FormData()
  for (const [name, value] of Object.entries<Json>({ f: 'json', ...parameters })) {
    if (value instanceof Blob) form.set(name, value, 'file.csv')
    else form.set(name, typeof value === 'string' ? value : JSON.stringify(value))
  }
  return (await fetch(url, { method: 'POST', body: form })).json()
}

describe.runIf(process.env.DATABASE_URL)('two processes with one database', () => {
  let database: Awaited<ReturnType<typeof createTestDatabase>>
  let processes: Awaited<ReturnType<typeof startProcesses>>
  let [firstUrl, secondUrl, token] = ['', '', '']

  beforeAll(async () => {
    database = await createTestDatabase(process.env.DATABASE_URL!)
    processes = await startProcesses(2, { port: 0, folder: null, database: database.url })
    ;[firstUrl, secondUrl] = processes.urls
    ;({ token } = await post(`${firstUrl}${portal}/generateToken`, { ...processes.accounts.publisher }))
  })
  afterAll(async () => {
    await processes?.close()
    await database?.remove()
  })

  test('each process immediately sees changes made through the other', async () => {
    const content = `${portal}/content/users/${processes.accounts.publisher.username}`
    const { id } = await post(`${firstUrl}${content}/addItem`, {
      token,
      title: 'Plans',
      type: 'Web Map',
      text: '{}',
    })
    expect(await post(`${secondUrl}${portal}/content/items/${id}`, { token })).toMatchObject({
      title: 'Plans',
    })
    await post(`${secondUrl}${content}/items/${id}/update`, { token, text: '{"version":2}' })
    expect(await post(`${firstUrl}${portal}/content/items/${id}/data`, { token })).toEqual({ version: 2 })
    await post(`${firstUrl}${content}/items/${id}/delete`, { token })
    // The item is also gone if its URL contains escapes.
    const escapedPortal = portal.replace('p', '%70')
    expect(await post(`${secondUrl}${escapedPortal}/content/items/${id}`, { token })).toHaveProperty('error')

    const extent = async () => (await post(secondUrl + requests)).extent
    const before = await extent()
    const far = { ...geometry, x: 10 }
    const { addResults } = await post(`${firstUrl}${requests}/applyEdits`, {
      adds: [{ attributes: {}, geometry: far }],
    })
    expect((await extent()).xmax).toBeGreaterThan(before.xmax)
    await post(`${secondUrl}${requests}/applyEdits`, { deletes: [addResults[0].objectId] })
    expect(await extent()).toEqual(before)
  })

  test("simultaneous changes to an item are all saved, and a deleted item doesn't come back", async () => {
    const content = `${portal}/content/users/${processes.accounts.publisher.username}`
    const change = (id: string, index: number, fields: object) =>
      post(`${index % 2 ? firstUrl : secondUrl}${content}/items/${id}/update`, { token, ...fields })
    for (let round = 0; round < 5; round++) {
      const { id } = await post(`${firstUrl}${content}/addItem`, { token, title: 'Plans', type: 'Web Map' })
      const changes = ['title', 'snippet', 'description', 'accessInformation', 'licenseInfo'].map((name) => ({
        [name]: `${name} ${round}`,
      }))
      await Promise.all(changes.map((fields, index) => change(id, index, fields)))
      const expected = Object.assign({}, ...changes)
      for (const url of [firstUrl, secondUrl])
        expect(await post(`${url}${portal}/content/items/${id}`, { token })).toMatchObject(expected)

      await Promise.all([
        ...changes.map((fields, index) => change(id, index, fields)),
        post(`${firstUrl}${content}/items/${id}/delete`, { token }),
      ])
      for (const url of [firstUrl, secondUrl])
        expect(await post(`${url}${portal}/content/items/${id}`, { token })).toHaveProperty('error')
    }
  })

  test('signing out at one process also signs out at the other', async () => {
    const { publisher } = processes.accounts
    const client = { client_id: 'portal', response_type: 'none', redirect_uri: `${firstUrl}/portal/` }
    const send = (url: string, fields: object, cookie = '') => {
      const body = new URLSearchParams({ ...fields })
      return fetch(url, { method: 'POST', body, headers: { cookie }, redirect: 'manual' })
    }
    const signedIn = await send(`${firstUrl}${portal}/oauth2/authorize`, { ...client, ...publisher })
    const cookie = signedIn.headers.get('set-cookie')!.split(';')[0]
    // Usually both have the same URL, and so the same cookie. Here, its name contains the port.
    const { port } = new URL(secondUrl)
    const isSignedIn = async () => {
      const page = await fetch(`${secondUrl}/portal/`, {
        headers: { cookie: cookie.replace(/\d+=/, `${port}=`), accept: 'text/html' },
      })
      return (await page.text()).includes('Sign out')
    }
    expect(await isSignedIn()).toBe(true)
    await send(`${firstUrl}${portal}/oauth2/signout`, {}, cookie)
    expect(await isSignedIn()).toBe(false)
  })

  test('wrong passwords count together, whichever process gets them', async () => {
    const { username, password } = processes.accounts.viewer
    const signIn = (url: string, attempt: string) =>
      post(`${url}${portal}/generateToken`, { username, password: attempt })
    for (let guess = 0; guess < 5; guess++) {
      for (const url of [firstUrl, secondUrl]) expect(await signIn(url, 'guess')).toHaveProperty('error')
    }
    expect((await signIn(firstUrl, password)).error.details[0]).toContain('Too many')
  })

  test('a job can read a file uploaded to another process, and any process can return its results or cancel it', async () => {
    const table = new Blob(['Fee,District\n5,downtown\n'])
    const { item } = await post(`${firstUrl}${reports}/uploads/upload`, { file: table })
    const { jobId } = await post(`${secondUrl}${reports}/JoinTable/submitJob`, {
      Places: 'Districts by their name',
      Table: { itemID: item.itemID },
    })
    const job = `${reports}/JoinTable/jobs/${jobId}`
    await expect.poll(async () => (await post(firstUrl + job)).jobStatus).toBe('corvaneJobSucceeded')
    for (const url of [firstUrl, secondUrl])
      expect(await post(`${url}${job}/results/Count`)).toMatchObject({ value: 1 })

    const longJob = await post(`${firstUrl}${reports}/CheckSpacing/submitJob`)
    const longJobPath = `${reports}/CheckSpacing/jobs/${longJob.jobId}`
    expect(await post(`${secondUrl}${longJobPath}/cancel`)).toMatchObject({
      jobStatus: 'corvaneJobCancelling',
    })
    await expect.poll(async () => (await post(secondUrl + longJobPath)).jobStatus).toBe('corvaneJobCancelled')
  })

  test('a map printed by one process can be downloaded from the other', async () => {
    const print = '/server/rest/services/Utilities/PrintingTools/GPServer/Export%20Web%20Map%20Task/execute'
    const map = {
      mapOptions: { extent: { xmin: -1e7, ymin: 0, xmax: 0, ymax: 8e6, spatialReference: { wkid: 102100 } } },
      operationalLayers: [{ id: 'world', url: `${firstUrl}/server/rest/services/World/MapServer` }],
      exportOptions: { outputSize: [200, 160], dpi: 96 },
    }
    const { results } = await post(firstUrl + print, {
      Web_Map_as_JSON: map,
      Format: 'PNG32',
      Layout_Template: 'MAP_ONLY',
    })
    const file = await fetch(secondUrl + new URL(results[0].value.url).pathname)
    expect(file.headers.get('content-type')).toBe('image/png')
    expect((await file.arrayBuffer()).byteLength).toBeGreaterThan(1000)
  })

  test('killing a process during edits loses nothing that was confirmed', async () => {
    const confirmed: { objectId: number; text: string }[] = []
    let isOver = false
    let failedCount = 0
    const edit = async (editor: number) => {
      for (let count = 0; !isOver; count++) {
        const text = `${editor} ${count}`
        try {
          const adds = [{ attributes: { DESCRIPTION: text }, geometry }]
          const [{ objectId }] = (await post(`${processes.url}${requests}/applyEdits`, { adds })).addResults
          const attachment = new Blob([text])
          const added = await post(`${processes.url}${requests}/${objectId}/addAttachment`, {
            attachment,
          })
          if (added.addAttachmentResult.success) confirmed.push({ objectId, text })
        } catch {
          failedCount++
        }
      }
    }
    const editors = Array.from({ length: 8 }, (_, editor) => edit(editor))
    const [, killed] = processes.processes
    const { jobId } = await post(`${secondUrl}${reports}/CheckSpacing/submitJob`)
    await expect.poll(() => confirmed.length).toBeGreaterThan(50)
    const exited = once(killed, 'exit')
    killed.kill('SIGKILL')
    await exited
    const countBefore = confirmed.length
    await expect.poll(() => confirmed.length).toBeGreaterThan(countBefore + 20)
    isOver = true
    await Promise.all(editors)
    expect(failedCount).toBeGreaterThan(0)

    for (const { objectId, text } of confirmed) {
      const { attachmentInfos } = await post(`${firstUrl}${requests}/${objectId}/attachments`)
      expect(attachmentInfos).toHaveLength(1)
      const response = await fetch(`${firstUrl}${requests}/${objectId}/attachments/${attachmentInfos[0].id}`)
      expect(await response.text()).toBe(text)
    }

    // The jobs of the killed process fail, so that nobody waits forever.
    const client = new pg.Client({ connectionString: database.url })
    await client.connect()
    await client.query("UPDATE shared_jobs SET since = since - interval '1 minute' WHERE name = $1", [jobId])
    await client.end()
    expect(await post(`${firstUrl}${reports}/CheckSpacing/jobs/${jobId}`)).toMatchObject({
      jobStatus: 'corvaneJobFailed',
      messages: expect.arrayContaining([
        expect.objectContaining({ description: expect.stringContaining('Submit the job again') }),
      ]),
    })
  })
})
