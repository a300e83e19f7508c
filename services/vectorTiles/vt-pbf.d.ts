declare module 'vt-pbf' {
  /** Writes layers of whole-numbered shapes as a vector tile. */
  export function fromGeojsonVt(
    layers: Record<string, { features: object[] }>,
    options: { version: number; extent: number },
  ): Uint8Array
}
