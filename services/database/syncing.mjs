import { closeSync, fdatasyncSync, fsyncSync, openSync } from 'node:fs'

/**
 * Passes the database's sync requests on to the disk, so that a power failure loses nothing that was confirmed. The
 * database's own package ignores them.
 */
export const syncing = {
  name: 'syncing',
  setup: async (_database, emscriptenOpts) => ({
    emscriptenOpts: { ...emscriptenOpts, preRun: [...emscriptenOpts.preRun, forwardSync] },
  }),
}

/** Turns syncing on with `fsync`. The package turns it off, and its default sync method does nothing. */
export const syncingParameters = (parameters) => [
  ...parameters.filter((name) => name !== '-F'),
  ...['-c', 'wal_sync_method=fsync'],
]

function forwardSync({ FS }) {
  const { NODEFS } = FS.filesystems
  NODEFS.stream_ops.fsync = ({ nfd, node }) => {
    NODEFS.tryFSOperation(() => (nfd === undefined ? syncFolder(NODEFS.realPath(node)) : fdatasyncSync(nfd)))
    return 0
  }
}

function syncFolder(path) {
  // Windows doesn't let programs open folders, and saves them itself.
  if (process.platform === 'win32') return
  const folder = openSync(path)
  try {
    fsyncSync(folder)
  } finally {
    closeSync(folder)
  }
}
