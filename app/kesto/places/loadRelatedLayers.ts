import describeRecords from 'corvane/layers/features/describeRecords'
import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import { relatedUrl } from 'corvane/tasks/normalizeRecords'
import { splitLayerUrl } from './layerDetails'

export interface RelatedLayers {
  /** The URL of the service, with a slash at the end. */
  baseURL: string
  layer: LayerDefinitionJSON
  related: { relationShipId: number; name: string; layerId: number; description: LayerDefinitionJSON }[]
}

/**
 * Reads the descriptions of a layer and of all layers and tables related to it. Those that don't respond are left out.
 */
export default async function loadRelatedLayers(url: string, signal: AbortSignal): Promise<RelatedLayers> {
  const { baseURL } = splitLayerUrl(url)
  const layer = await describeRecords(url, { signal })
  const related = await Promise.all(
    (layer.relationships ?? []).map(async ({ id: relationShipId, name, relatedTableId }) => {
      try {
        const description = await describeRecords(relatedUrl(url, relationShipId), { signal })
        return [{ relationShipId, name, layerId: description.id ?? relatedTableId, description }]
      } catch (error) {
        if (!signal.aborted) console.warn(`The related layer "${name}" can't be loaded.`, error)
        return []
      }
    }),
  )
  return { baseURL, layer, related: related.flat() }
}
