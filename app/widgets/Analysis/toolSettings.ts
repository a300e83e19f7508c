import 'corvane/controls/analysis/tools'
import registry from 'toolkit/registry'

/** A parameter of a tool that takes one or more layers. */
export interface LayerParameter {
  name: string
  /** The accepted geometry types. `["*"]` accepts any layer. */
  geomTypes: string[]
  isArray?: boolean
}

/** The built-in definition of a tool. */
export interface ToolDefinition {
  id: number
  /** The module ID of the tool's form. */
  controlID: string
  /** The keys of the tool's texts. */
  title: string
  usage?: string
  analysisLayer?: LayerParameter
  requiredParam?: LayerParameter
  optionalParams?: LayerParameter[]
  /** The tool's images in the widget's folder. */
  imgDisplay: string
  icon: string
  cannotCancel?: boolean
  /** Privileges that the user needs in addition to the one for analysis. */
  privileges?: string[]
}

const point = 'corvaneGeometryPoint'
const line = 'corvaneGeometryPolyline'
const polygon = 'corvaneGeometryPolygon'
const points = [point, 'corvaneGeometryMultipoint']
const anyLayer = ['*']

const layersParam = (name: string, geomTypes: string[]): LayerParameter => ({
  name,
  isArray: true,
  geomTypes,
})
const layerParam = (name: string, geomTypes: string[]): LayerParameter => ({ name, geomTypes })

type BasicDefinition = Omit<ToolDefinition, 'id' | 'controlID' | 'imgDisplay' | 'icon'> & {
  image: string
  icon?: string
}

