import { randomFillSync } from 'node:crypto'
import sharing, { mostPages } from './sharing.mjs'

/** PostgreSQL's functions, and the addresses of its variables. */
let postgres
let setThrew
let hasFailed = false

/**
 * Makes it possible to stop a statement. PostgreSQL and the geometry library check two flags in memory wherever they
 * can stop. Normally, a signal sets these flags, but this thread gets no messages while it works. So it uses shared
 * memory, where other threads can set them.
 */
export const interrupting = {
  name: 'interrupting',
  setup: async (_database, emscriptenOpts) => {
    const { instantiate, Module } = WebAssembly
    const begin = (code, imports) =>
      instantiate.call(WebAssembly, ArrayBuffer.isView(code) ? sharing(code) : code, imports)
    // The first module is the database, and its extensions follow.
    WebAssembly.instantiate = async (code, { env, ...others }) => {
      WebAssembly.instantiate = begin
      const answer = await begin(code, { ...others, env: { ...env, ...callsOf(env) } })
      setThrew = answer.instance.exports.setThrew
      return answer
    }
    WebAssembly.Module = new Proxy(Module, { construct: (_, [code]) => new Module(sharing(code)) })
    const wasmMemory = new WebAssembly.Memory({ initial: 2048, maximum: mostPages, shared: true })
    // Newer versions of Node refuse to fill shared memory in the way that the database uses.
    crypto.getRandomValues = randomFillSync
    const keep = (module) => {
      postgres = module
    }
    const preRun = [...emscriptenOpts.preRun, keep]
    return { emscriptenOpts: { ...emscriptenOpts, wasmMemory, preRun }, init: async () => endStatements() }
  },
}

/** Writing 1 at these places stops the running statement. */
export function flagsOf() {
  return { numbers: postgres.HEAP32, places: ['QueryCancelPending', 'InterruptPending'].map(placeOf) }
}

/** Whether the geometry library has failed since the last call, without being stopped on purpose. */
export function takeFailure() {
  const failed = hasFailed
  hasFailed = false
  return failed
}

/**
 * Replaces the functions that the database uses to call code that can jump out of the call. The original ones treat an
 * exception from the geometry library as the end of the call, and continue as if nothing had happened.
 */
function callsOf({ __indirect_function_table: functions, ...others }) {
  const call = (nothing) =>
    function leave(place, ...given) {
      const stack = postgres.stackSave()
      try {
        return functions.get(place)(...given)
      } catch (error) {
        postgres.stackRestore(stack)
        if (error !== leap) fail(error)
        setThrew(1, 0)
        return nothing
      }
    }
  const names = Object.keys(others).filter((name) => name.startsWith('invoke_'))
  return Object.fromEntries(names.map((name) => [name, call(name.startsWith('invoke_j') ? 0n : undefined)]))
}

/** What the database throws to jump to an error handler. */
const leap = Number.POSITIVE_INFINITY

/** Like `callsOf`, but for exceptions outside such calls. */
function endStatements() {
  const work = postgres._PostgresMainLoopOnce
  postgres._PostgresMainLoopOnce = () => {
    const stack = postgres.stackSave()
    try {
      work()
    } catch (error) {
      postgres.stackRestore(stack)
      fail(error)
    }
  }
}

/** Turns an exception into a database error, so that the database frees everything that the statement used. */
function fail(error) {
  // This is how the database exits.
  if (error?.status !== undefined) throw error
  // The database was in the middle of writing, for example with no space for its log. End this thread, so that another
  // one continues from what was committed.
  if (postgres.HEAP32[placeOf('CritSectionCount')]) process.exit(1)
  const { numbers, places } = flagsOf()
  hasFailed ||= !numbers[places[0]]
  for (const place of places) numbers[place] = 1
  numbers[placeOf('InterruptHoldoffCount')] = 0
  try {
    postgres._ProcessInterrupts()
  } catch (error) {
    if (error !== leap) throw error
  }
}

function placeOf(name) {
  const address = postgres[`_${name}`]
  if (!address) throw new Error(`This version of the embedded database has no "${name}".`)
  return address >> 2
}
