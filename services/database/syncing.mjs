import { closeSync, fdatasyncSync, fsyncSync, openSync } from 'node:fs'

/**
 * The database knows what has to be on the disk before it goes on, so that a power cut loses nothing that was
 * confirmed. Its own package leaves that out; here the disk gets to hear of it.
 */
export const syncing = {
  name: 'syncing',
  setup: async (_database, emscriptenOpts) => ({
    emscriptenOpts: { ...emscriptenOpts, preRun: [...emscriptenOpts.preRun, passOn] },
  }),
}

/** Its package turns syncing off, and has a second way to sync that does nothing. */
export const syncingParameters = (parameters) => [
  ...parameters.filter((name) => name !== '-F'),
  ...['-c', 'wal_sync_method=fsync'],
]

function passOn({ FS }) {
  const { NODEFS } = FS.filesystems
  NODEFS.stream_ops.fsync = ({ nfd, node }) => {
    NODEFS.tryFSOperation(() => (nfd === undefined ? syncFolder(NODEFS.realPath(node)) : fdatasyncSync(nfd)))
    return 0
  }
}

function syncFolder(path) {
  // Windows keeps folders by itself, and lets nobody open them.
  if (process.platform === 'win32') return
  const folder = openSync(path)
  try {
    fsyncSync(folder)
  } finally {
    closeSync(folder)
  }
}
