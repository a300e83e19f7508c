import { statuses } from '../database/reportTable'
import type { Context, Endpoints } from '../Endpoints'
import applyEdits from '../features/applyEdits'
import { requireEditor } from '../features/rights'
import { registerServiceAction, registerServiceOperation, type ServiceCall } from '../layers/layerOperation'
import ServiceFault from '../ServiceFault'
import { countableNames } from './fields'
import readFilters from './readFilters'
import { clauseOf, countReports, listReports } from './readReports'
import updateStatus from './updateStatus'
import { writeFeatureAsResult, writeResult } from './writeReport'

/** The extension of map services that stores and counts reports about errors in the data, and updates their status. */
const review: Endpoints = (server, context) => {
  const { database } = context
  const createRegister =
    (register: typeof registerServiceAction) => (path: string, handler: (call: ServiceCall) => unknown) =>
      register(server, context, ['MapServer'], `/exts/Vettra${path}`, (call) => {
        if (!call.service.review) throw new ServiceFault(404, 'This service doesn’t accept reports.')
        return handler(call)
      })
  const [registerOperation, registerAction] = [
    createRegister(registerServiceOperation),
    createRegister(registerServiceAction),
  ]
  const filtersOf = ({ service, parameters }: ServiceCall) =>
    readFilters(database, service, parameters.filtersArray)

  registerOperation('/Utilities/getLifecycleStatusStrings', () => ({
    lifecycleStatusString: Object.entries(statuses).map(([code, { name }]) => ({
      descriptionCode: Number(code),
      descriptionString: name,
    })),
  }))
  registerOperation('/Utilities/getReviewerSessions', async () => ({
    sessionAttributes: await querySessions(context),
  }))
  registerAction('/Utilities/createReviewerSession', (call) => openSession(context, call))

  registerOperation('/Dashboard', () => ({ reviewerResultsBy: countableNames.map((name) => ({ name })) }))
  for (const path of ['', '/filter'])
    registerOperation(`/Dashboard/reviewerResultsBy/:field${path}`, async (call) => {
      const { field } = call.request.params as { field: string }
      return countReports(database, call.service, field, await filtersOf(call))
    })

  registerOperation('/ReviewerResults/getResults', async (call) =>
    listReports(database, call.service, await filtersOf(call)),
  )
  registerOperation('/ReviewerResults/getLayerDefinition', async (call) => ({
    whereClause: await clauseOf(database, call.service, await filtersOf(call)),
  }))
  registerAction('/ReviewerResults/writeResult', (call) => writeResult(context, call))
  registerAction('/ReviewerResults/writeFeatureAsResult', (call) => writeFeatureAsResult(context, call))
  registerAction('/ReviewerResults/updateLifecycleStatus', (call) => updateStatus(context, call))
}
export default review

function querySessions({ database }: Context, id?: number) {
  return database.query(
    `SELECT "OBJECTID" AS "sessionId", sessionname AS "sessionName", coalesce(username, '') AS "userName",
      coalesce(versionname, '') AS "versionName"
    FROM review_sessions WHERE $1::int IS NULL OR "OBJECTID" = $1::int ORDER BY "OBJECTID"`,
    [id ?? null],
  )
}

async function openSession(context: Context, call: ServiceCall) {
  requireEditor(context, call)
  const { service, user, parameters } = call
  const layer = service.layers.find(({ table }) => table === 'review_sessions')!
  const attributes = { sessionname: parameters.sessionName || null, username: user, opened: Date.now() }
  const { addResults } = await applyEdits(context, {
    ...call,
    layer,
    parameters: { adds: JSON.stringify([{ attributes }]) },
  })
  const [{ objectId, error }] = addResults
  if (error) throw new ServiceFault(error.code, error.message, error.details)
  const [sessionAttributes] = await querySessions(context, objectId!)
  return { sessionAttributes }
}
