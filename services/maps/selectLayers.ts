import isInScale from '../../rules/scales/isInScale'
import type { LayerEntry, ServiceEntry } from '../catalog/types'
import type { Parameters } from '../geometry/Operation'
import { readJson } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import type { DrawingInfo } from './drawing/types'

/** A layer with the settings of one request. */
export interface SelectedLayer {
  layer: LayerEntry
  /** The ID in the request. Dynamic layers have their own. */
  id: number
  /** Clauses that all have to be true. */
  where: (string | undefined)[]
  drawingInfo: DrawingInfo
  /** Whether the request's time filters this layer. */
  usesTime: boolean
  /** Whether records are drawn in their own order, as on the page, instead of with the largest on top. */
  keepsOrder?: boolean
}

/** The layers that a request shows at a scale, topmost first. */
export default function selectLayers(
  service: ServiceEntry,
  parameters: Parameters,
  scale: number,
): SelectedLayer[] {
  const definitions = readDefinitions(parameters.layerDefs)
  const timeOptions = parameters.layerTimeOptions?.trim()
    ? readJson<Record<string, { useTime?: boolean }>>(parameters.layerTimeOptions, 'layerTimeOptions')
    : undefined
  const selected = parameters.dynamicLayers
    ? selectDynamicLayers(service, parameters.dynamicLayers)
    : selectStandardLayers(service, parameters.layers)
  return selected
    .filter((entry) =>
      [entry, ...ancestorsOf(service, entry.layer)].every((range) => isInScale(scale, range)),
    )
    .map(({ minScale, maxScale, ...candidate }) => ({
      ...candidate,
      drawingInfo: {
        ...candidate.drawingInfo,
        transparency: candidate.drawingInfo.transparency ?? transparencyAt(scale, candidate.layer),
      },
      where: [...candidate.where, definitions[candidate.id]],
      usesTime: timeOptions?.[candidate.id]?.useTime !== false,
    }))
}

/** The transparency in percent. It changes evenly from one zoom level to the next. */
function transparencyAt(scale: number, { fading }: LayerEntry): number | undefined {
  if (!fading || !(scale < fading.from)) return
  const fraction = Math.log(fading.from / scale) / Math.log(fading.from / fading.to)
  return Math.min(1, fraction) * fading.transparency
}

interface Candidate extends Omit<SelectedLayer, 'usesTime'> {
  minScale?: number
  maxScale?: number
}

function selectStandardLayers(service: ServiceEntry, text = ''): Candidate[] {
  const [, mode = '', list = ''] = /^\s*(\w+)\s*:?(.*)/s.exec(text) ?? []
  const ids = new Set(
    list
      .split(',')
      .filter((id) => id.trim())
      .map(Number),
  )
  const isListed = (layer: LayerEntry) =>
    ids.has(layer.id) ||
    ancestorsOf(service, layer).some((group) => ids.has(group.id) && !hasListedChild(group))
  const hasListedChild = (group: LayerEntry) =>
    service.layers.some((layer) => ids.has(layer.id) && ancestorsOf(service, layer).includes(group))
  const isVisible = (layer: LayerEntry) =>
    !layer.hidden && ancestorsOf(service, layer).every((group) => !group.hidden)
  const tests: Record<string, (layer: LayerEntry) => boolean> = {
    '': isVisible,
    show: isListed,
    hide: (layer) => isVisible(layer) && !isListed(layer),
    include: (layer) => isVisible(layer) || isListed(layer),
    exclude: (layer) => isVisible(layer) && !isListed(layer),
  }
  const test = Object.hasOwn(tests, mode.toLowerCase()) && tests[mode.toLowerCase()]
  if (!test) throw new ServiceFault(400, `The parameter "layers" can't begin with "${mode}".`)
  return service.layers
    .filter((layer) => isDrawn(layer) && test(layer))
    .map((layer) => createCandidate(layer))
}

interface DynamicLayer {
  id: number
  source?: { type?: string; mapLayerId?: number }
  definitionExpression?: string
  drawingInfo?: DrawingInfo & { showLabels?: boolean }
  minScale?: number
  maxScale?: number
}

/** How many more layers than the service a request can have. Some requests show a layer in several ways. */
const maxExtraLayers = 50

function selectDynamicLayers(service: ServiceEntry, text: string): Candidate[] {
  const list = readJson<DynamicLayer[]>(text, 'dynamicLayers')
  if (!Array.isArray(list)) throw new ServiceFault(400, 'The parameter "dynamicLayers" must be a list.')
  if (list.length > maxExtraLayers + service.layers.length)
    throw new ServiceFault(413, 'The parameter "dynamicLayers" has too many layers.')
  return list.flatMap((requested) => {
    const id = requested.source?.mapLayerId ?? requested.id
    if (id === undefined) return []
    const layer = service.layers.find((entry) => entry.id === id)
    if (!layer) throw new ServiceFault(400, `The service has no layer ${id}.`)
    if (!isDrawn(layer)) return []
    const defaults = createCandidate(layer)
    const { showLabels = true, ...drawingInfo } = requested.drawingInfo ?? {}
    return {
      ...defaults,
      id: requested.id ?? id,
      where: [textOf(requested.definitionExpression)],
      drawingInfo: { ...defaults.drawingInfo, ...drawingInfo, ...(showLabels ? {} : { labelingInfo: null }) },
      minScale: requested.minScale ?? defaults.minScale,
      maxScale: requested.maxScale ?? defaults.maxScale,
    }
  })
}

function createCandidate(layer: LayerEntry): Candidate {
  return {
    layer,
    id: layer.id,
    where: [],
    drawingInfo: drawingInfoOf(layer),
    minScale: layer.minScale,
    maxScale: layer.maxScale,
  }
}

export function drawingInfoOf(layer: LayerEntry): DrawingInfo {
  return {
    renderer: layer.renderer as DrawingInfo['renderer'],
    labelingInfo: layer.labelingInfo as DrawingInfo['labelingInfo'],
    transparency: layer.transparency,
  }
}

export function isDrawn(layer: LayerEntry): boolean {
  return layer.type === 'Feature Layer' && !!layer.geometryType && !layer.broken
}

function ancestorsOf(service: ServiceEntry, layer: LayerEntry): LayerEntry[] {
  const parent = layer.parent === undefined ? undefined : service.layers.find(({ id }) => id === layer.parent)
  return parent ? [parent, ...ancestorsOf(service, parent)] : []
}

/** Reads a clause for each layer, from JSON text or from "0:clause;1:clause". */
function readDefinitions(text: string | undefined): Record<string, string> {
  if (!text?.trim()) return {}
  if (text.trim().startsWith('{')) {
    const definitions = readJson<Record<string, unknown>>(text, 'layerDefs')
    return Object.fromEntries(Object.entries(definitions).map(([id, clause]) => [id, textOf(clause) ?? '']))
  }
  return Object.fromEntries(
    text
      .split(/;(?=\s*\d+\s*:)/)
      .map((part) => [Number(part.slice(0, part.indexOf(':'))), part.slice(part.indexOf(':') + 1)]),
  )
}

function textOf(clause: unknown): string | undefined {
  if (clause == null || typeof clause === 'string') return clause ?? undefined
  throw new ServiceFault(400, 'The clause of a layer must be text.')
}
