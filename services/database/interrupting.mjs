import { randomFillSync } from 'node:crypto'
import sharing, { mostPages } from './sharing.mjs'

/** PostgreSQL's functions, and the places of its variables. */
let postgres
let setThrew
let hasFailed = false

/**
 * PostgreSQL looks at two flags in its memory wherever it can stop, and so does the geometry library. Elsewhere a
 * signal sets them; this thread hears of nothing while it works. So its memory is one that others can write to.
 */
export const interrupting = {
  name: 'interrupting',
  setup: async (_database, emscriptenOpts) => {
    const { instantiate, Module } = WebAssembly
    const begin = (code, imports) =>
      instantiate.call(WebAssembly, ArrayBuffer.isView(code) ? sharing(code) : code, imports)
    // The database is the first, its extensions follow.
    WebAssembly.instantiate = async (code, { env, ...others }) => {
      WebAssembly.instantiate = begin
      const answer = await begin(code, { ...others, env: { ...env, ...callsOf(env) } })
      setThrew = answer.instance.exports.setThrew
      return answer
    }
    WebAssembly.Module = new Proxy(Module, { construct: (_, [code]) => new Module(sharing(code)) })
    const wasmMemory = new WebAssembly.Memory({ initial: 2048, maximum: mostPages, shared: true })
    // Newer versions of Node refuse to fill such a memory in the way that the database asks for it.
    crypto.getRandomValues = randomFillSync
    const keep = (module) => {
      postgres = module
    }
    const preRun = [...emscriptenOpts.preRun, keep]
    return { emscriptenOpts: { ...emscriptenOpts, wasmMemory, preRun }, init: async () => endStatements() }
  },
}

/** Ones in these places stop the running statement. */
export function flagsOf() {
  return { numbers: postgres.HEAP32, places: ['QueryCancelPending', 'InterruptPending'].map(placeOf) }
}

/** Whether the geometry library has failed, through nobody's wish, since this was last asked. */
export function takeFailure() {
  const failed = hasFailed
  hasFailed = false
  return failed
}

/**
 * The functions by which the database calls what it may leap out of. Its own take an exception of the geometry library
 * for the end of the call, and go on as if nothing had happened.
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

/** What is thrown where the database leaps to whoever handles an error. */
const leap = Number.POSITIVE_INFINITY

/** The same for what no such function calls. */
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

/** Makes an exception an error of the database's, which then gives back all that the statement took. */
function fail(error) {
  // Its own way out of everything.
  if (error?.status !== undefined) throw error
  // Amid its writing, as when the disk has no room for its log: another thread goes on from what was committed.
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
