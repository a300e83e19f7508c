import faultOf from '../database/faultOf'
import type { Run } from '../processing/Task'
import ServiceFault from '../ServiceFault'
import Thread from '../thread/Thread'
import type { Handlers, PrintRequest } from './handlers'
import Reader from './Reader'
import type { Parameters } from './ResponseReader'

/** Draws sheets in separate threads, because some take very long. This thread reads the layers' data. */
export default class Printer extends Thread {
  constructor() {
    super('printer', new URL('./handlers.ts', import.meta.url), {
      threads: 2,
      maxMemory: 1000,
      taskTimeout: 30_000,
      idleTimeout: 5 * 60_000,
    })
  }

  async print(request: Omit<PrintRequest, 'origin'>, run: Run) {
    const { context, origin, signal } = run
    const { catalog, database } = context
    const reader = new Reader(run)
    const callbacks = {
      query: (text: string, parameters: unknown[]) => database.query(text, parameters).catch(throwFault),
      compute: (text: string, parameters: unknown[], effort?: number) =>
        database.compute(text, parameters, effort).catch(throwFault),
      transaction: (statements: never[]) => database.transaction(statements).catch(throwFault),
      stampOf: (tables: string[]) => database.stampOf(tables),
      findService: (name: string, isHosted: boolean) => catalog.findService(name, isHosted),
      read: (url: string, parameters: Parameters) => reader.read(url, parameters),
      info: (text: string) => run.info(text),
      warn: (text: string) => run.warn(text),
    }
    const { data, ...file } = await this.call<Awaited<ReturnType<Handlers['draw']>>>(
      ['draw'],
      [{ ...request, origin }],
      { callbacks, signal },
    ).catch((error) => {
      signal.throwIfAborted()
      if (error.code !== 'ERR_WORKER_OUT_OF_MEMORY') throw error
      throw new ServiceFault(413, 'The map is too large to be printed.')
    })
    return { ...file, data: Buffer.from(data.buffer, data.byteOffset, data.length) }
  }
}

function throwFault(error: unknown): never {
  throw faultOf(error) ?? error
}
