import addTo from '../addTo'
import type { LayerEntry } from '../catalog/types'
import type Database from '../database/Database'
import { DatabaseError, isUncomputable, type Row, type Statement } from '../database/Database'
import faultOf from '../database/faultOf'
import { makeValid, withSharedCorners } from '../geometry/Operation'
import placeShapes, { type GivenShape } from '../geometry/placeShapes'
import ServiceFault from '../ServiceFault'
import Pause from '../turns/Pause'
import portionsOf from '../turns/portionsOf'
import { type Cells, change, deletion, insertion, markEdited } from './writeRecord'

export interface Result {
  objectId: number | null
  globalId: string | null
  success: boolean
  error?: { code: number; message: string; details: string[] }
}

/** What to do with a record. */
export interface Work {
  /** Creates the statement that does this for many records. */
  write: typeof insertion
  cells: Cells
  objectId?: number
  globalId?: string | null
}

/** A record to add, change, or delete, and the result. */
export interface Task extends Partial<Work> {
  result: Result
}

/** Runs all tasks or none, or without `all`, every task that can succeed. The results are stored in the tasks. */
export default async function carryOut(database: Database, layer: LayerEntry, tasks: Task[], all: boolean) {
  const isLost = () => all && tasks.some(({ result }) => result.error)
  for (const some of unplaced(tasks)) if (!isLost()) await place(database, layer, some)
  if (isLost()) takeBack(tasks)
  else if (all) await runTogether(database, layer, tasks)
  else await runEach(database, layer, tasks)
}

/** The SQL that makes an area valid and clockwise. */
const outline = (shape = 'g') =>
  `ST_ForcePolygonCW(CASE WHEN ST_IsValid(g) THEN g ELSE ST_CollectionExtract(${makeValid(shape)}, 3) END)`

/** The tasks with shapes that have to be prepared before they can be stored, by coordinate system. */
function unplaced(tasks: Task[]): Task[][] {
  const systems = new Map<number, Task[]>()
  for (const task of tasks) {
    const { shape } = task.cells ?? {}
    if (!shape || typeof shape === 'string') continue
    addTo(systems, shape.srid, task)
  }
  return [...systems.values()].flatMap(inPortions)
}

async function place(database: Database, { geometryType }: LayerEntry, some: Task[]) {
  const isArea = geometryType === 'corvaneGeometryPolygon'
  await tellFaulty(some, async (some) => {
    const given = some.map(({ cells }) => cells!.shape as GivenShape)
    const shapes = await placeShapes(database, given, isArea ? outline() : undefined).catch((error) => {
      // If there are several shapes, let `tellFaulty` find the faulty one first. The others are then stored as they
      // would be without it.
      if (!isArea || some.length > 1 || !isUncomputable(error)) throw error
      return placeShapes(database, given, outline(withSharedCorners('g')))
    })
    for (const [index, shape] of shapes.entries()) some[index].cells!.shape = shape
  })
}

/** Up to this many batches, nobody minds waiting. A small edit has one each for adding, changing, and deleting. */
const mostAtOnce = 3

async function runTogether(database: Database, layer: LayerEntry, tasks: Task[]) {
  if (!tasks.length) return
  const portions = inPortions(tasks)
  const statements = [markEdited(layer)]
  const pause = new Pause()
  for (const some of portions) {
    statements.push(statementOf(layer, some))
    if (pause.isDue) await pause.take()
  }
  try {
    const [, ...rows] = await database.transaction(statements, portions.length > mostAtOnce)
    for (const [index, some] of portions.entries()) succeed(some, rows[index])
  } catch (error) {
    const faulty = error instanceof DatabaseError && portions[error.statement - 1]
    if (!faulty) throw error
    // This always fails, so the transactions below save nothing, and only show which tasks are faulty.
    const failure = { text: 'SELECT', required: 2 }
    await tellFaulty(faulty, (some) =>
      database.transaction([statementOf(layer, some), failure]).catch((error) => {
        if (error.statement !== 1) throw error
      }),
    )
    if (!faulty.some(({ result }) => result.error)) throw error
    takeBack(tasks)
  }
}

async function runEach(database: Database, layer: LayerEntry, tasks: Task[]) {
  try {
    for (const some of inPortions(tasks.filter(({ result }) => !result.error)))
      await tellFaulty(some, async (some) => {
        const [rows] = await database.transaction([statementOf(layer, some), markEdited(layer)])
        succeed(some, rows)
      })
  } catch (error) {
    // The database is unavailable, but what was saved before remains.
    if (!(error instanceof ServiceFault)) throw error
    takeBack(tasks, error)
  }
}

/** Divides tasks into batches for one statement each, in the order of the request. */
function inPortions(tasks: Task[]): Task[][] {
  return [insertion, change, deletion].flatMap((write) =>
    portionsOf(
      tasks.filter((task) => task.write === write),
      ({ cells: { shape = '' } = {} }) => (typeof shape === 'object' ? (shape?.text ?? '') : shape).length,
    ),
  )
}

function statementOf(layer: LayerEntry, some: Task[]): Statement {
  return some[0].write!(
    layer,
    some.map(({ cells }) => cells!),
  )
}

/** Works on many tasks at once. If that fails, tries smaller and smaller batches to find out which tasks are faulty. */
async function tellFaulty(some: Task[], work: (some: Task[]) => Promise<unknown>) {
  try {
    await work(some)
  } catch (error) {
    if (!(error instanceof DatabaseError)) throw error
    if (some.length === 1) return fail(some[0], error)
    const size = Math.ceil(some.length / 10)
    for (let from = 0; from < some.length; from += size) await tellFaulty(some.slice(from, from + size), work)
  }
}

const together = new ServiceFault(424, 'Not saved because another record in the same edit failed.')

function takeBack(tasks: Task[], error = together) {
  for (const task of tasks) if (!task.result.error && !task.result.success) fail(task, error)
}

/** Marks the tasks as successful, and stores the IDs of new records. */
function succeed(some: Task[], rows: Row[]) {
  for (const [index, { write, result }] of some.entries()) {
    if (write === insertion) {
      result.objectId = Number(rows[index].id)
      result.globalId = (rows[index].global_id as string | undefined) ?? null
    }
    result.success = true
  }
}

/** The user can check the record, and send the edit again. */
export const outdated = new ServiceFault(412, 'Someone else has changed this record in the meantime.')

export function fail({ result, cells }: Task, error: unknown) {
  let fault = error instanceof ServiceFault ? error : faultOf(error)
  // A record that wasn't found may only have changed.
  if (fault?.code === 404 && cells?.['']?.stamp) fault = outdated
  const { code, message, details } = fault ?? new ServiceFault(500, (error as Error).message)
  result.error = { code, message, details }
}
