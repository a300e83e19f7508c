import type { TaskService } from '../processing/Task'
import aggregatePoints from './tools/aggregatePoints'
import calculateDensity from './tools/calculateDensity'
import chooseBestFacilities from './tools/chooseBestFacilities'
import connectOriginsToDestinations from './tools/connectOriginsToDestinations'
import createBuffers from './tools/createBuffers'
import createDriveTimeAreas from './tools/createDriveTimeAreas'
import deriveNewLocations from './tools/deriveNewLocations'
import dissolveBoundaries from './tools/dissolveBoundaries'
import extractData from './tools/extractData'
import findExistingLocations from './tools/findExistingLocations'
import findHotSpots from './tools/findHotSpots'
import findNearest from './tools/findNearest'
import findSimilarLocations from './tools/findSimilarLocations'
import interpolatePoints from './tools/interpolatePoints'
import joinFeatures from './tools/joinFeatures'
import mergeLayers from './tools/mergeLayers'
import overlayLayers from './tools/overlayLayers'
import planRoutes from './tools/planRoutes'
import summarizeNearby from './tools/summarizeNearby'
import summarizeWithin from './tools/summarizeWithin'

export const analysisService = 'Utilities/Analysis'

/** The portal's analysis service. Its tools work with any layer, and their results can be saved in the portal. */
const service: TaskService = {
  name: analysisService,
  description: 'Analyzes the layers of a map and saves the results in the portal.',
  runsAsJobs: true,
  hasOwnQueue: true,
  tasks: {
    AggregatePoints: aggregatePoints,
    CalculateDensity: calculateDensity,
    ChooseBestFacilities: chooseBestFacilities,
    ConnectOriginsToDestinations: connectOriginsToDestinations,
    CreateBuffers: createBuffers,
    CreateDriveTimeAreas: createDriveTimeAreas,
    DeriveNewLocations: deriveNewLocations,
    DissolveBoundaries: dissolveBoundaries,
    ExtractData: extractData,
    FindExistingLocations: findExistingLocations,
    FindHotSpots: findHotSpots,
    FindNearest: findNearest,
    FindSimilarLocations: findSimilarLocations,
    InterpolatePoints: interpolatePoints,
    JoinFeatures: joinFeatures,
    MergeLayers: mergeLayers,
    OverlayLayers: overlayLayers,
    PlanRoutes: planRoutes,
    SummarizeNearby: summarizeNearby,
    SummarizeWithin: summarizeWithin,
  },
}
export default service
