import type Geometry from '../../geometry/Geometry'
import Polygon from '../../geometry/Polygon'
import withMargin from '../../geometry/withMargin'
import Graphic, { type GraphicJSON } from '../../graphic'
import { isOutcomeUnknown } from '../../layers/features/deliverEdits'
import delaySignOut from '../../unsaved/delaySignOut'
import type { UnsavedWork } from '../../unsaved/trackWork'
import DashboardTask from './DashboardTask'
import ReviewerAttributes from './ReviewerAttributes'
import ReviewerFilters from './ReviewerFilters'
import ReviewerResultsTask from './ReviewerResultsTask'

/** A stored report, which another page can send. */
export interface UnsavedReport extends UnsavedWork {
  kind: 'report'
  attributes: Partial<ReviewerAttributes>
  /** What is wrong: a feature, or a location that the user drew. */
  graphic: GraphicJSON
  isFeature: boolean
  /** Whether an attempt got no response, in which case the report may have been saved. */
  isUnsure?: boolean
  /** Whether the user hadn't finished it. */
  isDraft?: boolean
}

/** Sends a report to its service, unless an earlier attempt has already saved it. */
export default async function deliverReport(
  url: string,
  { attributes, graphic: json, isFeature, isUnsure }: Omit<UnsavedReport, 'user' | 'address'>,
): Promise<void> {
  const graphic = new Graphic(json)
  const geometry = graphic.geometry!
  if (isUnsure && (await isAlreadySaved(url, attributes, geometry))) return
  const record = Object.assign(new ReviewerAttributes(), attributes)
  const task = new ReviewerResultsTask(url)
  const request = isFeature ? task.writeFeatureAsResult(record, graphic) : task.writeResult(record, geometry)
  await delaySignOut<unknown>(request)
}

/** Fields to compare. Reports from other users may have the same values in them. */
const comparedFields = ['sessionId', 'severity', 'reviewStatus', 'reviewTechnician', 'notes'] as const
const day = 86_400_000

/** Whether a recent report has the same content and location. */
async function isAlreadySaved(
  url: string,
  attributes: UnsavedReport['attributes'],
  geometry: Geometry,
): Promise<boolean> {
  const filters = new ReviewerFilters()
  for (const name of comparedFields) {
    const value = attributes[name] || null
    filters.addAttributeFilter(name, name === 'severity' ? Number(value) : value)
  }
  const [yesterday, tomorrow] = [-day, day].map((offset) =>
    new Date(Date.now() + offset).toISOString().slice(0, 19).replace('T', ' '),
  )
  filters.addRangeFilter('reviewDateUtc', yesterday, tomorrow)
  // Someone may have reported the same about another layer.
  filters.addAttributeFilter('FEATUREOBJECTCLASS', attributes.resourceName || null)
  filters.addSpatialFilter(Polygon.fromExtent(withMargin(geometry.getExtent()!)))
  try {
    const { dashboardResult } = await new DashboardTask(url).getDashboardResults('SESSIONID', filters)
    return dashboardResult.counts.length > 0
  } catch (error) {
    // Not every service supports this query.
    if (isOutcomeUnknown(error)) throw error
    return false
  }
}
