import type TileLayer from 'ol/layer/Tile'
import type VectorTileLayer from 'ol/layer/VectorTile'
import TileState from 'ol/TileState'

/** Requests the tiles again that have failed, once they are in view. The engine never does that by itself. */
export default function requestMissingTiles(layer: TileLayer | VectorTileLayer): void {
  const cache = layer.getRenderer()!.getTileCache()
  cache.forEach((tile, key) => {
    if (tile.getState() !== TileState.ERROR) return
    cache.remove(key)
    tile.dispose()
  })
  layer.getMapInternal()?.render()
}
