import { isSameAddress } from 'corvane/urlUtils'

interface Named {
  id?: string | null
  title?: string | null
  url?: string | null
}

/**
 * The layer that something was stored for, in the map that is shown now. Ids tell apart the layers of one address,
 * but other maps use the same ids, and others for the same address. A service may have moved since. Older settings know
 * layers by their titles alone.
 */
export default function findStoredLayer<Layer>(
  stored: Named,
  layers: Layer[],
  describe: (layer: Layer) => Named,
): Layer | undefined {
  const isThere = ({ url }: Named) => isSameAddress(url, stored.url)
  const isNamesake = ({ title }: Named) => title === stored.title
  const isIt = (layer: Named) =>
    (stored.id ? layer.id?.toLowerCase() === stored.id.toLowerCase() : isNamesake(layer)) &&
    (!stored.url || !layer.url || isThere(layer) || isNamesake(layer))
  const there = layers.filter((layer) => isThere(describe(layer)))
  return (
    layers.find((layer) => isIt(describe(layer))) ??
    there.find((layer) => isNamesake(describe(layer))) ??
    there[0]
  )
}
