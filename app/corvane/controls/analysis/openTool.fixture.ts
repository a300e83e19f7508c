import registry from 'toolkit/registry'
import { afterEach, beforeAll, beforeEach, inject, vi } from 'vitest'
import kernel from '../../kernel'
import FeatureLayer from '../../layers/FeatureLayer'
import whenLoaded from '../../layers/whenLoaded'
import CorvaneMap from '../../map'
import request from '../../request'
import type { JobEvents } from './AnalysisJob'
import type AnalysisTool from './AnalysisTool'
import type { AnalysisToolOptions } from './AnalysisTool'
import './tools'

export const services = inject('services')
const portalUrl = `${services}/portal`
const addresses = {
  trees: 'Planning/LandAndBuildings/MapServer/3',
  streets: 'Planning/LandAndBuildings/MapServer/4',
  parcels: 'Planning/LandAndBuildings/MapServer/6',
  zoning: 'Planning/LandAndBuildings/MapServer/7',
  schools: 'Neighbourhood/FeatureServer/0',
  doctors: 'Neighbourhood/FeatureServer/1',
  stops: 'Neighbourhood/FeatureServer/2',
}
export type Name = keyof typeof addresses

export let layers: Record<Name, FeatureLayer>
export let map: CorvaneMap
export let tool: AnalysisTool

beforeAll(async () => {
  const url = `${portalUrl}/sharing/rest/generateToken`
  const { username, password } = inject('accounts').publisher
  const content = { f: 'json', username, password, client: 'referer', referer: location.origin }
  const { token } = await request<{ token: string }>({ url, content, usePost: true })
  kernel.id.registerToken({ server: `${portalUrl}/sharing`, resources: [`${services}/server`], token })
  const loaded = Object.entries(addresses).map(async ([name, address]) => {
    const layer = new FeatureLayer(`${services}/server/rest/services/${address}`)
    return [name, await whenLoaded(layer)] as const
  })
  layers = Object.fromEntries(await Promise.all(loaded)) as typeof layers
})
beforeEach(async () => {
  const box = document.createElement('div')
  box.style.cssText = 'width: 600px; height: 400px'
  document.body.append(box)
  map = new CorvaneMap(box, { center: [-96.7026, 40.8136], scale: 40_000 })
  map.loadNow()
  await vi.waitUntil(() => map.loaded)
})
afterEach(() => {
  tool.destroy()
  map.destroy()
  map.container.remove()
})

/** Opens a tool's form with layers of the sample town as options. A publisher is signed in. */
export default async function openTool(
  name: string,
  lists: Record<string, Name[]>,
  more: Partial<AnalysisToolOptions> = {},
) {
  const Tool = (await registry.load(`corvane/controls/analysis/${name}`)) as new (
    options: AnalysisToolOptions,
  ) => AnalysisTool
  const given = Object.entries(lists).map(([option, names]) => [option, names.map((one) => layers[one])])
  const options = { map, portalUrl, returnFeatureCollection: true, showChooseExtent: true, ...more }
  tool = new Tool({ ...options, ...Object.fromEntries(given) })
  tool.placeAt(document.body)
  tool.startup()
  await tool.signInPromise
  return tool
}

export function input(label: string): HTMLInputElement | HTMLSelectElement {
  const named = tool.domNode.querySelector<HTMLInputElement>(`[aria-label="${label}"]`)
  const found = [...tool.domNode.querySelectorAll('label')].find(({ textContent }) => textContent === label)
  if (!named && !found) throw new Error(`There is no field "${label}".`)
  return named ?? (found!.control as HTMLInputElement)
}

export function answer(label: string, text: string): void {
  const field = input(label)
  if (field instanceof HTMLSelectElement) {
    const option = [...field.options].find(({ textContent }) => textContent === text)
    if (!option) throw new Error(`"${label}" can't be "${text}".`)
    field.value = option.value
  } else if (field.type === 'checkbox') (field as HTMLInputElement).checked = text === 'yes'
  else field.value = text
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
}

/** Runs the tool, and returns all events until its job has ended. */
export async function run() {
  const told: [type: string, event: object][] = []
  const types = ['start', 'job-submit', 'job-status', 'job-success', 'job-result', 'job-cancel', 'job-fail']
  for (const type of types as ['start']) tool.on(type, (event) => told.push([type, event]))
  tool.domNode.querySelector<HTMLElement>('.corvaneAnalysisSubmitButton')!.click()
  await vi.waitUntil(() => !tool.domNode.querySelector<HTMLButtonElement>('[type=submit]')!.disabled, {
    timeout: 110_000,
  })
  const results = told.flatMap(([type, event]) =>
    type === 'job-result' ? [event as JobEvents['job-result']] : [],
  )
  return { told, types: told.map(([type]) => type), results }
}
