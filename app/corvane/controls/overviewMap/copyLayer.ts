/*
 * Creates a second layer with the content of a loaded one, so that another map gets an object of
 * its own. `copyLayer` goes through the kinds of layers in order, and the first match decides what
 * is built. Tiled layers are wrapped in `SameTiles`, while the others are created anew from the
 * URL and the settings that affect the picture.
 */
import config from '../../config'
import DynamicMapServiceLayer from '../../layers/DynamicMapServiceLayer'
import ImageParameters from '../../layers/ImageParameters'
import ImageServiceLayerMixin from '../../layers/ImageServiceLayerMixin'
import type Layer from '../../layers/layer'
import OrluneDynamicMapServiceLayer from '../../layers/OrluneDynamicMapServiceLayer'
import OrluneImageServiceLayer from '../../layers/OrluneImageServiceLayer'
import OrluneTiledMapServiceLayer from '../../layers/OrluneTiledMapServiceLayer'
import TiledMapServiceLayer from '../../layers/TiledMapServiceLayer'
import type WMSLayer from '../../layers/WMSLayer'

/** A copy of any tiled layer. It uses the description and tile URLs of its source, so nothing is requested twice. */
class SameTiles extends TiledMapServiceLayer {
  readonly declaredClass = 'corvane.controls.OverviewMap.SameTiles'

  constructor(private source: TiledMapServiceLayer) {
    super(source.url)
    const { tileInfo, spatialReference, fullExtent, initialExtent } = source
    // The source must be loaded, because its description is taken over here, before `finishLoad`
    // is called.
    Object.assign(this, { tileInfo, spatialReference, fullExtent, initialExtent })
    this.finishLoad()
  }

  getTileUrl(level: number, row: number, column: number): string {
    // Asking the source keeps the URL scheme of its subclass, so the copy depends on the source
    // for as long as it is used.
    return this.source.getTileUrl(level, row, column)
  }
}

/** Copies a loaded layer for another map. Null if layers of its type can't be copied. */
export default function copyLayer(source: Layer): Layer | null {
  const { declaredClass } = source
  const url = source.url ?? ''
  // A vector layer isn't really copied. The street map takes its place, whatever the layer's own
  // URL is.
  if (declaredClass.includes('VectorTileLayer')) return new OrluneTiledMapServiceLayer(getStreetMapUrl())
  if (source instanceof TiledMapServiceLayer) return new SameTiles(source)
  if (source instanceof ImageServiceLayerMixin) {
    const { bandIds, mosaicRule, renderingRule } = source
    return new OrluneImageServiceLayer(url, { bandIds, mosaicRule, renderingRule })
  }
  if (declaredClass.includes('WMSLayer')) {
    const { visibleLayers, version } = source as WMSLayer
    // `WMSLayer` is imported only as a type, so the class has to come from the source itself.
    return new (source.constructor as typeof WMSLayer)(url, { visibleLayers, version })
  }
  if (!(source instanceof DynamicMapServiceLayer)) return null
  const copy = new OrluneDynamicMapServiceLayer(url, {
    imageParameters: new ImageParameters({ format: 'png24' }),
  })
  // A basemap may show only some of its service's sublayers.
  if (source instanceof OrluneDynamicMapServiceLayer) copy.setVisibleLayers(source.visibleLayers)
  return copy
}

function getStreetMapUrl(): string {
  // Without a configured host, the page's own is used. The page's protocol applies in both cases,
  // since browsers restrict HTTP content on HTTPS pages.
  const host = config.defaults.streetMapHost || location.host
  return `${location.protocol}//${host}/orlune/rest/services/World_Street_Map/MapServer`
}
