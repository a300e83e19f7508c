/** Tables of shifts between an old datum and today's, which the database's own package comes without: BETA2007, Germany's. */
export const grids = {
  name: 'grids',
  setup: async (_database, emscriptenOpts) => ({
    emscriptenOpts,
    bundlePath: new URL('./grids.tar.gz', import.meta.url),
  }),
}
