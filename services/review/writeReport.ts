import type { Context } from '../Endpoints'
import applyEdits from '../features/applyEdits'
import { admitEditor } from '../features/rights'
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
const attributes: Record<string, string> = {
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
  return write(context, call, { geometry })
}

/** Like `writeResult`, but for an existing feature. */
export function writeFeatureAsResult(context: Context, call: ServiceCall) {
  return write(context, call, readJson<Feature | null>(call.parameters.feature ?? 'null', 'feature') ?? {})
}

async function write(context: Context, call: ServiceCall, { geometry, attributes: of }: Feature) {
  admitEditor(context, call)
  const { service, parameters } = call
  const given = readJson<Record<string, unknown> | null>(
    parameters.reviewerAttributes ?? 'null',
    'reviewerAttributes',
  )
  const report = Object.fromEntries(
    Object.entries(given ?? {}).map(([name, value]) => {
      if (!Object.hasOwn(attributes, name))
        throw new ServiceFault(400, `A report has no attribute "${name}".`)
      return [attributes[name], value === '' ? null : value]
    }),
  )
  if (!geometry) return refusal('The report has no location.')
  const kind = kindOf(geometry)
  const layer = reportLayers(service).find(({ geometryType }) => geometryType === kind)
  if (!layer) return refusal('Only points, lines and areas can be reported.')
  const [session] = await context.database.query(
    'SELECT 1 AS found FROM review_sessions WHERE "OBJECTID"::text = $1',
    [String(report.sessionid ?? 1)],
  )
  if (!session) return refusal(`There is no session ${report.sessionid}.`)
  const feature = Number(Object.entries(of ?? {}).find(([name]) => /(^|\.)(objectid|fid)$/i.test(name))?.[1])
  const record = {
    ...report,
    reviewdateutc: Date.now(),
    featureid: Number.isInteger(feature) ? feature : null,
  }
  const { addResults } = await applyEdits(context, {
    ...call,
    layer,
    parameters: { adds: JSON.stringify([{ geometry, attributes: record }]) },
  })
  const [{ error }] = addResults
  return error ? refusal(error.message) : { result: 'success', messages: [] }
}

function refusal(message: string) {
  return { result: 'error', messages: [message] }
}
