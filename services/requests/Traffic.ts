import type { Readable } from 'node:stream'
import type { FastifyReply, FastifyRequest } from 'fastify'
import ServiceFault from '../ServiceFault'
import visitorOf from '../visitorOf'
import { largestRequest } from './sizes'

/** Bytes of all requests and answers on their way, since they are held in memory; and of one visitor's. */
const [mostAtOnce, mostOfOne] = [4 * largestRequest, 3 * largestRequest]
/** What is so little of a visitor's always comes in. */
const little = largestRequest / 8
/** Bytes of a piece that takes more time than it brings. No browser sends many: with so many the connection goes. */
const [tiny, mostTiny] = [512, 3000]
/** Milliseconds in which whoever sent them may read why. */
const farewell = 1000
/** Browsers read an answer only when they have sent all. So the rest of what is refused is passed over, up to a point. */
const mostPassedOver = 8 * largestRequest

declare module 'fastify' {
  interface FastifyRequest {
    /** What goes on after the answer, and needs what the request has sent. */
    work?: Promise<unknown>
  }
}

interface Load {
  visitor: string
  size: number
  /** Only while it comes in. */
  refuse?: (fault: ServiceFault) => void
}

const tooMuch = new ServiceFault(503, 'The server is too busy. Try again in a while.')

/** What is on its way, here or back. One visitor's much keeps nobody else's little from getting through. */
export default class Traffic {
  #all = new Set<Load>()
  /** Bytes of all, and of each visitor's: thousands of loads are not added up for every part that comes. */
  #size = 0
  #shares = new Map<string, number>()

  /** Reads a request's body from a stream, unless that is too large, or too much comes at once. */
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

  /** Lets an answer go, unless others of the same visitor's wait to be read already. */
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
    // A part may come after the end.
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

  /** Whoever sends the most gives way. */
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

/** Tells with which piece there are too many tiny ones. */
function counter() {
  let count = 0
  return ({ length }: Buffer) => length < tiny && ++count > mostTiny
}

/** Nobody who listens holds on to what came. */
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
