import type { Readable } from 'node:stream'
import type { FastifyReply, FastifyRequest } from 'fastify'
import ServiceFault from '../ServiceFault'
import visitorOf from '../visitorOf'
import { largestRequest } from './sizes'

/** Bytes of requests and responses that can be in transit and in memory: for everyone, and for one visitor. */
const [mostAtOnce, mostOfOne] = [4 * largestRequest, 3 * largestRequest]
/** Visitors with less than this in transit are never refused. */
const little = largestRequest / 8
/** Chunks below `tiny` bytes waste time. Browsers send few of them, so more than `mostTiny` end the connection. */
const [tiny, mostTiny] = [512, 3000]
/** Milliseconds before that connection is closed, so that the client can read the reason. */
const farewell = 1000
/** Browsers only read a response after sending everything, so skip up to this much of a refused request. */
const mostPassedOver = 8 * largestRequest

declare module 'fastify' {
  interface FastifyRequest {
    /** Work that continues after the response, and still needs the data of the request. */
    work?: Promise<unknown>
  }
}

interface Load {
  visitor: string
  size: number
  /** Only set while the request is arriving. */
  refuse?: (fault: ServiceFault) => void
}

const tooMuch = new ServiceFault(503, 'The server is too busy. Try again in a while.')

/** Limits the requests and responses in transit. Large ones of one visitor don't block small ones of others. */
export default class Traffic {
  #all = new Set<Load>()
  /** Bytes of all loads, and of each visitor's. Adding up thousands of loads for every chunk would take too long. */
  #size = 0
  #shares = new Map<string, number>()

  /** Reads a request's body from a stream, unless it's too large, or too much arrives at the same time. */
  async take<T>(
    request: FastifyRequest,
    reply: FastifyReply,
    stream: Readable,
    read: () => Promise<T>,
  ): Promise<T> {
    const arrival = this.#add(request, reply, 0)
    const isCrumbled = counter()
    const refused = new Promise<never>((_, reject) => {
      arrival.refuse = (fault) => {
        this.#remove(arrival)
        passOver(request.raw, stream)
        reject(fault)
      }
    })
    stream.on('data', (chunk: Buffer) => {
      this.#grow(arrival, chunk.length)
      if (isCrumbled(chunk)) {
        arrival.refuse?.(new ServiceFault(413, 'The request is sent in too many pieces.'))
        request.raw.pause()
        setTimeout(() => request.raw.destroy(), farewell).unref()
      } else if (arrival.size > largestRequest)
        arrival.refuse?.(new ServiceFault(413, 'The request is too large.'))
      else this.#makeRoom()
    })
    try {
      return await Promise.race([read(), refused])
    } finally {
      arrival.refuse = undefined
    }
  }

  /** Allows a response, unless the visitor already has too much in transit. */
  send(request: FastifyRequest, reply: FastifyReply, size: number) {
    const load = this.#add(request, reply, size)
    if (this.#shareOf(load) <= this.#mostOfEach) return
    this.#remove(load)
    throw tooMuch
  }

  #add(request: FastifyRequest, reply: FastifyReply, size: number): Load {
    const load: Load = { visitor: visitorOf(request), size: 0 }
    this.#all.add(load)
    this.#grow(load, size)
    reply.raw.once('close', async () => {
      await request.work?.catch(() => {})
      this.#remove(load)
    })
    return load
  }

  #grow(load: Load, size: number) {
    // Chunks may still arrive after the load was removed.
    if (!this.#all.has(load)) return
    load.size += size
    this.#size += size
    const share = this.#shareOf(load) + size
    if (share) this.#shares.set(load.visitor, share)
    else this.#shares.delete(load.visitor)
  }

  #remove(load: Load) {
    this.#grow(load, -load.size)
    this.#all.delete(load)
  }

  /** If too much data is in transit, refuses the largest request of the visitor with the most. */
  #makeRoom() {
    if (this.#size <= mostOfOne) return
    const most = this.#mostOfEach
    let heaviest: Load | undefined
    for (const load of this.#all) {
      if (!load.refuse || this.#shareOf(load) <= most) continue
      const more = heaviest ? this.#shareOf(load) - this.#shareOf(heaviest) || load.size - heaviest.size : 1
      if (more > 0) heaviest = load
    }
    heaviest?.refuse?.(tooMuch)
  }

  get #mostOfEach(): number {
    return this.#size > mostAtOnce ? little : mostOfOne
  }

  #shareOf({ visitor }: Load): number {
    return this.#shares.get(visitor) ?? 0
  }
}

/** Returns a function that reports when there are too many tiny chunks. */
function counter() {
  let count = 0
  return ({ length }: Buffer) => length < tiny && ++count > mostTiny
}

/** Skips the rest of a request. Without listeners, the data that has already arrived can be freed. */
function passOver(raw: Readable, stream: Readable) {
  let size = 0
  const isCrumbled = counter()
  raw.unpipe()
  for (const each of [raw, stream]) each.removeAllListeners().on('error', () => {})
  raw.on('data', (chunk: Buffer) => {
    size += chunk.length
    if (size > mostPassedOver || isCrumbled(chunk)) raw.destroy()
  })
  raw.resume()
}
