/**
 * Layers that a tool shows or hides only while it is open, by the ids of the layer model, and whether each was
 * shown before: that is what the application remembers of them.
 */
const layersAsFound = new Map<string, boolean>()
export default layersAsFound
