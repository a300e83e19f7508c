interface ListedLayer {
  id: number
  /** -1 or undefined at the top level. */
  parentLayerId?: number
}

/**
 * Returns a function that finds a layer and all groups above it in a map service's list. A layer is drawn only if all
 * its groups are.
 */
export default function createGroupFinder<T extends ListedLayer>(layers: T[]): (layer: T) => T[] {
  const byId = new Map(layers.map((layer) => [layer.id, layer]))
  return (layer) => {
    const chain = new Set<T>()
    let next: T | undefined = layer
    // A service may list a layer as its own ancestor, so stop where the chain repeats.
    while (next && !chain.has(next)) {
      chain.add(next)
      next = byId.get(next.parentLayerId ?? -1)
    }
    return [...chain]
  }
}
