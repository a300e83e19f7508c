import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('../', import.meta.url))

/**
 * Runs a program in the project's folder, and returns its exit code. Shows the program's output, or writes it to
 * `output`, a stream.
 */
export function execute(program, args, { output, ...options } = {}) {
  return new Promise((resolve) => {
    const stdio = output ? 'pipe' : 'inherit'
    const child = spawn(program, args, { cwd: root, stdio: ['ignore', stdio, stdio], ...options })
    if (output) for (const stream of [child.stdout, child.stderr]) stream.pipe(output, { end: false })
    child.on('error', (error) => {
      console.error(`${program} can't be started: ${error.message}`)
      resolve(127)
    })
    child.on('close', (code, signal) => resolve(signal ? 1 : code))
  })
}

/** Runs the command line program of an installed package. */
export function executeTool(file, args, options) {
  return execute(process.execPath, [`node_modules/${file}`, ...args], options)
}
