import { substitute } from '../../../lang'
import getAnalysisTexts, { type AnalysisTexts } from './texts'

export interface RuleLayer {
  id?: string | number
  geometryType?: string | null
  capabilities?: string | null
}

export interface ValidationOptions {
  /** The tool's class name. */
  toolName: string
  /** The map's layers. */
  featureLayers?: RuleLayer[] | null
  /** The layer to analyze. */
  analysisLayer?: RuleLayer | null
  /** Whether the portal offers more layers. */
  showReadyToUseLayers?: boolean
}

interface LayerState {
  layers: RuleLayer[]
  selected: RuleLayer | null
  /** Whether only the map's own layers are available. */
  hasOnlyMapLayers: boolean
}

interface Rule {
  tools: string[]
  /** If this returns false, the rule is skipped. If it returns true, no later rule is checked. */
  decides?(state: LayerState): boolean
  fails(state: LayerState): boolean
  text: keyof AnalysisTexts
  /** Whether the text leaves out the tool's name. */
  isNameless?: boolean
}

const point = 'corvaneGeometryPoint'
const line = 'corvaneGeometryPolyline'
const polygon = 'corvaneGeometryPolygon'
const pointLike = [point, 'corvaneGeometryMultipoint']

/** Checked in this order, until a rule fails or decides. */
const rules: Rule[] = [
  {
    tools: ['CreateDriveTimeAreas', 'PlanRoutes', 'ConnectOriginsToDestinations'],
    fails: ({ layers, selected }) => !count(layers, point) || hasOtherType(selected, point),
    text: 'selectPointLayer',
  },
  {
    tools: ['AggregatePoints', 'InterpolatePoints'],
    fails: ({ layers, selected }) => hasOtherType(selected, ...pointLike) || !count(layers, ...pointLike),
    text: 'selectPointLayer',
  },
  {
    tools: ['CalculateDensity'],
    fails: ({ layers, selected }) =>
      !count(layers, ...pointLike, line) || hasOtherType(selected, ...pointLike, line),
    text: 'areaFeatureInvalidMsg',
  },
  {
    tools: ['FindHotSpots'],
    fails: ({ layers, selected }) =>
      !count(layers, ...pointLike, polygon) || hasOtherType(selected, ...pointLike, polygon),
    text: 'hotspotsLineFeatureMsg',
  },
  {
    tools: [
      ...['OverlayLayers', 'AggregatePoints', 'SummarizeWithin'],
      ...['SummarizeNearby', 'FindNearest', 'MergeLayers'],
    ],
    fails: ({ layers, selected, hasOnlyMapLayers }) =>
      hasOnlyMapLayers &&
      (!layers.length || (layers.length === 1 && (!selected || isSame(layers[0]!, selected)))),
    text: 'overlayValidationMsg',
  },
  {
    tools: ['ConnectOriginsToDestinations'],
    fails: ({ layers, hasOnlyMapLayers }) => hasOnlyMapLayers && count(layers, point) < 2,
    text: 'odPointMsg',
  },
  {
    tools: ['ChooseBestFacilities'],
    fails: ({ layers }) => !count(layers, point),
    text: 'cblPointMsg',
  },
  {
    tools: ['AggregatePoints'],
    decides: ({ layers, hasOnlyMapLayers }) => hasOnlyMapLayers && layers.length > 1,
    fails: ({ layers }) => !count(layers, polygon),
    text: 'aggregatePolyMsg',
  },
  {
    tools: ['MergeLayers'],
    decides: ({ layers, hasOnlyMapLayers }) => hasOnlyMapLayers && layers.length > 1,
    fails: ({ layers }) => [point, line, polygon].every((type) => count(layers, type) < 2),
    text: 'mergeValidationMsg',
    isNameless: true,
  },
  {
    tools: ['SummarizeWithin', 'DissolveBoundaries'],
    fails: ({ layers, selected }) => hasOtherType(selected, polygon) || !count(layers, polygon),
    text: 'selectPolyLayer',
  },
  {
    tools: ['ExtractData'],
    decides: () => true,
    fails: ({ layers }) => !layers.some(({ capabilities }) => capabilities?.includes('Extract')),
    text: 'extractValidationMsg',
    isNameless: true,
  },
  ...(['ConnectOriginsToDestinations', 'ChooseBestFacilities'] as const).map(
    (tool): Rule => ({
      tools: [tool],
      decides: ({ layers }) => layers.length > 1,
      fails: ({ layers, selected }) =>
        !layers.some((layer) => layer.geometryType === point && !(selected && isSame(layer, selected))),
      text: tool === 'ChooseBestFacilities' ? 'cblPointMsg' : 'odPointMsg',
    }),
  ),
]

/** Whether the map offers the layers that a tool needs, and if not, what is missing. */
export default function isValidAnalysisLayer(options?: ValidationOptions | null): {
  isValid: boolean
  validationMessage: string
} {
  const { toolName, featureLayers, analysisLayer, showReadyToUseLayers } = options ?? {}
  const state = {
    layers: featureLayers ?? [],
    selected: analysisLayer ?? null,
    hasOnlyMapLayers: !showReadyToUseLayers,
  }
  for (const { tools, decides, fails, text, isNameless } of rules) {
    if (!toolName || !tools.includes(toolName) || decides?.(state) === false) continue
    if (fails(state)) {
      const texts = getAnalysisTexts() as Record<string, unknown>
      const name = texts[toolName[0]!.toLowerCase() + toolName.slice(1)]
      const validationMessage = substitute(isNameless ? {} : { toolName: name }, String(texts[text]))
      return { isValid: false, validationMessage }
    }
    if (decides) break
  }
  return { isValid: true, validationMessage: '' }
}

function count(layers: RuleLayer[], ...types: string[]): number {
  return layers.filter(({ geometryType }) => types.includes(geometryType ?? '')).length
}

function hasOtherType(selected: RuleLayer | null, ...types: string[]): boolean {
  return !!selected && !types.includes(selected.geometryType ?? '')
}

function isSame(a: RuleLayer, b: RuleLayer): boolean {
  // Layers that aren't on the map themselves have an empty ID.
  return a === b || (!!a.id && a.id === b.id)
}
