const found = new Map<string, { visible: boolean; tools: number }>()

/**
 * Layers that tools show or hide only while they are open, by the ids of the layer model, and whether each was
 * shown before the first of them: that is what the application remembers of them.
 */
const layersAsFound = {
  get: (id: string): boolean | undefined => found.get(id)?.visible,

  /** For a tool that is about to change a layer: whether it was shown before any tool came. */
  keep(id: string, visible: boolean): boolean {
    const entry = found.get(id) ?? { visible, tools: 0 }
    entry.tools++
    found.set(id, entry)
    return entry.visible
  },

  /** Once for each `keep`, when the tool has given the layer back. */
  forget(id: string): void {
    const entry = found.get(id)
    if (entry && !--entry.tools) found.delete(id)
  },
}
export default layersAsFound
