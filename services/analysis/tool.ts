import type Database from '../database/Database'
import { type ReferenceJson, readSpatialReference } from '../geometry/references'
import { readArea } from '../layers/Area'
import type { Input, Inputs, InputValues, Run, Task } from '../processing/Task'
import ServiceFault from '../ServiceFault'
import type AnalysisTable from './AnalysisTable'
import { basicPrivileges } from './privileges'
import { itemFor, saveResults, toCollections } from './results'
import Workspace from './Workspace'

interface Tool<I extends Inputs, Output extends string> {
  label: string
  description: string
  /** The privileges that users need in addition to `basicPrivileges`. */
  privileges?: string[]
  inputs: I
  /** The labels of the results, by name. */
  outputs: Record<Output, string>
  run(values: InputValues<I>, workspace: Workspace): Promise<Partial<Record<Output, AnalysisTable>>>
}

interface AnalysisContext {
  extent?: { xmin: number; ymin: number; xmax: number; ymax: number; spatialReference?: ReferenceJson }
  outSR?: ReferenceJson | number
}

/** Every tool also has these parameters. */
export const commonInputs = {
  context: {
    label: 'Context',
    dataType: 'GPString',
    description:
      'A JSON object: "extent" limits the area to analyze, and "outSR" is the spatial reference of the returned features.',
    optional: true,
  },
  outputName: {
    label: 'Result name',
    dataType: 'GPString',
    description:
      'A name, or a JSON object with "serviceProperties" and "itemProperties". If you enter one, the result is saved as an item in the portal; otherwise, the features are returned directly.',
    optional: true,
  },
} satisfies Inputs

/**
 * A layer as a parameter: its URL (`url`, `filter`, `serviceToken`), or its features (`layerDefinition`, `featureSet`).
 */
export function layer(label: string, description?: string) {
  return { label, description, dataType: 'GPString' } as const satisfies Input
}

export function layers(label: string, description?: string) {
  return { label, description, dataType: 'GPMultiValue:GPString' } as const satisfies Input
}

export default function tool<const I extends Inputs, const Output extends string>({
  run: runTool,
  privileges = [],
  ...description
}: Tool<I, Output>): Task {
  return {
    ...description,
    privileges: [...basicPrivileges, ...privileges],
    inputs: { ...description.inputs, ...commonInputs },
    outputs: Object.fromEntries(
      Object.entries<string>(description.outputs).map(([name, label]) => [
        name,
        { label, dataType: 'GPString' },
      ]),
    ),
    run: ({ context, outputName, ...values }, run) =>
      runInWorkspace(run, context as unknown as string, async (workspace, outSR) => {
        // Report an invalid name for the result before the work starts.
        const item = () => itemFor(workspace, outputName as unknown as string)
        if (outputName) await item()
        const created = await runTool(values as InputValues<I>, workspace)
        const results: [string, AnalysisTable][] = []
        for (const [name, table] of Object.entries<AnalysisTable | undefined>(created))
          if (table) results.push([name, await workspace.restoreFieldNames(table)])
        for (const [, { name, count }] of results) if (!count) run.warn(`"${name}" is empty.`)
        run.signal.throwIfAborted()
        // The item may have changed in the meantime.
        if (outputName) return saveResults(workspace, results, await item())
        return toCollections(workspace, results, outSR)
      }),
  }
}

/** Milliseconds until users are told that the analysis hasn’t started yet. */
const noticeDelay = 5000

/** Runs an analysis with temporary tables, and within the extent that the request specifies. */
export async function runInWorkspace<T>(
  run: Run,
  context: string | undefined,
  analyze: (workspace: Workspace, outSR: string) => Promise<T>,
): Promise<T> {
  const { extent, outSR } = readContext(context)
  const { database } = run.context
  const referenceJson = JSON.stringify(extent?.spatialReference ?? { wkid: 102100 })
  const area =
    extent && (await readArea(database, extent, await readSpatialReference(database, referenceJson), 0))
  const outReference =
    (outSR ? JSON.stringify(outSR) : run.outSR?.trim()) || '{"wkid":102100,"latestWkid":3857}'
  const noticeTimer = setTimeout(() => run.info('The analysis is waiting for its turn.'), noticeDelay)
  const start = async (scratchDatabase: Database) => {
    clearTimeout(noticeTimer)
    run.begin()
    const workspace = new Workspace(run, scratchDatabase, area)
    try {
      return await analyze(workspace, outReference)
    } finally {
      await workspace.close()
    }
  }
  return database.scratchDatabase(start, run.signal).finally(() => clearTimeout(noticeTimer))
}

function readContext(text = '{}'): AnalysisContext {
  try {
    const value = JSON.parse(text) as AnalysisContext | null
    if (value && typeof value === 'object') return value
  } catch {
    // The fault below says what is wrong.
  }
  throw new ServiceFault(400, 'The parameter "context" isn’t a JSON object.')
}
