import { Readable } from 'node:stream'
import multipart from '@fastify/multipart'
import type { FastifyError, FastifyInstance, FastifyRequest } from 'fastify'
import hasMoreThan from '../hasMoreThan'
import parametersOf from '../parametersOf'
import ServiceFault from '../ServiceFault'
import hasManyNames from './hasManyNames'
import readPairs from './readPairs'
import { checkParameterLength, maxRequestSize } from './sizes'
import type Traffic from './Traffic'

const maxParameters = 1000

/** The limit for values, words, and lists in a request. Processing more would hold up everyone else. */
const maxValues = 1_500_000

type Form = Record<string, string>

/** Turns forms of all types into the same record of texts, with the files in `uploads`. */
export default async function registerForms(server: FastifyInstance, traffic: Traffic) {
  await server.register(multipart, {
    limits: {
      fieldSize: maxRequestSize,
      fileSize: maxRequestSize + 1,
      fields: maxParameters,
      parts: maxParameters,
    },
  })
  const parseJson = server.getDefaultJsonParser('error', 'error')
  const readers: Record<string, (request: FastifyRequest, stream: Readable) => Promise<Form>> = {
    'multipart/form-data': readParts,
    async 'application/x-www-form-urlencoded'(request, stream) {
      const check = (name: string, minLength: number) => checkParameterLength(name, minLength, request)
      return Object.fromEntries(await readPairs(await readBytes(stream), maxParameters, check))
    },
    async 'application/json'(request, stream) {
      const json = (await readBytes(stream)).toString()
      checkValueCount(json)
      return new Promise((resolve, reject) => {
        parseJson(request, json, (error, body) => (error ? reject(error) : resolve(textsOf(body))))
      })
    },
  }
  // Until a form is read, its stream serves as the body.
  for (const type of Object.keys(readers).slice(1))
    server.addContentTypeParser(type, (_, stream, done) => done(null, stream))
  server.decorateRequest('uploads', null as never)
  server.decorateRequest('work', undefined)
  server.addHook('preValidation', async (request, reply) => {
    request.uploads = []
    const stream = request.isMultipart() ? request.raw : request.body
    if (stream instanceof Readable) {
      const read = () => readers[request.mediaType!](request, stream).catch(rejectForm)
      request.body = await traffic.readBody(request, reply, stream, read)
    }
    for (const [name, value] of Object.entries(parametersOf(request))) {
      checkParameterLength(name, value.length, request)
      checkValueCount(value)
    }
  })
}

async function readBytes(stream: Readable): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of stream) chunks.push(chunk)
  return Buffer.concat(chunks)
}

async function readParts(request: FastifyRequest): Promise<Form> {
  const fields: [string, string][] = []
  for await (const part of request.parts()) {
    if (part.type === 'field') {
      fields.push([part.fieldname, asText(part.value)])
    } else {
      request.uploads.push({
        field: part.fieldname,
        // Browsers write quotation marks in names this way.
        name: part.filename?.replaceAll('%22', '"'),
        type: part.mimetype,
        data: await part.toBuffer(),
      })
    }
  }
  return Object.fromEntries(fields)
}

/** Forms can be cut off or contain anything. */
function rejectForm(error: FastifyError): never {
  if (error instanceof ServiceFault || error.statusCode) throw error
  throw new ServiceFault(400, 'The form can’t be read.', [error.message])
}

/** JSON can contain numbers, lists, and records where a form contains their text. */
function textsOf(body: unknown): Form {
  const members = Object.entries(Object(body))
  if (members.length > maxParameters) throw new ServiceFault(400, 'The form has too many fields.')
  return Object.fromEntries(members.map(([name, value]) => [name, asText(value)]))
}

function asText(value: unknown): string {
  return typeof value === 'string' ? value : (JSON.stringify(value) ?? '')
}

function checkValueCount(text: string) {
  if (hasMoreThan(maxValues, ', ;[{', text) || hasManyNames(text))
    throw new ServiceFault(413, 'The request contains too much data.')
}
