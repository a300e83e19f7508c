import { substitute } from '../../../lang'
import analysisTexts, { type AnalysisTexts } from './texts'

export interface RuleLayer {
  id?: string | number
  geometryType?: string | null
  capabilities?: string | null
}

export interface Question {
  /** The tool's class name. */
  toolName: string
  /** The map's layers. */
  featureLayers?: RuleLayer[] | null
  /** The layer to analyze. */
  analysisLayer?: RuleLayer | null
  /** Whether the portal offers more layers. */
  showReadyToUseLayers?: boolean
}

interface Case {
  layers: RuleLayer[]
  chosen: RuleLayer | null
  /** Whether only the map's own layers are available. */
  isOnMapOnly: boolean
}

interface Rule {
  tools: string[]
  /** If this returns false, the rule is skipped. If it returns true, no later rule is checked. */
  decides?(given: Case): boolean
  fails(given: Case): boolean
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
    fails: ({ layers, chosen }) => !count(layers, point) || isOther(chosen, point),
    text: 'selectPointLayer',
  },
  {
    tools: ['AggregatePoints', 'InterpolatePoints'],
    fails: ({ layers, chosen }) => isOther(chosen, ...pointLike) || !count(layers, ...pointLike),
    text: 'selectPointLayer',
  },
  {
    tools: ['CalculateDensity'],
    fails: ({ layers, chosen }) => !count(layers, ...pointLike, line) || isOther(chosen, ...pointLike, line),
    text: 'areaFeatureInvalidMsg',
  },
  {
    tools: ['FindHotSpots'],
    fails: ({ layers, chosen }) =>
      !count(layers, ...pointLike, polygon) || isOther(chosen, ...pointLike, polygon),
    text: 'hotspotsLineFeatureMsg',
  },
  {
    tools: [
      ...['OverlayLayers', 'AggregatePoints', 'SummarizeWithin'],
      ...['SummarizeNearby', 'FindNearest', 'MergeLayers'],
    ],
    fails: ({ layers, chosen, isOnMapOnly }) =>
      isOnMapOnly && (!layers.length || (layers.length === 1 && (!chosen || isSame(layers[0]!, chosen)))),
    text: 'overlayValidationMsg',
  },
  {
    tools: ['ConnectOriginsToDestinations'],
    fails: ({ layers, isOnMapOnly }) => isOnMapOnly && count(layers, point) < 2,
    text: 'odPointMsg',
  },
  {
    tools: ['ChooseBestFacilities'],
    fails: ({ layers }) => !count(layers, point),
    text: 'cblPointMsg',
  },
  {
    tools: ['AggregatePoints'],
    decides: ({ layers, isOnMapOnly }) => isOnMapOnly && layers.length > 1,
    fails: ({ layers }) => !count(layers, polygon),
    text: 'aggregatePolyMsg',
  },
  {
    tools: ['MergeLayers'],
    decides: ({ layers, isOnMapOnly }) => isOnMapOnly && layers.length > 1,
    fails: ({ layers }) => [point, line, polygon].every((type) => count(layers, type) < 2),
    text: 'mergeValidationMsg',
    isNameless: true,
  },
  {
    tools: ['SummarizeWithin', 'DissolveBoundaries'],
    fails: ({ layers, chosen }) => isOther(chosen, polygon) || !count(layers, polygon),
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
      fails: ({ layers, chosen }) =>
        !layers.some((layer) => layer.geometryType === point && !(chosen && isSame(layer, chosen))),
      text: tool === 'ChooseBestFacilities' ? 'cblPointMsg' : 'odPointMsg',
    }),
  ),
]

/** Whether the map offers the layers that a tool needs, and if not, what is missing. */
export default function isValidAnalysisLayer(question?: Question | null): {
  isValid: boolean
  validationMessage: string
} {
  const { toolName, featureLayers, analysisLayer, showReadyToUseLayers } = question ?? {}
  const given = {
    layers: featureLayers ?? [],
    chosen: analysisLayer ?? null,
    isOnMapOnly: !showReadyToUseLayers,
  }
  for (const { tools, decides, fails, text, isNameless } of rules) {
    if (!toolName || !tools.includes(toolName) || decides?.(given) === false) continue
    if (fails(given)) {
      const texts = analysisTexts() as Record<string, unknown>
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

function isOther(chosen: RuleLayer | null, ...types: string[]): boolean {
  return !!chosen && !types.includes(chosen.geometryType ?? '')
}

function isSame(one: RuleLayer, other: RuleLayer): boolean {
  // Layers that aren't on the map themselves have an empty ID.
  return one === other || (!!one.id && one.id === other.id)
}
