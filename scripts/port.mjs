import { createServer } from 'node:net'
import UserError from './UserError.mjs'

/** The port in PORT, or else the default. */
export function readPort(defaultPort) {
  const { PORT: text } = process.env
  if (!text) return defaultPort
  const port = Number(text)
  if (!Number.isInteger(port) || port < 1 || port > 65535)
    throw new UserError(`PORT must be a number from 1 to 65535, but it is "${text}".`)
  return port
}

/** Fails if the port isn't available. Check this before a minute of preparation, not after it. */
export function checkPort(port) {
  return new Promise((resolve, reject) => {
    const server = createServer()
    server.once('error', ({ code }) => reject(new UserError(describePortError(port, code))))
    server.listen({ port, host: 'localhost' }, () => server.close(resolve))
  })
}

export function describePortError(port, code) {
  const reason = code === 'EACCES' ? 'requires administrator rights' : 'is in use by another program'
  return `Port ${port} ${reason}. Set PORT to another one, for example PORT=${port < 60000 ? port + 1000 : 9000}.`
}
