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
const any = ['*']

const layers = (name: string, geomTypes: string[]): LayerParameter => ({ name, isArray: true, geomTypes })
const main = (name: string, geomTypes: string[]): LayerParameter => ({ name, geomTypes })

type Entry = Omit<ToolDefinition, 'id' | 'controlID' | 'imgDisplay' | 'icon'> & {
  picture: string
  icon?: string
}

/** The tools by name, in the order in which they are listed. */
const table: Record<string, Entry> = {
  AggregatePoints: {
    title: 'aggregateTool',
    usage: 'aggregatePointsUsage',
    picture: 'aggregate-points',
    analysisLayer: main('pointLayer', points),
    requiredParam: layers('polygonLayers', [polygon]),
  },
  CalculateDensity: {
    title: 'calculateDensity',
    usage: 'calculateDensityUsage',
    picture: 'calculate-density',
    icon: 'CreateDensitySurface',
    analysisLayer: main('inputLayer', [...points, line]),
    optionalParams: [layers('boundingPolygonLayers', [polygon])],
  },
  ChooseBestFacilities: {
    title: 'chooseBestFacilities',
    picture: 'choose-best-facilities',
    analysisLayer: main('demandLocationLayer', points),
    optionalParams: [layers('demandLocationLayers', points), layers('featureLayers', any)],
  },
  ConnectOriginsToDestinations: {
    title: 'connectOriginsToDestinations',
    usage: 'connectOriginsToDestinationsUsage',
    picture: 'connect-origins-to-destinations',
    icon: 'ConnectOriginstoDestinations',
    analysisLayer: main('originsLayer', [point]),
    requiredParam: layers('featureLayers', [point]),
    privileges: ['od'],
  },
  CreateBuffers: {
    title: 'createBuffers',
    usage: 'createBuffersUsage',
    picture: 'create-buffers',
    analysisLayer: main('inputLayer', any),
  },
  CreateDriveTimeAreas: {
    title: 'createDriveTimeAreas',
    usage: 'createDriveTimeAreasUsage',
    picture: 'create-drivetime',
    analysisLayer: main('inputLayer', [point]),
    privileges: ['drivetimearea'],
    cannotCancel: true,
  },
  CreateViewshed: {
    title: 'createViewshed',
    usage: 'createViewshedUsage',
    picture: 'create-viewshed',
    icon: 'Viewshed',
    analysisLayer: main('inputLayer', [point]),
    privileges: ['elevation'],
  },
  CreateWatersheds: {
    title: 'createWatershed',
    usage: 'createWatershedsUsage',
    picture: 'create-watersheds',
    icon: 'Watershed',
    analysisLayer: main('inputLayer', [point]),
    privileges: ['elevation'],
  },
  DeriveNewLocations: {
    title: 'deriveNewLocations',
    usage: 'deriveNewLocationsUsage',
    picture: 'derive-new-locations',
    icon: 'FindNewLocations',
    analysisLayer: main('analysisLayer', any),
    optionalParams: [layers('inputLayers', any)],
  },
  DissolveBoundaries: {
    title: 'dissolveBoundaries',
    usage: 'dissolveBoundariesUsage',
    picture: 'dissolve-boundaries',
    analysisLayer: main('inputLayer', [polygon]),
  },
  EnrichLayer: {
    title: 'enrichLayer',
    usage: 'enrichLayerUsage',
    picture: 'enrich-layer',
    icon: 'LocafillFeatures',
    analysisLayer: main('inputLayer', any),
    privileges: ['locafill'],
  },
  ExtractData: {
    title: 'extractData',
    usage: 'extractDataDesc',
    picture: 'extract-data',
    icon: 'ClipAndShip',
    optionalParams: [layers('featureLayers', any)],
  },
  FindExistingLocations: {
    title: 'findExistingLocations',
    usage: 'findExistingLocationsUsage',
    picture: 'find-existing-locations',
    analysisLayer: main('analysisLayer', any),
    optionalParams: [layers('inputLayers', any)],
  },
  FindHotSpots: {
    title: 'findHotSpots',
    usage: 'findHotSpotsUsage',
    picture: 'find-hot-spots',
    analysisLayer: main('analysisLayer', [...points, polygon]),
    optionalParams: [
      layers('aggregationPolygonLayers', [polygon]),
      layers('boundingPolygonLayers', [polygon]),
    ],
  },
  FindNearest: {
    title: 'findNearest',
    usage: 'findNearestUsage',
    picture: 'find-nearest',
    analysisLayer: main('analysisLayer', any),
    requiredParam: layers('nearLayers', any),
    cannotCancel: true,
  },
  FindSimilarLocations: {
    title: 'findSimilarLocations',
    usage: 'findSimilarLocationsUsage',
    picture: 'find-similar-locations',
    analysisLayer: main('inputLayer', any),
    optionalParams: [layers('searchLayers', any)],
  },
  InterpolatePoints: {
    title: 'interpolatePoints',
    usage: 'interpolatePointsUsage',
    picture: 'interpolate-points',
    icon: 'CreateInterpolatedSurface',
    analysisLayer: main('inputLayer', points),
    optionalParams: [layers('boundingPolygonLayers', [polygon]), layers('predictAtPointLayers', [point])],
  },
  MergeLayers: {
    title: 'mergeLayers',
    usage: 'mergeLayersUsage',
    picture: 'merge-layers',
    analysisLayer: main('inputLayer', any),
    requiredParam: layers('mergeLayers', any),
  },
  OverlayLayers: {
    title: 'overlayLayers',
    usage: 'overlayLayersUsage',
    picture: 'overlay-layers',
    analysisLayer: main('inputLayer', any),
    requiredParam: layers('overlayLayer', any),
  },
  PlanRoutes: {
    title: 'planRoutes',
    usage: 'planRoutesUsage',
    picture: 'plan-routes',
    analysisLayer: main('stopsLayer', [point]),
    optionalParams: [layers('featureLayers', [point])],
    privileges: ['planroutes'],
    cannotCancel: true,
  },
  SummarizeNearby: {
    title: 'summarizeNearby',
    usage: 'summarizeNearbyUsage',
    picture: 'summarize-nearby',
    analysisLayer: main('sumNearbyLayer', any),
    requiredParam: layers('summaryLayers', any),
  },
  SummarizeWithin: {
    title: 'summarizeWithin',
    usage: 'summarizeWithinUsage',
    picture: 'summarize-within',
    analysisLayer: main('sumWithinLayer', [polygon]),
    requiredParam: layers('summaryLayers', any),
  },
  TraceDownstream: {
    title: 'traceDownstream',
    usage: 'traceDownstreamUsage',
    picture: 'trace-downstream',
    analysisLayer: main('inputLayer', [point]),
    optionalParams: [layers('boundingPolygonLayers', [polygon])],
    privileges: ['elevation'],
  },
}

const names = Object.keys(table)
const definitions = Object.entries(table).map(([name, { picture, icon = name, ...rest }], id) => ({
  id,
  controlID: `corvane/controls/analysis/${name}`,
  ...rest,
  imgDisplay: `images/${picture}.png`,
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
