/*
 * Forks the requested number of service processes, waits until each has reported its URL by
 * message, and puts a round-robin proxy in front when there is more than one. The proxy has
 * separate paths for ordinary requests, upgrades and input that Node can't parse, and all three
 * take the next port from one shared counter. Closing stops the proxy first, then the processes,
 * and only then removes the temporary folder.
 */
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
  // All processes share one folder, because it replaces the value in the options. The empty
  // execArgv keeps them from inheriting the Node flags of the test runner.
  const processes = Array.from({ length: count }, () =>
    fork(script, [JSON.stringify({ ...options, folder })], { execArgv: [] }),
  )
  const started = await Promise.all(processes.map(waitForStart))
  const urls = started.map(({ url }) => url)
  const balancer = count > 1 ? await startBalancer(urls) : { url: urls[0]!, close() {} }
  return {
    url: balancer.url,
    accounts,
    urls,
    processes,
    async close() {
      balancer.close()
      await Promise.all(processes.map(stopProcess))
      if (!options.folder) rmSync(folder, { recursive: true, force: true })
    },
  }
}

async function waitForStart(child: ChildProcess): Promise<Pick<Services, 'url'>> {
  const exited = once(child, 'exit').then(() => {
    throw new Error('The services ended before they were ready.')
  })
  // An exit before the first message makes this reject instead of waiting forever. A later exit no
  // longer matters, because the race is already decided.
  const [started] = await Promise.race([once(child, 'message'), exited])
  exited.catch(() => {})
  return started as Pick<Services, 'url'>
}

async function stopProcess(child: ChildProcess) {
  // An ended process won't emit 'exit' again, so waiting for it would never finish.
  if (child.exitCode !== null || child.signalCode !== null) return
  child.disconnect()
  await once(child, 'exit')
}

async function startBalancer(urls: string[]) {
  const ports = urls.map((url) => new URL(url).port)
  let requestCount = 0
  // With two ports, the indexes go 0, 1, 0, 1.
  const nextPort = () => ports[requestCount++ % ports.length]
  const forward = (request: IncomingMessage, port: string) => {
    const { method, url: path, rawHeaders } = request
    // Raw headers keep their order, case and duplicates. Without setHost: false, Node would add a
    // Host header that the client didn't send.
    return send({ host: 'localhost', port, method, path, headers: rawHeaders as never, setHost: false })
  }
  const server = createServer({ requireHostHeader: false, keepAliveTimeout: 120_000 }, handleRequest)
  // Like most load balancers, this one waits for the complete request before it passes it on.
  async function handleRequest(request: IncomingMessage, response: ServerResponse) {
    const body = await buffer(request).catch(() => null)
    // Null means that the client broke off. An empty body is still a Buffer, so requests without
    // one continue.
    if (!body) return response.destroy()
    const forwarded = forward(request, nextPort())
    response.on('close', () => forwarded.destroy())
    // Once the headers are out, the status can't change any more, so cutting the connection is the
    // way to show the failure.
    forwarded.on('error', () => (response.headersSent ? response.destroy() : response.writeHead(502).end()))
    forwarded.on('response', (reply) => {
      response.writeHead(reply.statusCode!, reply.rawHeaders)
      pipeline(reply, response, () => {})
    })
    forwarded.end(body)
  }
  // Pass invalid requests on to the services unchanged.
  server.on('clientError', ({ rawPacket }: { rawPacket?: Buffer }, socket) => {
    const upstream = connect(Number(nextPort()), 'localhost').on('error', () => socket.destroy())
    socket.on('error', () => upstream.destroy())
    if (rawPacket) upstream.write(rawPacket)
    upstream.pipe(socket)
  })
  server.on('upgrade', (request, socket: Socket) => {
    const forwarded = forward(request, nextPort())
    const close = () => {
      forwarded.destroy()
      socket.destroy()
    }
    forwarded.on('error', close)
    socket.on('error', close)
    forwarded.on('upgrade', ({ rawHeaders }, upstream) => {
      // Names are at even indexes and values at odd ones, so ['Upgrade', 'websocket'] becomes
      // 'Upgrade: websocket'.
      const lines = rawHeaders.flatMap((name, index) =>
        index % 2 ? [] : `${name}: ${rawHeaders[index + 1]}`,
      )
      // The two empty strings produce the blank line that ends the headers.
      socket.write(['HTTP/1.1 101 Switching Protocols', ...lines, '', ''].join('\r\n'))
      socket.pipe(upstream).pipe(socket)
      upstream.on('error', close).on('close', close)
      socket.on('close', close)
    })
    forwarded.on('response', (response) => {
      socket.end(`HTTP/1.1 ${response.statusCode} ${response.statusMessage}\r\nConnection: close\r\n\r\n`)
    })
    forwarded.end()
  })
  server.listen(0, 'localhost')
  await once(server, 'listening')
  return {
    url: `http://localhost:${(server.address() as AddressInfo).port}`,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}
