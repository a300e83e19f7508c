import type { Readable } from 'node:stream'
import type { FastifyReply, FastifyRequest } from 'fastify'
import ServiceFault from '../ServiceFault'
import visitorOf from '../visitorOf'
import { maxRequestSize } from './sizes'

/** Bytes of requests and responses that can be in transit and in memory: for everyone, and for one visitor. */
const [maxTotal, maxPerVisitor] = [4 * maxRequestSize, 3 * maxRequestSize]
/** Visitors with less than this in transit are never refused. */
const guaranteedSize = maxRequestSize / 8
/**
 * Chunks below `smallChunk` bytes waste time. Browsers send few of them, so more than `maxSmallChunks` end the
 * connection.
 */
const [smallChunk, maxSmallChunks] = [512, 3000]
/** Milliseconds before a connection with too many small chunks is closed, so that the client can read why. */
const closeDelay = 1000
/** Browsers only read a response after sending everything, so skip up to this much of a refused request. */
const maxSkipped = 8 * maxRequestSize

declare module 'fastify' {
  interface FastifyRequest {
    /** Work that continues after the response, and still needs the data of the request. */
    work?: Promise<unknown>
  }
}

interface Transfer {
  visitor: string
  size: number
  /** Only set while the request is arriving. */
  refuse?: (fault: ServiceFault) => void
}

const busyFault = new ServiceFault(503, 'The server is too busy. Try again in a while.')

/** Limits the requests and responses in transit. Large ones of one visitor don't block small ones of others. */
export default class Traffic {
  #transfers = new Set<Transfer>()
  /** Bytes of all transfers, and of each visitor's. Adding up thousands of them for every chunk would take too long. */
  #size = 0
  #visitorSizes = new Map<string, number>()

  /** Reads a request's body from a stream, unless it's too large, or too much arrives at the same time. */
  async readBody<T>(
    request: FastifyRequest,
    reply: FastifyReply,
    stream: Readable,
    read: () => Promise<T>,
  ): Promise<T> {
    const transfer = this.#add(request, reply, 0)
    const hasTooManyChunks = createChunkCounter()
    const refused = new Promise<never>((_, reject) => {
      transfer.refuse = (fault) => {
        this.#remove(transfer)
        skipRest(request.raw, stream)
        reject(fault)
      }
    })
    stream.on('data', (chunk: Buffer) => {
      this.#addSize(transfer, chunk.length)
      if (hasTooManyChunks(chunk)) {
        transfer.refuse?.(new ServiceFault(413, 'The request is sent in too many pieces.'))
        request.raw.pause()
        setTimeout(() => request.raw.destroy(), closeDelay).unref()
      } else if (transfer.size > maxRequestSize)
        transfer.refuse?.(new ServiceFault(413, 'The request is too large.'))
      else this.#refuseLargest()
    })
    try {
      return await Promise.race([read(), refused])
    } finally {
      transfer.refuse = undefined
    }
  }

  /** Allows a response, unless the visitor already has too much in transit. */
  admitResponse(request: FastifyRequest, reply: FastifyReply, size: number) {
    const transfer = this.#add(request, reply, size)
    if (this.#visitorSizeOf(transfer) <= this.#visitorLimit) return
    this.#remove(transfer)
    throw busyFault
  }

  #add(request: FastifyRequest, reply: FastifyReply, size: number): Transfer {
    const transfer: Transfer = { visitor: visitorOf(request), size: 0 }
    this.#transfers.add(transfer)
    this.#addSize(transfer, size)
    reply.raw.once('close', async () => {
      await request.work?.catch(() => {})
      this.#remove(transfer)
    })
    return transfer
  }

  #addSize(transfer: Transfer, size: number) {
    // Chunks may still arrive after the transfer was removed.
    if (!this.#transfers.has(transfer)) return
    transfer.size += size
    this.#size += size
    const visitorSize = this.#visitorSizeOf(transfer) + size
    if (visitorSize) this.#visitorSizes.set(transfer.visitor, visitorSize)
    else this.#visitorSizes.delete(transfer.visitor)
  }

  #remove(transfer: Transfer) {
    this.#addSize(transfer, -transfer.size)
    this.#transfers.delete(transfer)
  }

  /** If too much data is in transit, refuses the largest request of the visitor with the most. */
  #refuseLargest() {
    if (this.#size <= maxPerVisitor) return
    const limit = this.#visitorLimit
    let largest: Transfer | undefined
    for (const transfer of this.#transfers) {
      if (!transfer.refuse || this.#visitorSizeOf(transfer) <= limit) continue
      const difference = largest
        ? this.#visitorSizeOf(transfer) - this.#visitorSizeOf(largest) || transfer.size - largest.size
        : 1
      if (difference > 0) largest = transfer
    }
    largest?.refuse?.(busyFault)
  }

  get #visitorLimit(): number {
    return this.#size > maxTotal ? guaranteedSize : maxPerVisitor
  }

  #visitorSizeOf({ visitor }: Transfer): number {
    return this.#visitorSizes.get(visitor) ?? 0
  }
}

/** Returns a function that reports when there are too many small chunks. */
function createChunkCounter() {
  let count = 0
  return ({ length }: Buffer) => length < smallChunk && ++count > maxSmallChunks
}

/** Skips the rest of a request. Without listeners, the data that has already arrived can be freed. */
function skipRest(raw: Readable, stream: Readable) {
  let size = 0
  const hasTooManyChunks = createChunkCounter()
  raw.unpipe()
  for (const source of [raw, stream]) source.removeAllListeners().on('error', () => {})
  raw.on('data', (chunk: Buffer) => {
    size += chunk.length
    if (size > maxSkipped || hasTooManyChunks(chunk)) raw.destroy()
  })
  raw.resume()
}
