interface Listed {
  id: number
  /** -1, or none, at the top. */
  parentLayerId?: number
}

/** By a map service's list: a layer and all groups above it. It is drawn only while each of them is. */
export default function withGroups<T extends Listed>(layers: T[]): (layer: T) => T[] {
  const byId = new Map(layers.map((layer) => [layer.id, layer]))
  return (layer) => {
    const chain = new Set<T>()
    let next: T | undefined = layer
    // A service may name a layer as its own ancestor: the chain ends where it comes round.
    while (next && !chain.has(next)) {
      chain.add(next)
      next = byId.get(next.parentLayerId ?? -1)
    }
    return [...chain]
  }
}
