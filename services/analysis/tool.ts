import type Database from '../database/Database'
import { type ReferenceJson, readReference } from '../geometry/references'
import { readArea } from '../layers/Area'
import type { Given, Input, Inputs, Run, Task } from '../processing/Task'
import ServiceFault from '../ServiceFault'
import { answerCollection, itemFor, keepResult } from './results'
import { basicPrivileges } from './rights'
import type Sheet from './Sheet'
import Workspace from './Workspace'

interface Tool<I extends Inputs, Output extends string> {
  label: string
  description: string
  /** The privileges that users need in addition to `basicPrivileges`. */
  privileges?: string[]
  inputs: I
  /** The labels of the results, by name. */
  outputs: Record<Output, string>
  run(values: Given<I>, work: Workspace): Promise<Partial<Record<Output, Sheet>>>
}

interface Surroundings {
  extent?: { xmin: number; ymin: number; xmax: number; ymax: number; spatialReference?: ReferenceJson }
  outSR?: ReferenceJson | number
}

/** Every tool also has these parameters. */
export const common = {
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
  run: work,
  privileges = [],
  ...description
}: Tool<I, Output>): Task {
  return {
    ...description,
    privileges: [...basicPrivileges, ...privileges],
    inputs: { ...description.inputs, ...common },
    outputs: Object.fromEntries(
      Object.entries<string>(description.outputs).map(([name, label]) => [
        name,
        { label, dataType: 'GPString' },
      ]),
    ),
    run: ({ context, outputName, ...values }, run) =>
      inWorkspace(run, context as unknown as string, async (workspace, outSR) => {
        // Report an invalid name for the result before the work starts.
        const item = () => itemFor(workspace, outputName as unknown as string)
        if (outputName) await item()
        const made = await work(values as Given<I>, workspace)
        const results: [string, Sheet][] = []
        for (const [name, sheet] of Object.entries<Sheet | undefined>(made))
          if (sheet) results.push([name, await workspace.finish(sheet)])
        for (const [, { name, count }] of results) if (!count) run.warn(`"${name}" is empty.`)
        run.signal.throwIfAborted()
        // The item may have changed in the meantime.
        if (outputName) return keepResult(workspace, results, await item())
        return answerCollection(workspace, results, outSR)
      }),
  }
}

/** Milliseconds until users are told that the analysis hasn’t started yet. */
const patience = 5000

/** Runs an analysis with temporary tables, and within the extent that the request specifies. */
export async function inWorkspace<T>(
  run: Run,
  context: string | undefined,
  work: (workspace: Workspace, outSR: string) => Promise<T>,
): Promise<T> {
  const { extent, outSR } = readSurroundings(context)
  const { database } = run.context
  const system = JSON.stringify(extent?.spatialReference ?? { wkid: 102100 })
  const area = extent && (await readArea(database, extent, await readReference(database, system), 0))
  const wanted = (outSR ? JSON.stringify(outSR) : run.outSR?.trim()) || '{"wkid":102100,"latestWkid":3857}'
  const waiting = setTimeout(() => run.say('The analysis is waiting for its turn.'), patience)
  const begin = async (workshop: Database) => {
    clearTimeout(waiting)
    run.begin()
    const workspace = new Workspace(run, workshop, area)
    try {
      return await work(workspace, wanted)
    } finally {
      await workspace.close()
    }
  }
  return database.workshop(begin, run.signal).finally(() => clearTimeout(waiting))
}

function readSurroundings(text = '{}'): Surroundings {
  try {
    const read = JSON.parse(text) as Surroundings | null
    if (read && typeof read === 'object') return read
  } catch {
    // The fault below says what is wrong.
  }
  throw new ServiceFault(400, 'The parameter "context" isn’t a JSON object.')
}
