import faultOf from '../database/faultOf'
import type { Run } from '../processing/Task'
import ServiceFault from '../ServiceFault'
import Thread from '../thread/Thread'
import type { Parameters } from './AnswerReader'
import type { Answers, Order } from './answers'
import Reader from './Reader'

/** Draws sheets in separate threads, because that may take any time. This thread reads the layers' data. */
export default class Printer extends Thread {
  constructor() {
    super('printer', new URL('./answers.ts', import.meta.url), {
      threads: 2,
      memory: 1000,
      limit: 30_000,
      patience: 5 * 60_000,
    })
  }

  async print(order: Omit<Order, 'origin'>, run: Run) {
    const { context, origin, signal } = run
    const { catalog, database } = context
    const reader = new Reader(run)
    const help = {
      query: (text: string, parameters: unknown[]) => database.query(text, parameters).catch(told),
      compute: (text: string, parameters: unknown[], effort?: number) =>
        database.compute(text, parameters, effort).catch(told),
      transaction: (statements: never[]) => database.transaction(statements).catch(told),
      stampOf: (tables: string[]) => database.stampOf(tables),
      service: (name: string, isHosted: boolean) => catalog.service(name, isHosted),
      read: (address: string, parameters: Parameters) => reader.read(address, parameters),
      say: (text: string) => run.say(text),
      warn: (text: string) => run.warn(text),
    }
    const { data, ...file } = await this.call<Awaited<ReturnType<Answers['draw']>>>(
      ['draw'],
      [{ ...order, origin }],
      { help, signal },
    ).catch((error) => {
      signal.throwIfAborted()
      if (error.code !== 'ERR_WORKER_OUT_OF_MEMORY') throw error
      throw new ServiceFault(413, 'The map is too large to be printed.')
    })
    return { ...file, data: Buffer.from(data.buffer, data.byteOffset, data.length) }
  }
}

function told(error: unknown): never {
  throw faultOf(error) ?? error
}
