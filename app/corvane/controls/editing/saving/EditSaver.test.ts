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

const furniture = `${inject('services')}/server/rest/services/PublicSpace/FeatureServer/1`
const { fetch } = window
let map: CorvaneMap
let layer: FeatureLayer

afterEach(async () => {
  vi.restoreAllMocks()
  map.destroy()
  map.container.remove()
})

/** Adds a bench to the map. `stored` reads its remark from the service. */
async function putBench() {
  map = plainMap(400, 300)
  layer = new FeatureLayer(furniture, { outFields: ['*'] })
  map.addLayer(layer)
  await whenLoaded(layer)
  const place = new Point(-5e6 - Math.round(Math.random() * 1e6), -5e6, 102100)
  const bench = new Graphic(place, null, { KIND: 1, MODEL: 1, REMARK: 'New' })
  await layer.applyEdits([bench])
  const { OBJECTID } = bench.attributes
  const stored = async () => {
    const { features } = await layer.queryFeatures({ objectIds: [OBJECTID as number], outFields: ['*'] })
    return features[0]?.attributes['REMARK']
  }
  const change = (REMARK: string, seen: Attributes) => ({
    layer,
    updates: [new Graphic(null, null, { OBJECTID, REMARK })],
    preUpdates: [new Graphic(place, null, { ...bench.attributes, ...seen })],
  })
  return { bench, stored, change }
}

const told = () => map.root.querySelector('.corvaneMapNotices')?.textContent ?? ''

it("saves changes from different tools in order, and doesn't mistake them for someone else's", async () => {
  const { stored, change } = await putBench()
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
    new EditSaver(map).save([change(text, { REMARK: 'New' })]),
  )
  expect((await Promise.all(saving)).map(({ length }) => length)).toEqual([1, 1, 1])
  expect(await stored()).toBe('Third')
})

it('asks before overwriting a change that was saved on this page before the user signed in', async () => {
  const { stored, change } = await putBench()
  await new EditSaver(map).save([change('Gas', { REMARK: 'New' })])
  kernel.id.registerToken({ server: 'https://gis.example/portal/sharing', token: 'ann', userId: 'ann' })
  await new EditSaver(map).save([change('Hole', { REMARK: 'New' })])
  kernel.id.destroyCredentials()
  expect([await stored(), told()]).toEqual(['Gas', expect.stringContaining('Remark (Gas)')])
})

it("asks before an earlier page's edit overwrites a saved change, even if a newer change is waiting", async () => {
  const { stored, change } = await putBench()
  await new EditSaver(map).save([change('Gas', { REMARK: 'New' })])
  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'))
  await new EditSaver(map).save([change('Gas is off', { REMARK: 'Gas' })])
  vi.restoreAllMocks()
  kernel.id.registerToken({ server: 'https://gis.example/portal/sharing', token: 'ann', userId: 'ann' })
  new EditSaver(map).resume(new PendingEdit(change('Hole', { REMARK: 'New' })), 'ann')
  await vi.waitUntil(() => told().includes('Remark (Gas)'))
  kernel.id.destroyCredentials()
  expect([await stored(), told()]).toEqual(['Gas', expect.stringContaining('2 changes wait')])
})

it("asks if someone else saves first, and shows the user's full text if it can't be saved", async () => {
  const { bench, stored, change } = await putBench()
  const { OBJECTID } = bench.attributes
  const edit = (edits: object) => {
    const texts = Object.entries(edits).map(([name, value]) => [name, JSON.stringify(value)])
    const body = new URLSearchParams({ f: 'json', ...Object.fromEntries(texts) })
    return fetch(`${furniture}/applyEdits`, { method: 'POST', body })
  }
  const beQuicker = (edits: object) => {
    let isFirst = true
    vi.spyOn(window, 'fetch').mockImplementation(async (...request) => {
      if (String(request[0]).includes('applyEdits') && isFirst) {
        isFirst = false
        await edit(edits)
      }
      return fetch(...request)
    })
  }
  const write = (REMARK: string) => ({ updates: [{ attributes: { OBJECTID, REMARK } }] })
  const again = () => map.root.querySelector<HTMLElement>('.corvaneMapNotices button')!.click()
  const history = new UndoManager()
  beQuicker(write('Gas'))
  await new EditSaver(map, history).save([change('Hole', { REMARK: 'New' })])
  expect([await stored(), told()]).toEqual([
    'Gas',
    expect.stringMatching(/Remark \(Hole\) .*meantime: Remark \(Gas\)/),
  ])
  again()
  await expect.poll(stored).toBe('Hole')
  await vi.waitUntil(() => history.canUndo)
  beQuicker(write('Road closed'))
  await expect(stepHistory(history, 'undo')).rejects.toThrow('meantime: Remark (Road closed)')
  expect([await stored(), history.canUndo]).toEqual(['Road closed', true])
  await stepHistory(history, 'undo', true)
  expect(await stored()).toBe('Gas')

  const text = 'The left armrest is loose, and a nail sticks out. '.repeat(4).trim()
  beQuicker({ deletes: [OBJECTID] })
  await new EditSaver(map).save([change(text, { REMARK: 'Gas' })])
  expect(told()).toContain(`Remark (${text}) – There is no record ${OBJECTID}.`)
})

it("doesn't ask before deleting a feature that the user has changed and deleted offline", async () => {
  const { bench, stored, change } = await putBench()
  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'))
  await new EditSaver(map).save([change('Broken', {})])
  await new EditSaver(map).save([{ layer, deletes: [bench] }])
  expect(told()).toContain('2 changes wait')
  vi.restoreAllMocks()
  window.dispatchEvent(new Event('online'))
  await vi.waitUntil(async () => !(await stored()))
  await vi.waitUntil(() => !told())
})
