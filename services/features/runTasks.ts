import addTo from '../addTo'
import type { LayerEntry } from '../catalog/types'
import type Database from '../database/Database'
import { DatabaseError, isGeometryFailure, type Row, type Statement } from '../database/Database'
import faultOf from '../database/faultOf'
import { makeValid, withSharedCorners } from '../geometry/Operation'
import projectShapes, { type SourceShape } from '../geometry/projectShapes'
import ServiceFault from '../ServiceFault'
import batchesOf from '../turns/batchesOf'
import Pause from '../turns/Pause'
import { type Cells, deleteStatement, insertStatement, markEdited, updateStatement } from './writeRecord'

export interface Result {
  objectId: number | null
  globalId: string | null
  success: boolean
  error?: { code: number; message: string; details: string[] }
}

/** What to do with a record. */
export interface RecordChange {
  /** Creates the statement that does this for many records. */
  write: typeof insertStatement
  cells: Cells
  objectId?: number
  globalId?: string | null
}

/** A record to add, change, or delete, and the result. */
export interface Task extends Partial<RecordChange> {
  result: Result
}

/** Runs all tasks or none, or without `isAtomic`, every task that can succeed. The results are stored in the tasks. */
export default async function runTasks(
  database: Database,
  layer: LayerEntry,
  tasks: Task[],
  isAtomic: boolean,
) {
  const hasFailed = () => isAtomic && tasks.some(({ result }) => result.error)
  for (const batch of tasksToPrepare(tasks)) if (!hasFailed()) await prepareShapes(database, layer, batch)
  if (hasFailed()) failRemaining(tasks)
  else if (isAtomic) await runAtomically(database, layer, tasks)
  else await runIndividually(database, layer, tasks)
}

/** The SQL that makes an area valid and clockwise. */
const validAreaSql = (shape = 'g') =>
  `ST_ForcePolygonCW(CASE WHEN ST_IsValid(g) THEN g ELSE ST_CollectionExtract(${makeValid(shape)}, 3) END)`

/** The tasks with shapes that have to be prepared before they can be stored, by coordinate system. */
function tasksToPrepare(tasks: Task[]): Task[][] {
  const tasksBySystem = new Map<number, Task[]>()
  for (const task of tasks) {
    const { shape } = task.cells ?? {}
    if (!shape || typeof shape === 'string') continue
    addTo(tasksBySystem, shape.srid, task)
  }
  return [...tasksBySystem.values()].flatMap(inBatches)
}

async function prepareShapes(database: Database, { geometryType }: LayerEntry, batch: Task[]) {
  const isArea = geometryType === 'corvaneGeometryPolygon'
  await findFaulty(batch, async (batch) => {
    const originals = batch.map(({ cells }) => cells!.shape as SourceShape)
    const shapes = await projectShapes(database, originals, isArea ? validAreaSql() : undefined).catch(
      (error) => {
        // If there are several shapes, let `findFaulty` find the faulty one first. The others are then stored as they
        // would be without it.
        if (!isArea || batch.length > 1 || !isGeometryFailure(error)) throw error
        return projectShapes(database, originals, validAreaSql(withSharedCorners('g')))
      },
    )
    for (const [index, shape] of shapes.entries()) batch[index].cells!.shape = shape
  })
}

/** Up to this many batches, nobody minds waiting. A small edit has one each for adding, changing, and deleting. */
const maxQuickBatches = 3

async function runAtomically(database: Database, layer: LayerEntry, tasks: Task[]) {
  if (!tasks.length) return
  const batches = inBatches(tasks)
  const statements = [markEdited(layer)]
  const pause = new Pause()
  for (const batch of batches) {
    statements.push(statementOf(layer, batch))
    if (pause.isDue) await pause.take()
  }
  try {
    const [, ...rows] = await database.transaction(statements, batches.length > maxQuickBatches)
    for (const [index, batch] of batches.entries()) succeed(batch, rows[index])
  } catch (error) {
    const faulty = error instanceof DatabaseError && batches[error.statementIndex - 1]
    if (!faulty) throw error
    // This always fails, so the transactions below save nothing, and only show which tasks are faulty.
    const failingStatement = { text: 'SELECT', required: 2 }
    await findFaulty(faulty, (batch) =>
      database.transaction([statementOf(layer, batch), failingStatement]).catch((error) => {
        if (error.statementIndex !== 1) throw error
      }),
    )
    if (!faulty.some(({ result }) => result.error)) throw error
    failRemaining(tasks)
  }
}

async function runIndividually(database: Database, layer: LayerEntry, tasks: Task[]) {
  try {
    for (const batch of inBatches(tasks.filter(({ result }) => !result.error)))
      await findFaulty(batch, async (batch) => {
        const [rows] = await database.transaction([statementOf(layer, batch), markEdited(layer)])
        succeed(batch, rows)
      })
  } catch (error) {
    // The database is unavailable, but what was saved before remains.
    if (!(error instanceof ServiceFault)) throw error
    failRemaining(tasks, error)
  }
}

/** Divides tasks into batches for one statement each, in the order of the request. */
function inBatches(tasks: Task[]): Task[][] {
  return [insertStatement, updateStatement, deleteStatement].flatMap((write) =>
    batchesOf(
      tasks.filter((task) => task.write === write),
      ({ cells: { shape = '' } = {} }) => (typeof shape === 'object' ? (shape?.text ?? '') : shape).length,
    ),
  )
}

function statementOf(layer: LayerEntry, batch: Task[]): Statement {
  return batch[0].write!(
    layer,
    batch.map(({ cells }) => cells!),
  )
}

/** Works on many tasks at once. If that fails, tries smaller and smaller batches to find out which tasks are faulty. */
async function findFaulty(batch: Task[], run: (batch: Task[]) => Promise<unknown>) {
  try {
    await run(batch)
  } catch (error) {
    if (!(error instanceof DatabaseError)) throw error
    if (batch.length === 1) return fail(batch[0], error)
    const size = Math.ceil(batch.length / 10)
    for (let from = 0; from < batch.length; from += size)
      await findFaulty(batch.slice(from, from + size), run)
  }
}

const rolledBackFault = new ServiceFault(424, 'Not saved because another record in the same edit failed.')

function failRemaining(tasks: Task[], error = rolledBackFault) {
  for (const task of tasks) if (!task.result.error && !task.result.success) fail(task, error)
}

/** Marks the tasks as successful, and stores the IDs of new records. */
function succeed(batch: Task[], rows: Row[]) {
  for (const [index, { write, result }] of batch.entries()) {
    if (write === insertStatement) {
      result.objectId = Number(rows[index].id)
      result.globalId = (rows[index].global_id as string | undefined) ?? null
    }
    result.success = true
  }
}

/** The user can check the record, and send the edit again. */
export const outdatedFault = new ServiceFault(412, 'Someone else has changed this record in the meantime.')

export function fail({ result, cells }: Task, error: unknown) {
  let fault = error instanceof ServiceFault ? error : faultOf(error)
  // A record that wasn't found may only have changed.
  if (fault?.code === 404 && cells?.['']?.stamp) fault = outdatedFault
  const { code, message, details } = fault ?? new ServiceFault(500, (error as Error).message)
  result.error = { code, message, details }
}
