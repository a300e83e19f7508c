import registry from 'toolkit/registry'

/** The analysis tools by module ID. The code of each one loads when it is opened. */
const tools = {
  'corvane/controls/analysis/AggregatePoints': () => import('./AggregatePoints'),
  'corvane/controls/analysis/CalculateDensity': () => import('./CalculateDensity'),
  'corvane/controls/analysis/ChooseBestFacilities': () => import('./ChooseBestFacilities'),
  'corvane/controls/analysis/ConnectOriginsToDestinations': () => import('./ConnectOriginsToDestinations'),
  'corvane/controls/analysis/CreateBuffers': () => import('./CreateBuffers'),
  'corvane/controls/analysis/CreateDriveTimeAreas': () => import('./CreateDriveTimeAreas'),
  'corvane/controls/analysis/DeriveNewLocations': () => import('./DeriveNewLocations'),
  'corvane/controls/analysis/DissolveBoundaries': () => import('./DissolveBoundaries'),
  'corvane/controls/analysis/ExtractData': () => import('./ExtractData'),
  'corvane/controls/analysis/FindExistingLocations': () => import('./FindExistingLocations'),
  'corvane/controls/analysis/FindHotSpots': () => import('./FindHotSpots'),
  'corvane/controls/analysis/FindNearest': () => import('./FindNearest'),
  'corvane/controls/analysis/FindSimilarLocations': () => import('./FindSimilarLocations'),
  'corvane/controls/analysis/InterpolatePoints': () => import('./InterpolatePoints'),
  'corvane/controls/analysis/MergeLayers': () => import('./MergeLayers'),
  'corvane/controls/analysis/OverlayLayers': () => import('./OverlayLayers'),
  'corvane/controls/analysis/PlanRoutes': () => import('./PlanRoutes'),
  'corvane/controls/analysis/SummarizeNearby': () => import('./SummarizeNearby'),
  'corvane/controls/analysis/SummarizeWithin': () => import('./SummarizeWithin'),
}

registry.add(tools)

export default tools
