/** Grids for converting from an old datum, which the database's package doesn't include: BETA2007, for Germany. */
export const grids = {
  name: 'grids',
  setup: async (_database, emscriptenOpts) => ({
    emscriptenOpts,
    bundlePath: new URL('./grids.tar.gz', import.meta.url),
  }),
}
