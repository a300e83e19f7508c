import type { Context } from '../Endpoints'
import applyEdits from '../features/applyEdits'
import { requireEditor } from '../features/rights'
import { type GeometryJson, kindOf } from '../geometry/json'
import type { ServiceCall } from '../layers/layerOperation'
import { readJson } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import { reportLayers } from './fields'

interface Feature {
  geometry?: GeometryJson | null
  attributes?: Record<string, unknown> | null
}

/** The attributes of a report in requests, and the fields that store them. */
const fieldsByAttribute: Record<string, string> = {
  sessionId: 'sessionid',
  severity: 'severity',
  resourceName: 'origintable',
  reviewStatus: 'reviewstatus',
  reviewTechnician: 'reviewtechnician',
  notes: 'notes',
  subtype: 'subtype',
  lifecycleStatus: 'lifecyclestatus',
}

/** Stores a report about a location. If that fails, the response says why. */
export function writeResult(context: Context, call: ServiceCall) {
  const geometry = readJson<GeometryJson>(call.parameters.geometry ?? 'null', 'geometry')
  return storeReport(context, call, { geometry })
}

/** Like `writeResult`, but for an existing feature. */
export function writeFeatureAsResult(context: Context, call: ServiceCall) {
  return storeReport(
    context,
    call,
    readJson<Feature | null>(call.parameters.feature ?? 'null', 'feature') ?? {},
  )
}

async function storeReport(
  context: Context,
  call: ServiceCall,
  { geometry, attributes: featureAttributes }: Feature,
) {
  requireEditor(context, call)
  const { service, parameters } = call
  const reviewerAttributes = readJson<Record<string, unknown> | null>(
    parameters.reviewerAttributes ?? 'null',
    'reviewerAttributes',
  )
  const report = Object.fromEntries(
    Object.entries(reviewerAttributes ?? {}).map(([name, value]) => {
      if (!Object.hasOwn(fieldsByAttribute, name))
        throw new ServiceFault(400, `A report has no attribute "${name}".`)
      return [fieldsByAttribute[name], value === '' ? null : value]
    }),
  )
  if (!geometry) return createError('The report has no location.')
  const kind = kindOf(geometry)
  const layer = reportLayers(service).find(({ geometryType }) => geometryType === kind)
  if (!layer) return createError('Only points, lines and areas can be reported.')
  const [session] = await context.database.query(
    'SELECT 1 AS found FROM review_sessions WHERE "OBJECTID"::text = $1',
    [String(report.sessionid ?? 1)],
  )
  if (!session) return createError(`There is no session ${report.sessionid}.`)
  const featureId = Number(
    Object.entries(featureAttributes ?? {}).find(([name]) => /(^|\.)(objectid|fid)$/i.test(name))?.[1],
  )
  const record = {
    ...report,
    reviewdateutc: Date.now(),
    featureid: Number.isInteger(featureId) ? featureId : null,
  }
  const { addResults } = await applyEdits(context, {
    ...call,
    layer,
    parameters: { adds: JSON.stringify([{ geometry, attributes: record }]) },
  })
  const [{ error }] = addResults
  return error ? createError(error.message) : { result: 'success', messages: [] }
}

function createError(message: string) {
  return { result: 'error', messages: [message] }
}
