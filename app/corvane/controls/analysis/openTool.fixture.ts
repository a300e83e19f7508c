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
const layerPaths = {
  trees: 'Planning/LandAndBuildings/MapServer/3',
  streets: 'Planning/LandAndBuildings/MapServer/4',
  parcels: 'Planning/LandAndBuildings/MapServer/6',
  zoning: 'Planning/LandAndBuildings/MapServer/7',
  schools: 'Neighbourhood/FeatureServer/0',
  doctors: 'Neighbourhood/FeatureServer/1',
  stops: 'Neighbourhood/FeatureServer/2',
}
export type LayerName = keyof typeof layerPaths

export let layers: Record<LayerName, FeatureLayer>
export let map: CorvaneMap
export let tool: AnalysisTool

beforeAll(async () => {
  const url = `${portalUrl}/sharing/rest/generateToken`
  const { username, password } = inject('accounts').publisher
  const content = { f: 'json', username, password, client: 'referer', referer: location.origin }
  const { token } = await request<{ token: string }>({ url, content, usePost: true })
  kernel.id.registerToken({ server: `${portalUrl}/sharing`, resources: [`${services}/server`], token })
  const loaded = Object.entries(layerPaths).map(async ([name, layerPath]) => {
    const layer = new FeatureLayer(`${services}/server/rest/services/${layerPath}`)
    return [name, await whenLoaded(layer)] as const
  })
  layers = Object.fromEntries(await Promise.all(loaded)) as typeof layers
})
beforeEach(async () => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 600px; height: 400px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [-96.7026, 40.8136], scale: 40_000 })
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
  layerNames: Record<string, LayerName[]>,
  overrides: Partial<AnalysisToolOptions> = {},
) {
  const Tool = (await registry.load(`corvane/controls/analysis/${name}`)) as new (
    options: AnalysisToolOptions,
  ) => AnalysisTool
  const layerOptions = Object.entries(layerNames).map(([option, names]) => [
    option,
    names.map((layerName) => layers[layerName]),
  ])
  const options = { map, portalUrl, returnFeatureCollection: true, showChooseExtent: true, ...overrides }
  tool = new Tool({ ...options, ...Object.fromEntries(layerOptions) })
  tool.placeAt(document.body)
  tool.startup()
  await tool.signInPromise
  return tool
}

export function findInput(label: string): HTMLInputElement | HTMLSelectElement {
  const labeledInput = tool.domNode.querySelector<HTMLInputElement>(`[aria-label="${label}"]`)
  const labelNode = [...tool.domNode.querySelectorAll('label')].find(
    ({ textContent }) => textContent === label,
  )
  if (!labeledInput && !labelNode) throw new Error(`There is no field "${label}".`)
  return labeledInput ?? (labelNode!.control as HTMLInputElement)
}

export function fillIn(label: string, text: string): void {
  const field = findInput(label)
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
  const events: [type: string, event: object][] = []
  const types = ['start', 'job-submit', 'job-status', 'job-success', 'job-result', 'job-cancel', 'job-fail']
  for (const type of types as ['start']) tool.on(type, (event) => events.push([type, event]))
  tool.domNode.querySelector<HTMLElement>('.corvaneAnalysisSubmitButton')!.click()
  await vi.waitUntil(() => !tool.domNode.querySelector<HTMLButtonElement>('[type=submit]')!.disabled, {
    timeout: 110_000,
  })
  const results = events.flatMap(([type, event]) =>
    type === 'job-result' ? [event as JobEvents['job-result']] : [],
  )
  return { events, types: events.map(([type]) => type), results }
}
