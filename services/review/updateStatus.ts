import { statuses } from '../database/reportTable'
import type { Context } from '../Endpoints'
import applyEdits from '../features/applyEdits'
import { requireEditor } from '../features/rights'
import type { ServiceCall } from '../layers/layerOperation'
import { readCount } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import batchesOf from '../turns/batchesOf'
import { reportLayers } from './fields'
import readFilters from './readFilters'
import { queryReports } from './readReports'

/** Changes the status of all reports that match a filter. If that isn't allowed for a report, the response says why. */
export default async function updateStatus(context: Context, call: ServiceCall) {
  requireEditor(context, call)
  const { service, parameters } = call
  const status = readCount(parameters.lifecycleStatus, 'lifecycleStatus') ?? -1
  const newStatus = statuses[status]
  if (!newStatus) throw new ServiceFault(400, 'The parameter "lifecycleStatus" isn’t a valid report status.')
  const filters = await readFilters(context.database, service, parameters.filtersArray)
  const session = readCount(parameters.sessionId, 'sessionId')
  const clause = [filters.clause, session === undefined ? '' : `sessionid = ${session}`]
  const layers = reportLayers(service)
  const reports = await queryReports<{ layer: number; id: number; record: number; status: number }>(
    context.database,
    service,
    { ...filters, clause: clause.filter(Boolean).join(' AND ') },
    ({ id }) => `${id} AS layer, "OBJECTID" AS id, recordid AS record, lifecyclestatus AS status`,
  )
  // Rejecting a correction counts as verifying it, even though the report has to be reviewed again.
  const step = newStatus.phase === 4 ? 'correction' : 'verification'
  const changes = {
    lifecyclestatus: status,
    [`${step}technician`]: parameters.technicianName || null,
    [`${step}dateutc`]: Date.now(),
  }
  const updateResults: { objectId: number; success: boolean; description: string }[] = []
  const isReady = (report: { status: number }) => statuses[report.status]?.next.includes(status)
  for (const layer of layers) {
    const layerReports = reports.filter((report) => report.layer === layer.id)
    const ready = layerReports.filter(isReady)
    for (const { record, status: oldStatus } of layerReports.filter((report) => !isReady(report))) {
      const description = `The status can't change from "${statuses[oldStatus]?.name}" to "${newStatus.name}".`
      updateResults.push({ objectId: record, success: false, description })
    }
    // A filter can match any number of reports.
    for (const batch of batchesOf(ready)) {
      const updates = batch.map(({ id }) => ({ attributes: { OBJECTID: id, ...changes } }))
      const result = await applyEdits(context, {
        ...call,
        layer,
        parameters: { updates: JSON.stringify(updates), rollbackOnFailure: 'false' },
      })
      for (const [index, { success, error }] of result.updateResults.entries())
        updateResults.push({ objectId: batch[index].record, success, description: error?.message ?? '' })
    }
  }
  return { updateResults }
}
