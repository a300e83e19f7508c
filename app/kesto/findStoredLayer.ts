import { isSameAddress } from 'corvane/urlUtils'

interface Named {
  id?: string
  title?: string
  url?: string | null
}

/**
 * The layer that something was stored for, in the map that is shown now. Ids tell apart the layers of one address,
 * but other maps use the same ids, and others for the same address. A service may have moved since.
 */
export default function findStoredLayer<Layer>(
  stored: Named,
  layers: Layer[],
  describe: (layer: Layer) => Named,
): Layer | undefined {
  const isThere = ({ url }: Named) => isSameAddress(url, stored.url)
  const isIt = (layer: Named) =>
    layer.id?.toLowerCase() === stored.id?.toLowerCase() &&
    (!stored.url || !layer.url || isThere(layer) || layer.title === stored.title)
  return layers.find((layer) => isIt(describe(layer))) ?? layers.find((layer) => isThere(describe(layer)))
}
