import type { BasemapLayerJSON } from 'corvane/controls/BasemapLayer'
import type { ExtentJSON } from 'corvane/geometry/Geometry'
import type { SpatialReferenceJSON } from 'corvane/SpatialReference'
import type { SettingOptions } from 'kesto/BaseWidgetSetting'
import ImageChooser from 'kesto/controls/ImageChooser'
import ServiceURLInput, { type ServiceResponse } from 'kesto/controls/ServiceURLInput'
import EntryEditor from 'kesto/EntryEditor'
import { removeSuffixSlashes } from 'kesto/utils/texts'
import { stripHTML } from 'toolkit/html'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import utils, { type BasemapRecord } from '../utils'
import type texts from './nls/strings.json'

interface EditOptions extends SettingOptions {
  /** Missing for a new basemap. */
  basemap?: BasemapRecord
  basemaps: BasemapRecord[]
}

interface Service {
  spatialReference?: SpatialReferenceJSON
  extent?: ExtentJSON
  initialExtent?: ExtentJSON
  fullExtent?: ExtentJSON
}

interface UrlField {
  input: ServiceURLInput
  /** The last valid URL. A stored URL counts as valid until its service responds otherwise. */
  validUrl?: string
  /** Why the last URL isn't valid. */
  problem?: string
  /** The stored layer, if there is one. */
  layer?: BasemapLayerJSON
}

/** Edits a basemap: its title, thumbnail, and layers, from bottom to top. */
export default class Edit extends EntryEditor<typeof texts> {
  static override baseClass = 'kesto-basemapgallery-Edit'
  static override templateString = `
    <div>
      <div class="error" role="alert" data-attach-point="errorMassage"></div>
      <table data-attach-point="firstTable">
        <tr><td>*\${nls.title}</td><td><div data-attach-point="titleNode"></div></td><td></td></tr>
        <tr>
          <td>\${nls.thumbnail}</td>
          <td><div data-attach-point="imageChooserBase"></div> (\${nls.thumbnailHint})</td>
          <td></td>
        </tr>
        <tr data-attach-point="urlPart"><td>*\${nls.url}</td><td></td><td></td></tr>
      </table>
      <div data-attach-point="secondTable">
        <button type="button" class="add-layer" data-attach-point="addNode">\${nls.addBaselayer}</button>
      </div>
    </div>`

  declare basemap?: BasemapRecord
  declare basemaps: BasemapRecord[]
  imageChooser: ImageChooser
  #title: ValidationTextBox
  #isTitleValid = false
  #titleProblem = ''
  #fields: UrlField[] = []
  /** The basemap's title in the list before it was edited. */
  #originalTitle = ''

  constructor(options: EditOptions) {
    super(options)
    this.#title = this.own(
      new ValidationTextBox(
        { required: true, placeholder: this.nls.titlePH, label: this.nls.title },
        this.attached('titleNode'),
      ),
    )
    this.listen(this.#title.inputNode, 'input', () => this._onBaseMapTitleChange(this.#title.value))
    this.imageChooser = this.own(
      new ImageChooser(
        {
          class: 'img-chooser',
          cropImage: true,
          defaultSelfSrc: `${this.folderUrl}images/default.jpg`,
          showSelfImg: true,
          goldenWidth: 84,
          goldenHeight: 67,
          label: this.nls.thumbnailHint,
        },
        this.attached('imageChooserBase'),
      ),
    )
    this.listen(this.attached('addNode'), 'click', () => this.onAddLayerUrl())
  }

