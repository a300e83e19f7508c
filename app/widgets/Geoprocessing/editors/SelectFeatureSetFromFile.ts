import { getExtentForScale } from 'corvane/geometry/scaleUtils'
import InfoTemplate from 'corvane/InfoTemplate'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import type { FeatureCollectionJSON } from 'corvane/layers/features/description'
import whenLoaded from 'corvane/layers/whenLoaded'
import goTo from 'corvane/map/goTo'
import SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import request, { ServiceError } from 'corvane/request'
import FeatureSet from 'corvane/tasks/FeatureSet'
import portalUrlUtils from 'kesto/portalUrlUtils'
import symbolUtils from 'kesto/symbolUtils'
import { getRandomString } from 'kesto/utils/texts'
import make from 'toolkit/make'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import type texts from '../nls/strings.json'
import FileUpload, { createForm, uploadTimeout } from './FileUpload'

interface GenerateResponse {
  featureCollection?: { layers?: FeatureCollectionJSON[] }
}

/** Features are generalized to the size of a pixel at this scale. */
const generalizationScale = 40_000

/** Default symbols for features that the user provides, by geometry type. */
export const defaultSymbols: Record<string, () => ConstructorParameters<typeof SimpleRenderer>[0]> = {
  corvaneGeometryPoint: symbolUtils.getDefaultMarkerSymbol,
  corvaneGeometryPolyline: symbolUtils.getDefaultLineSymbol,
  corvaneGeometryPolygon: symbolUtils.getDefaultFillSymbol,
}

/** Reads features from a zipped shapefile, which the portal converts. */
export default class SelectFeatureSetFromFile extends BaseEditor {
  declare nls: typeof texts
  override editorName = 'SelectFeatureSetFromFile'
  layer: FeatureLayer | null = null
  #upload: FileUpload<FeatureLayer>
  #clearLink = make('button', 'kesto-btn-link', { type: 'button', hidden: true })

  constructor(args: EditorArguments) {
    super(args, { baseClass: 'kesto-gp-editor-file' })
    const { nls } = this
    this.#upload = this.own(
      new FileUpload({
        text: nls.addShapefile,
        id: `${getRandomString()}_fs_file`,
        accept: 'application/zip,application/x-zip-compressed,.zip',
        emptyMessage: nls.noFileSelected,
        send: (file, signal) => this.#read(file, signal),
        onUploaded: (layer) => this.#show(layer),
      }),
    ).placeAt(this)
    this.#clearLink.textContent = nls.clear
    this.listen(this.#clearLink, 'click', () => this.clear())
    this.domNode.append(this.#clearLink)
    this.own({ remove: () => this.#removeLayer() })
  }

  override getValue(): FeatureSet | null {
    return this.layer && Object.assign(new FeatureSet(), { features: this.layer.graphics })
  }

  /** Waits for an upload in progress. If it fails, the user has already been notified. */
  override async getGPValue(): Promise<FeatureSet | null> {
    if (!(await this.#upload.completion)) throw new DOMException(this.nls.noFileSelected, 'AbortError')
    return this.getValue()
  }

  override clear(): void {
    this.#removeLayer()
    this.#upload.clear()
    this.#clearLink.hidden = true
  }

  async #read(file: File, signal: AbortSignal): Promise<FeatureLayer> {
    const portalUrl = portalUrlUtils.getStandardPortalUrl(this.appConfig?.portalUrl ?? '')
    const url = `${portalUrl}/sharing/rest/content/features/generate`
    const fields = {
      filetype: 'shapefile',
      publishParameters: JSON.stringify(this.#getPublishParameters(file)),
    }
    const form = createForm(file, fields)
    const response = await request<GenerateResponse>({ url, form, timeout: uploadTimeout, signal }).catch(
      (error) => {
        // The portal's own message about the file is more useful than a general one with the portal's URL.
        const isPortalError = error instanceof ServiceError && (error.httpCode ?? 200) < 400
        throw isPortalError ? error : new Error(this.nls.generateShapefileError + url)
      },
    )
    const [collection] = response.featureCollection?.layers ?? []
    if (!collection) throw new Error(this.nls.noFeatures)
    const layer = new FeatureLayer(collection, { infoTemplate: new InfoTemplate('Details', '${*}') })
    await whenLoaded(layer)
    return layer
  }

  #getPublishParameters({ name }: File): object {
    const { map } = this
    const { spatialReference } = map
    return {
      name,
      targetSR: spatialReference.toJson(),
      maxRecordCount: 1000,
      enforceInputFileSizeLimit: true,
      enforceOutputJsonSizeLimit: true,
      generalize: true,
      maxAllowableOffset: getExtentForScale(map, generalizationScale).getWidth() / map.width,
      reducePrecision: true,
      // Whole degrees would be too coarse.
      numberOfDigitsAfterDecimal: spatialReference.isGeographic() ? 7 : 0,
    }
  }

  #show(layer: FeatureLayer): void {
    const { map } = this
    this.#removeLayer()
    this.layer = layer
    const symbol = defaultSymbols[layer.geometryType ?? '']?.()
    if (symbol) layer.setRenderer(new SimpleRenderer(symbol))
    map.addLayer(layer)
    // The widget may have been closed meanwhile.
    if (this.domNode.checkVisibility()) void goTo(map, layer.graphics, { expand: 1.25 })
    this.#clearLink.hidden = false
  }

  #removeLayer(): void {
    this.layer?.clear()
    if (this.layer) this.map.removeLayer(this.layer)
    this.layer = null
  }
}
