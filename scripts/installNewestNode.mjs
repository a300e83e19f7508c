import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/** Installs the Node version that users get today, and returns its path. The tests may be started with an older one. */
export default async function installNewestNode() {
  const { arch, platform } = process
  // The package "node" installs one of these packages in a script, which npm may refuse to run.
  const name = { darwin: 'node-bin-darwin', win32: 'node-win' }[platform] ?? `node-${platform}`
  const options = ['--yes', '--prefer-offline', '--loglevel=error', `--package=${name}-${arch}@26.15.0`]
  const args = ['exec', ...options, '--', 'node', '-p', 'process.execPath']
  const { stdout } = await promisify(execFile)('npm', args, { shell: platform === 'win32' })
  return { node: stdout.trim() }
}