  override startup(): void {
    super.startup()
    const { basemap } = this
    const first = this.addField(this.attached('urlPart') as HTMLTableRowElement)
    if (basemap) {
      this.#originalTitle = basemap.title ?? ''
      this.#title.value = this.#originalTitle
      const { thumbnailUrl } = basemap
      if (thumbnailUrl) this.imageChooser.setDefaultSelfSrc(utils.getThumbnail(thumbnailUrl, this.folderUrl))
      if (utils.isNoUrlLayerMap(basemap)) {
        this.removeField(first)
        this.attached('urlPart').remove()
        this.attached('secondTable').hidden = true
      } else {
        const [lowest, ...others] = basemap.layers ?? []
        if (lowest) fill(first, lowest)
        for (const layer of others) fill(this.addLayerUrl(), layer)
      }
    }
    this._onBaseMapTitleChange(this.#title.value)
    this.#title.focus()
  }

  _onBaseMapTitleChange(title: string): void {
    const isTaken = !!title && !this._checkTitle(title)
    this.#isTitleValid = !!title && !isTaken
    const { invalidTitle1, invalidTitle2 } = this.nls
    this.#titleProblem = isTaken ? `${invalidTitle1}${title}${invalidTitle2}` : ''
    this._checkProceed()
  }

  /** Whether no other basemap has this title. */
  _checkTitle(title: string): boolean {
    return title === this.#originalTitle || !this.basemaps.some((basemap) => basemap.title === title)
  }

  /** Shows the first problem. OK stays disabled until there are none. */
  _checkProceed(): void {
    const problems = [this.#titleProblem, ...this.#fields.map(({ problem }) => problem)]
    this.attached('errorMassage').textContent = problems.find(Boolean) ?? ''
    this.allowOk(this.#isTitleValid && this.#fields.every(isValid))
  }

  _onServiceFetch(field: UrlField, { url, data }: ServiceResponse<Service>): boolean {
    const { invalidBasemapUrl1, invalidBasemapUrl2 } = this.nls
    const extent = data.extent ?? data.initialExtent ?? data.fullExtent
    const reference = data.spatialReference ?? extent?.spatialReference
    // A service that the basemap already uses fits if the basemap does: some services support any coordinate system.
    const storedReference = url === field.layer?.url ? this.basemap?.spatialReference : undefined
    const matchesMap = (other?: BasemapRecord['spatialReference']) =>
      utils.isSameReference(this.map.spatialReference, other)
    const isCompatible = !this.map || matchesMap(reference) || matchesMap(storedReference)
    field.problem = isCompatible ? undefined : invalidBasemapUrl2
    if (!/\/(Map|Image)Server\/*$/i.test(url)) field.problem = invalidBasemapUrl1
    field.validUrl = field.problem ? undefined : url
    this._checkProceed()
    return isValid(field)
  }

  onAddLayerUrl(): void {
    this.addLayerUrl().input.focus()
  }

  addLayerUrl(): UrlField {
    const row = make('tr')
    row.append(make('td'), make('td'), make('td'))
    this.attached('firstTable').querySelector('tbody')!.append(row)
    const field = this.addField(row)
    const { deleteRow = '' } = kestoNls.simpleTable
    const removeButton = make('button', 'delete-layer-url-icon kesto-icon-delete', {
      type: 'button',
      title: deleteRow,
      ariaLabel: deleteRow,
    })
    removeButton.addEventListener('click', (event) => isSecondClick(event) || this._onDeleteClick(row, field))
    row.cells[2]!.append(removeButton)
    this._checkProceed()
    return field
  }

  _onDeleteClick(row: HTMLElement, field: UrlField): void {
    this.removeField(field)
    row.remove()
    this._checkProceed()
  }

  private addField(row: HTMLTableRowElement): UrlField {
    const placeholder = this.nls.urlPH
    const input = this.own(
      new ServiceURLInput({ required: true, placeholder, label: placeholder, class: 'url_field_dom' }),
    )
    const field: UrlField = { input }
    this.#fields.push(field)
    input.placeAt(row.cells[1]!)
    // While the user is changing the URL, it hasn't been checked.
    this.listen(input.inputNode, 'input', () => this._checkProceed())
    input.on('change', () => {
      field.problem = undefined
    })
    input.setProcessFunction(
      (response) => this._onServiceFetch(field, response),
      () => {
        // If the service responded, but doesn't fit, the problem is already set.
        field.problem = input.value.trim() && (field.problem ?? this.nls.noService)
        this._checkProceed()
      },
    )
    return field
  }

  private removeField(field: UrlField): void {
    this.#fields.splice(this.#fields.indexOf(field), 1)
    field.input.destroy()
  }

  _getEditedBaseMap(): BasemapRecord {
    const { basemap, imageChooser } = this
    const hasNewImage = imageChooser.imageData !== imageChooser.defaultSelfSrc
    // If the URL hasn't changed, keep the layer's other properties, such as the opacity.
    const layers = this.#fields.map(({ validUrl: url, layer }) =>
      layer && layer.url === url ? layer : { url: url && removeSuffixSlashes(url) },
    )
    return {
      ...basemap,
      title: stripHTML(this.#title.value),
      // Don't store the default thumbnail. The widget has it, wherever it runs.
      ...(hasNewImage && { thumbnailUrl: utils.getStanderdUrl(imageChooser.imageData) }),
      layers: utils.isNoUrlLayerMap(basemap) ? basemap!.layers : layers,
      spatialReference: this.getSpatialReference(basemap),
    }
  }

  /** Usually the map's coordinate system, because all URLs were checked against it. */
  private getSpatialReference(basemap: BasemapRecord | undefined): BasemapRecord['spatialReference'] {
    const storedReference = basemap?.spatialReference
    if (!this.map) return storedReference
    const { spatialReference } = this.map
    return storedReference &&
      (utils.isNoUrlLayerMap(basemap) || utils.isSameReference(spatialReference, storedReference))
      ? storedReference
      : spatialReference.toJson()
  }
}

function fill(field: UrlField, layer: BasemapLayerJSON): void {
  field.layer = layer
  field.validUrl = layer.url
  field.input.value = layer.url
}

function isValid({ input, validUrl }: UrlField): boolean {
  return !!validUrl && input.value.trim() === validUrl
}
