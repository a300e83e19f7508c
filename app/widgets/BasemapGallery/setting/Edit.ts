import type { BasemapLayerJSON } from 'corvane/controls/BasemapLayer'
import type { ExtentJSON } from 'corvane/geometry/Geometry'
import type { SpatialReferenceJSON } from 'corvane/SpatialReference'
import type { SettingOptions } from 'kesto/BaseWidgetSetting'
import ImageChooser from 'kesto/controls/ImageChooser'
import ServiceURLInput, { type ServiceAnswer } from 'kesto/controls/ServiceURLInput'
import EntryEditor from 'kesto/EntryEditor'
import { removeSuffixSlashes } from 'kesto/utils/texts'
import { stripHTML } from 'toolkit/html'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import utils, { type BasemapRecord } from '../utils'
import type texts from './nls/strings.json'

interface EditOptions extends SettingOptions {
  /** None for a new one. */
  basemap?: BasemapRecord
  basemaps: BasemapRecord[]
}

interface Service {
  spatialReference?: SpatialReferenceJSON
  extent?: ExtentJSON
  initialExtent?: ExtentJSON
  fullExtent?: ExtentJSON
}

interface Field {
  input: ServiceURLInput
  /** The last address that was found good, or a stored one until its service says otherwise. */
  checked?: string
  /** Why the last address won't do. */
  problem?: string
  /** What the base map had here. */
  layer?: BasemapLayerJSON
}

/** One base map: its title, its picture, and the services that it is made of, the lowest first. */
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
  #isTitleFree = false
  #titleProblem = ''
  #fields: Field[] = []
  /** The title under which the list has what is edited. */
  #formerTitle = ''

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
      this.#formerTitle = basemap.title ?? ''
      this.#title.value = this.#formerTitle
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
    this.#isTitleFree = !!title && !isTaken
    const { invalidTitle1, invalidTitle2 } = this.nls
    this.#titleProblem = isTaken ? `${invalidTitle1}${title}${invalidTitle2}` : ''
    this._checkProceed()
  }

  /** Whether no other base map has this title. */
  _checkTitle(title: string): boolean {
    return title === this.#formerTitle || !this.basemaps.some((basemap) => basemap.title === title)
  }

  /** What is wrong stands there until it is right. */
  _checkProceed(): void {
    const problems = [this.#titleProblem, ...this.#fields.map(({ problem }) => problem)]
    this.attached('errorMassage').textContent = problems.find(Boolean) ?? ''
    this.allowOk(this.#isTitleFree && this.#fields.every(isChecked))
  }

  _onServiceFetch(field: Field, { url, data }: ServiceAnswer<Service>): boolean {
    const { invalidBasemapUrl1, invalidBasemapUrl2 } = this.nls
    const extent = data.extent ?? data.initialExtent ?? data.fullExtent
    const reference = data.spatialReference ?? extent?.spatialReference
    // What the base map is made of already stands on the map; some services draw in any system.
    const known = url === field.layer?.url ? this.basemap?.spatialReference : undefined
    const fits = (other?: BasemapRecord['spatialReference']) =>
      utils.isSameReference(this.map.spatialReference, other)
    const isFit = !this.map || fits(reference) || fits(known)
    field.problem = isFit ? undefined : invalidBasemapUrl2
    if (!/\/(Map|Image)Server\/*$/i.test(url)) field.problem = invalidBasemapUrl1
    field.checked = field.problem ? undefined : url
    this._checkProceed()
    return isChecked(field)
  }

  onAddLayerUrl(): void {
    this.addLayerUrl().input.focus()
  }

  addLayerUrl(): Field {
    const row = make('tr')
    row.append(make('td'), make('td'), make('td'))
    this.attached('firstTable').querySelector('tbody')!.append(row)
    const field = this.addField(row)
    const { deleteRow = '' } = kestoNls.simpleTable
    const remove = make('button', 'delete-layer-url-icon kesto-icon-delete', {
      type: 'button',
      title: deleteRow,
      ariaLabel: deleteRow,
    })
    remove.addEventListener('click', (event) => isSecondClick(event) || this._onDeleteClick(row, field))
    row.cells[2]!.append(remove)
    this._checkProceed()
    return field
  }

  _onDeleteClick(row: HTMLElement, field: Field): void {
    this.removeField(field)
    row.remove()
    this._checkProceed()
  }

  private addField(row: HTMLTableRowElement): Field {
    const placeholder = this.nls.urlPH
    const input = this.own(
      new ServiceURLInput({ required: true, placeholder, label: placeholder, class: 'url_field_dom' }),
    )
    const field: Field = { input }
    this.#fields.push(field)
    input.placeAt(row.cells[1]!)
    // An address that is being changed is one that nobody has checked.
    this.listen(input.inputNode, 'input', () => this._checkProceed())
    input.on('change', () => {
      field.problem = undefined
    })
    input.setProcessFunction(
      (answer) => this._onServiceFetch(field, answer),
      () => {
        // An answer that won't do has said why.
        field.problem = input.value.trim() && (field.problem ?? this.nls.noService)
        this._checkProceed()
      },
    )
    return field
  }

  private removeField(field: Field): void {
    this.#fields.splice(this.#fields.indexOf(field), 1)
    field.input.destroy()
  }

  _getEditedBaseMap(): BasemapRecord {
    const { basemap, imageChooser } = this
    const isChosen = imageChooser.imageData !== imageChooser.defaultSelfSrc
    // A layer whose service stays keeps what else is known of it, such as its opacity.
    const layers = this.#fields.map(({ checked: url, layer }) =>
      layer && layer.url === url ? layer : { url: url && removeSuffixSlashes(url) },
    )
    return {
      ...basemap,
      title: stripHTML(this.#title.value),
      // The picture for those that have none isn't stored: the widget knows it, wherever it runs.
      ...(isChosen && { thumbnailUrl: utils.getStanderdUrl(imageChooser.imageData) }),
      layers: utils.isNoUrlLayerMap(basemap) ? basemap!.layers : layers,
      spatialReference: this.referenceOf(basemap),
    }
  }

  /** All addresses were checked against the map's own, whatever the record said before. */
  private referenceOf(basemap: BasemapRecord | undefined): BasemapRecord['spatialReference'] {
    const own = basemap?.spatialReference
    if (!this.map) return own
    const { spatialReference } = this.map
    return own && (utils.isNoUrlLayerMap(basemap) || utils.isSameReference(spatialReference, own))
      ? own
      : spatialReference.toJson()
  }
}

function fill(field: Field, layer: BasemapLayerJSON): void {
  field.layer = layer
  field.checked = layer.url
  field.input.value = layer.url
}

function isChecked({ input, checked }: Field): boolean {
  return !!checked && input.value.trim() === checked
}
