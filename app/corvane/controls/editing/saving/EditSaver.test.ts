import { afterEach, expect, inject, it, vi } from 'vitest'
import Point from '../../../geometry/Point'
import Graphic, { type Attributes } from '../../../graphic'
import kernel from '../../../kernel'
import { plainMap } from '../../../layers/drawing/plainMap.fixture'
import FeatureLayer from '../../../layers/FeatureLayer'
import whenLoaded from '../../../layers/whenLoaded'
import type CorvaneMap from '../../../map'
import UndoManager from '../../../undoManager'
import stepHistory from '../history/stepHistory'
import EditSaver from './EditSaver'
import PendingEdit from './PendingEdit'

const furnitureUrl = `${inject('services')}/server/rest/services/PublicSpace/FeatureServer/1`
const { fetch } = window
let map: CorvaneMap
let layer: FeatureLayer

afterEach(async () => {
  vi.restoreAllMocks()
  map.destroy()
  map.container.remove()
})

async function addBench() {
  map = plainMap(400, 300)
  layer = new FeatureLayer(furnitureUrl, { outFields: ['*'] })
  map.addLayer(layer)
  await whenLoaded(layer)
  const location = new Point(-5e6 - Math.round(Math.random() * 1e6), -5e6, 102100)
  const bench = new Graphic(location, null, { KIND: 1, MODEL: 1, REMARK: 'New' })
  await layer.applyEdits([bench])
  const { OBJECTID } = bench.attributes
  const readRemark = async () => {
    const { features } = await layer.queryFeatures({ objectIds: [OBJECTID as number], outFields: ['*'] })
    return features[0]?.attributes['REMARK']
  }
  const createEdit = (REMARK: string, previousAttributes: Attributes) => ({
    layer,
    updates: [new Graphic(null, null, { OBJECTID, REMARK })],
    preUpdates: [new Graphic(location, null, { ...bench.attributes, ...previousAttributes })],
  })
  return { bench, readRemark, createEdit }
}

const getNotice = () => map.root.querySelector('.corvaneMapNotices')?.textContent ?? ''

it("saves changes from different tools in order, and doesn't mistake them for someone else's", async () => {
  const { readRemark, createEdit } = await addBench()
  let isSlow = true
  vi.spyOn(window, 'fetch').mockImplementation(async (...request) => {
    if (String(request[0]).includes('applyEdits') && isSlow) {
      isSlow = false
      await new Promise((resolve) => setTimeout(resolve, 400))
    }
    return fetch(...request)
  })
  // Each form was opened before anything was saved.
  const saving = ['First', 'Second', 'Third'].map((text) =>
    new EditSaver(map).save([createEdit(text, { REMARK: 'New' })]),
  )
  expect((await Promise.all(saving)).map(({ length }) => length)).toEqual([1, 1, 1])
  expect(await readRemark()).toBe('Third')
})

it('asks before overwriting a change that was saved on this page before the user signed in', async () => {
  const { readRemark, createEdit } = await addBench()
  await new EditSaver(map).save([createEdit('Gas', { REMARK: 'New' })])
  kernel.id.registerToken({ server: 'https://gis.example/portal/sharing', token: 'ann', userId: 'ann' })
  await new EditSaver(map).save([createEdit('Hole', { REMARK: 'New' })])
  kernel.id.destroyCredentials()
  expect([await readRemark(), getNotice()]).toEqual(['Gas', expect.stringContaining('Remark (Gas)')])
})

it("asks before an earlier page's edit overwrites a saved change, even if a newer change is waiting", async () => {
  const { readRemark, createEdit } = await addBench()
  await new EditSaver(map).save([createEdit('Gas', { REMARK: 'New' })])
  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'))
  await new EditSaver(map).save([createEdit('Gas is off', { REMARK: 'Gas' })])
  vi.restoreAllMocks()
  kernel.id.registerToken({ server: 'https://gis.example/portal/sharing', token: 'ann', userId: 'ann' })
  new EditSaver(map).resume(new PendingEdit(createEdit('Hole', { REMARK: 'New' })), 'ann')
  await vi.waitUntil(() => getNotice().includes('Remark (Gas)'))
  kernel.id.destroyCredentials()
  expect([await readRemark(), getNotice()]).toEqual(['Gas', expect.stringContaining('2 changes wait')])
})

it("asks if someone else saves first, and shows the user's full text if it can't be saved", async () => {
  const { bench, readRemark, createEdit } = await addBench()
  const { OBJECTID } = bench.attributes
  const editElsewhere = (edits: object) => {
    const texts = Object.entries(edits).map(([name, value]) => [name, JSON.stringify(value)])
    const body = new URLSearchParams({ f: 'json', ...Object.fromEntries(texts) })
    return fetch(`${furnitureUrl}/applyEdits`, { method: 'POST', body })
  }
  const editElsewhereFirst = (edits: object) => {
    let isFirst = true
    vi.spyOn(window, 'fetch').mockImplementation(async (...request) => {
      if (String(request[0]).includes('applyEdits') && isFirst) {
        isFirst = false
        await editElsewhere(edits)
      }
      return fetch(...request)
    })
  }
  const createUpdate = (REMARK: string) => ({ updates: [{ attributes: { OBJECTID, REMARK } }] })
  const retry = () => map.root.querySelector<HTMLElement>('.corvaneMapNotices button')!.click()
  const history = new UndoManager()
  editElsewhereFirst(createUpdate('Gas'))
  await new EditSaver(map, history).save([createEdit('Hole', { REMARK: 'New' })])
  expect([await readRemark(), getNotice()]).toEqual([
    'Gas',
    expect.stringMatching(/Remark \(Hole\) .*meantime: Remark \(Gas\)/),
  ])
  retry()
  await expect.poll(readRemark).toBe('Hole')
  await vi.waitUntil(() => history.canUndo)
  editElsewhereFirst(createUpdate('Road closed'))
  await expect(stepHistory(history, 'undo')).rejects.toThrow('meantime: Remark (Road closed)')
  expect([await readRemark(), history.canUndo]).toEqual(['Road closed', true])
  await stepHistory(history, 'undo', true)
  expect(await readRemark()).toBe('Gas')

  const text = 'The left armrest is loose, and a nail sticks out. '.repeat(4).trim()
  editElsewhereFirst({ deletes: [OBJECTID] })
  await new EditSaver(map).save([createEdit(text, { REMARK: 'Gas' })])
  expect(getNotice()).toContain(`Remark (${text}) – There is no record ${OBJECTID}.`)
})

it("doesn't ask before deleting a feature that the user has changed and deleted offline", async () => {
  const { bench, readRemark, createEdit } = await addBench()
  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'))
  await new EditSaver(map).save([createEdit('Broken', {})])
  await new EditSaver(map).save([{ layer, deletes: [bench] }])
  expect(getNotice()).toContain('2 changes wait')
  vi.restoreAllMocks()
  window.dispatchEvent(new Event('online'))
  await vi.waitUntil(async () => !(await readRemark()))
  await vi.waitUntil(() => !getNotice())
})