/** The tools by name, in the order in which they are listed. */
const tools: Record<string, BasicDefinition> = {
  AggregatePoints: {
    title: 'aggregateTool',
    usage: 'aggregatePointsUsage',
    image: 'aggregate-points',
    analysisLayer: layerParam('pointLayer', points),
    requiredParam: layersParam('polygonLayers', [polygon]),
  },
  CalculateDensity: {
    title: 'calculateDensity',
    usage: 'calculateDensityUsage',
    image: 'calculate-density',
    icon: 'CreateDensitySurface',
    analysisLayer: layerParam('inputLayer', [...points, line]),
    optionalParams: [layersParam('boundingPolygonLayers', [polygon])],
  },
  ChooseBestFacilities: {
    title: 'chooseBestFacilities',
    image: 'choose-best-facilities',
    analysisLayer: layerParam('demandLocationLayer', points),
    optionalParams: [layersParam('demandLocationLayers', points), layersParam('featureLayers', anyLayer)],
  },
  ConnectOriginsToDestinations: {
    title: 'connectOriginsToDestinations',
    usage: 'connectOriginsToDestinationsUsage',
    image: 'connect-origins-to-destinations',
    icon: 'ConnectOriginstoDestinations',
    analysisLayer: layerParam('originsLayer', [point]),
    requiredParam: layersParam('featureLayers', [point]),
    privileges: ['od'],
  },
  CreateBuffers: {
    title: 'createBuffers',
    usage: 'createBuffersUsage',
    image: 'create-buffers',
    analysisLayer: layerParam('inputLayer', anyLayer),
  },
  CreateDriveTimeAreas: {
    title: 'createDriveTimeAreas',
    usage: 'createDriveTimeAreasUsage',
    image: 'create-drivetime',
    analysisLayer: layerParam('inputLayer', [point]),
    privileges: ['drivetimearea'],
    cannotCancel: true,
  },
  CreateViewshed: {
    title: 'createViewshed',
    usage: 'createViewshedUsage',
    image: 'create-viewshed',
    icon: 'Viewshed',
    analysisLayer: layerParam('inputLayer', [point]),
    privileges: ['elevation'],
  },
  CreateWatersheds: {
    title: 'createWatershed',
    usage: 'createWatershedsUsage',
    image: 'create-watersheds',
    icon: 'Watershed',
    analysisLayer: layerParam('inputLayer', [point]),
    privileges: ['elevation'],
  },
  DeriveNewLocations: {
    title: 'deriveNewLocations',
    usage: 'deriveNewLocationsUsage',
    image: 'derive-new-locations',
    icon: 'FindNewLocations',
    analysisLayer: layerParam('analysisLayer', anyLayer),
    optionalParams: [layersParam('inputLayers', anyLayer)],
  },
  DissolveBoundaries: {
    title: 'dissolveBoundaries',
    usage: 'dissolveBoundariesUsage',
    image: 'dissolve-boundaries',
    analysisLayer: layerParam('inputLayer', [polygon]),
  },
  EnrichLayer: {
    title: 'enrichLayer',
    usage: 'enrichLayerUsage',
    image: 'enrich-layer',
    icon: 'LocafillFeatures',
    analysisLayer: layerParam('inputLayer', anyLayer),
    privileges: ['locafill'],
  },
  ExtractData: {
    title: 'extractData',
    usage: 'extractDataDesc',
    image: 'extract-data',
    icon: 'ClipAndShip',
    optionalParams: [layersParam('featureLayers', anyLayer)],
  },
  FindExistingLocations: {
    title: 'findExistingLocations',
    usage: 'findExistingLocationsUsage',
    image: 'find-existing-locations',
    analysisLayer: layerParam('analysisLayer', anyLayer),
    optionalParams: [layersParam('inputLayers', anyLayer)],
  },
  FindHotSpots: {
    title: 'findHotSpots',
    usage: 'findHotSpotsUsage',
    image: 'find-hot-spots',
    analysisLayer: layerParam('analysisLayer', [...points, polygon]),
    optionalParams: [
      layersParam('aggregationPolygonLayers', [polygon]),
      layersParam('boundingPolygonLayers', [polygon]),
    ],
  },
  FindNearest: {
    title: 'findNearest',
    usage: 'findNearestUsage',
    image: 'find-nearest',
    analysisLayer: layerParam('analysisLayer', anyLayer),
    requiredParam: layersParam('nearLayers', anyLayer),
    cannotCancel: true,
  },
  FindSimilarLocations: {
    title: 'findSimilarLocations',
    usage: 'findSimilarLocationsUsage',
    image: 'find-similar-locations',
    analysisLayer: layerParam('inputLayer', anyLayer),
    optionalParams: [layersParam('searchLayers', anyLayer)],
  },
  InterpolatePoints: {
    title: 'interpolatePoints',
    usage: 'interpolatePointsUsage',
    image: 'interpolate-points',
    icon: 'CreateInterpolatedSurface',
    analysisLayer: layerParam('inputLayer', points),
    optionalParams: [
      layersParam('boundingPolygonLayers', [polygon]),
      layersParam('predictAtPointLayers', [point]),
    ],
  },
  MergeLayers: {
    title: 'mergeLayers',
    usage: 'mergeLayersUsage',
    image: 'merge-layers',
    analysisLayer: layerParam('inputLayer', anyLayer),
    requiredParam: layersParam('mergeLayers', anyLayer),
  },
  OverlayLayers: {
    title: 'overlayLayers',
    usage: 'overlayLayersUsage',
    image: 'overlay-layers',
    analysisLayer: layerParam('inputLayer', anyLayer),
    requiredParam: layersParam('overlayLayer', anyLayer),
  },
  PlanRoutes: {
    title: 'planRoutes',
    usage: 'planRoutesUsage',
    image: 'plan-routes',
    analysisLayer: layerParam('stopsLayer', [point]),
    optionalParams: [layersParam('featureLayers', [point])],
    privileges: ['planroutes'],
    cannotCancel: true,
  },
  SummarizeNearby: {
    title: 'summarizeNearby',
    usage: 'summarizeNearbyUsage',
    image: 'summarize-nearby',
    analysisLayer: layerParam('sumNearbyLayer', anyLayer),
    requiredParam: layersParam('summaryLayers', anyLayer),
  },
  SummarizeWithin: {
    title: 'summarizeWithin',
    usage: 'summarizeWithinUsage',
    image: 'summarize-within',
    analysisLayer: layerParam('sumWithinLayer', [polygon]),
    requiredParam: layersParam('summaryLayers', anyLayer),
  },
  TraceDownstream: {
    title: 'traceDownstream',
    usage: 'traceDownstreamUsage',
    image: 'trace-downstream',
    analysisLayer: layerParam('inputLayer', [point]),
    optionalParams: [layersParam('boundingPolygonLayers', [polygon])],
    privileges: ['elevation'],
  },
}

const names = Object.keys(tools)
const definitions = Object.entries(tools).map(([name, { image, icon = name, ...rest }], id) => ({
  id,
  controlID: `corvane/controls/analysis/${name}`,
  ...rest,
  imgDisplay: `images/${image}.png`,
  icon: `images/${icon}32.png`,
}))

/** The definitions of all tools. Callers get copies that they can modify. */
const toolSettings = {
  findToolSetting: (name: string): ToolDefinition | null =>
    structuredClone(definitions[names.indexOf(name)]) ?? null,
  getToolName: ({ id }: { id?: number }): string | null => names[id ?? -1] ?? null,
  getAllSettings: (): ToolDefinition[] => structuredClone(definitions),
}
export default toolSettings

/** Whether the application has a form for a tool. Some portals offer tools without one. */
export function hasForm({ controlID }: Pick<ToolDefinition, 'controlID'>): boolean {
  return registry.has(controlID)
}
