import { randomFillSync } from 'node:crypto'
import useSharedMemory, { maxPages } from './useSharedMemory.mjs'

/** PostgreSQL's functions, and the addresses of its variables. */
let postgres
let setThrew
let hasFailed = false

/**
 * Makes it possible to stop a statement. PostgreSQL and the geometry library check two flags in memory wherever they
 * can stop. Normally, a signal sets these flags, but this thread gets no messages while it works. So it uses shared
 * memory, where other threads can set them.
 */
export const interruptExtension = {
  name: 'interrupting',
  setup: async (_database, emscriptenOpts) => {
    const { instantiate, Module } = WebAssembly
    const instantiateShared = (code, imports) =>
      instantiate.call(WebAssembly, ArrayBuffer.isView(code) ? useSharedMemory(code) : code, imports)
    // The first module is the database, and its extensions follow.
    WebAssembly.instantiate = async (code, { env, ...others }) => {
      WebAssembly.instantiate = instantiateShared
      const result = await instantiateShared(code, { ...others, env: { ...env, ...wrapCalls(env) } })
      setThrew = result.instance.exports.setThrew
      return result
    }
    WebAssembly.Module = new Proxy(Module, { construct: (_, [code]) => new Module(useSharedMemory(code)) })
    const wasmMemory = new WebAssembly.Memory({ initial: 2048, maximum: maxPages, shared: true })
    // Newer versions of Node refuse to fill shared memory in the way that the database uses.
    crypto.getRandomValues = randomFillSync
    const captureModule = (module) => {
      postgres = module
    }
    const preRun = [...emscriptenOpts.preRun, captureModule]
    return { emscriptenOpts: { ...emscriptenOpts, wasmMemory, preRun }, init: async () => wrapMainLoop() }
  },
}

/** Writing 1 at these indexes stops the running statement. */
export function getFlags() {
  return { numbers: postgres.HEAP32, indexes: ['QueryCancelPending', 'InterruptPending'].map(heapIndexOf) }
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
function wrapCalls({ __indirect_function_table: functions, ...others }) {
  const createCall = (defaultResult) =>
    function invoke(index, ...args) {
      const stack = postgres.stackSave()
      try {
        return functions.get(index)(...args)
      } catch (error) {
        postgres.stackRestore(stack)
        if (error !== longJump) fail(error)
        setThrew(1, 0)
        return defaultResult
      }
    }
  const names = Object.keys(others).filter((name) => name.startsWith('invoke_'))
  return Object.fromEntries(
    names.map((name) => [name, createCall(name.startsWith('invoke_j') ? 0n : undefined)]),
  )
}

/** What the database throws to jump to an error handler. */
const longJump = Number.POSITIVE_INFINITY

/** Like `wrapCalls`, but for exceptions outside such calls. */
function wrapMainLoop() {
  const mainLoop = postgres._PostgresMainLoopOnce
  postgres._PostgresMainLoopOnce = () => {
    const stack = postgres.stackSave()
    try {
      mainLoop()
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
  if (postgres.HEAP32[heapIndexOf('CritSectionCount')]) process.exit(1)
  const { numbers, indexes } = getFlags()
  hasFailed ||= !numbers[indexes[0]]
  for (const flag of indexes) numbers[flag] = 1
  numbers[heapIndexOf('InterruptHoldoffCount')] = 0
  try {
    postgres._ProcessInterrupts()
  } catch (error) {
    if (error !== longJump) throw error
  }
}

function heapIndexOf(name) {
  const address = postgres[`_${name}`]
  if (!address) throw new Error(`This version of the embedded database has no "${name}".`)
  return address >> 2
}
