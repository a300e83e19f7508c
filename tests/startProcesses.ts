import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse, request as send } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import type { Options, Services } from '../services/main'
import { readSettings } from '../services/settings'

/**
 * Starts the services in separate processes. If there are several, returns the URL of a load balancer that passes each
 * request to the next one.
 */
export default async function startProcesses(count: number, options: Options) {
  const script = fileURLToPath(new URL('./serviceProcess.mjs', import.meta.url))
  // The database has only hashes of the passwords. The first process reads the passwords from this folder.
  const folder = options.folder ?? mkdtempSync(join(tmpdir(), 'settings-'))
  const { accounts } = readSettings(folder)
  const processes = Array.from({ length: count }, () =>
    fork(script, [JSON.stringify({ ...options, folder })], { execArgv: [] }),
  )
  const started = await Promise.all(processes.map(begun))
  const addresses = started.map(({ address }) => address)
  const balancer = count > 1 ? await balance(addresses) : { address: addresses[0]!, close() {} }
  return {
    address: balancer.address,
    accounts,
    addresses,
    processes,
    async close() {
      balancer.close()
      await Promise.all(processes.map(ended))
      if (!options.folder) rmSync(folder, { recursive: true, force: true })
    },
  }
}

async function begun(child: ChildProcess): Promise<Pick<Services, 'address'>> {
  const failed = once(child, 'exit').then(() => {
    throw new Error('The services ended before they were ready.')
  })
  const [started] = await Promise.race([once(child, 'message'), failed])
  failed.catch(() => {})
  return started as Pick<Services, 'address'>
}

async function ended(child: ChildProcess) {
  if (child.exitCode !== null || child.signalCode !== null) return
  child.disconnect()
  await once(child, 'exit')
}

async function balance(addresses: string[]) {
  const ports = addresses.map((address) => new URL(address).port)
  let turn = 0
  const next = () => ports[turn++ % ports.length]
  const forward = (request: IncomingMessage, port: string) => {
    const { method, url: path, rawHeaders } = request
    return send({ host: 'localhost', port, method, path, headers: rawHeaders as never, setHost: false })
  }
  const server = createServer({ requireHostHeader: false, keepAliveTimeout: 120_000 }, answer)
  // Like most load balancers, this one waits for the complete request before it passes it on.
  async function answer(request: IncomingMessage, response: ServerResponse) {
    const body = await buffer(request).catch(() => null)
    if (!body) return response.destroy()
    const asked = forward(request, next())
    response.on('close', () => asked.destroy())
    asked.on('error', () => (response.headersSent ? response.destroy() : response.writeHead(502).end()))
    asked.on('response', (given) => {
      response.writeHead(given.statusCode!, given.rawHeaders)
      pipeline(given, response, () => {})
    })
    asked.end(body)
  }
  // Pass invalid requests on to the services unchanged.
  server.on('clientError', ({ rawPacket }: { rawPacket?: Buffer }, socket) => {
    const other = connect(Number(next()), 'localhost').on('error', () => socket.destroy())
    socket.on('error', () => other.destroy())
    if (rawPacket) other.write(rawPacket)
    other.pipe(socket)
  })
  server.on('upgrade', (request, socket: Socket) => {
    const asked = forward(request, next())
    const end = () => {
      asked.destroy()
      socket.destroy()
    }
    asked.on('error', end)
    socket.on('error', end)
    asked.on('upgrade', ({ rawHeaders }, other) => {
      const lines = rawHeaders.flatMap((name, index) =>
        index % 2 ? [] : `${name}: ${rawHeaders[index + 1]}`,
      )
      socket.write(['HTTP/1.1 101 Switching Protocols', ...lines, '', ''].join('\r\n'))
      socket.pipe(other).pipe(socket)
      other.on('error', end).on('close', end)
      socket.on('close', end)
    })
    asked.on('response', (answer) => {
      socket.end(`HTTP/1.1 ${answer.statusCode} ${answer.statusMessage}\r\nConnection: close\r\n\r\n`)
    })
    asked.end()
  })
  server.listen(0, 'localhost')
  await once(server, 'listening')
  return {
    address: `http://localhost:${(server.address() as AddressInfo).port}`,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}
