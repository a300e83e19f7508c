import type Geometry from '../../geometry/Geometry'
import Polygon from '../../geometry/Polygon'
import withMargin from '../../geometry/withMargin'
import Graphic, { type GraphicJSON } from '../../graphic'
import { isUnanswered } from '../../layers/features/deliver'
import beforeSignOut from '../../unsaved/beforeSignOut'
import type { KeptWork } from '../../unsaved/keepWork'
import DashboardTask from './DashboardTask'
import ReviewerAttributes from './ReviewerAttributes'
import ReviewerFilters from './ReviewerFilters'
import ReviewerResultsTask from './ReviewerResultsTask'

/** A stored report, which another page can send. */
export interface KeptReport extends KeptWork {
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

/** Has a service save a report, but only once. */
export default async function deliverReport(
  url: string,
  { attributes, graphic: json, isFeature, isUnsure }: Omit<KeptReport, 'user' | 'address'>,
): Promise<void> {
  const graphic = new Graphic(json)
  const place = graphic.geometry!
  if (isUnsure && (await hasArrived(url, attributes, place))) return
  const record = Object.assign(new ReviewerAttributes(), attributes)
  const task = new ReviewerResultsTask(url)
  const writing = isFeature ? task.writeFeatureAsResult(record, graphic) : task.writeResult(record, place)
  await beforeSignOut<unknown>(writing)
}

/** Fields to compare. Reports from other users may have the same values in them. */
const told = ['sessionId', 'severity', 'reviewStatus', 'reviewTechnician', 'notes'] as const
const day = 86_400_000

/** Whether a recent report has the same content and location. */
async function hasArrived(
  url: string,
  attributes: KeptReport['attributes'],
  place: Geometry,
): Promise<boolean> {
  const filters = new ReviewerFilters()
  for (const name of told) {
    const value = attributes[name] || null
    filters.addAttributeFilter(name, name === 'severity' ? Number(value) : value)
  }
  const [yesterday, tomorrow] = [-day, day].map((way) =>
    new Date(Date.now() + way).toISOString().slice(0, 19).replace('T', ' '),
  )
  filters.addRangeFilter('reviewDateUtc', yesterday, tomorrow)
  // Someone may have reported the same about another layer.
  filters.addAttributeFilter('FEATUREOBJECTCLASS', attributes.resourceName || null)
  filters.addSpatialFilter(Polygon.fromExtent(withMargin(place.getExtent()!)))
  try {
    const { dashboardResult } = await new DashboardTask(url).getDashboardResults('SESSIONID', filters)
    return dashboardResult.counts.length > 0
  } catch (error) {
    // Not every service supports this query.
    if (isUnanswered(error)) throw error
    return false
  }
}
