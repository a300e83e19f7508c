import PopupTemplate from 'corvane/controls/PopupTemplate'
import asRecordOf from 'corvane/controls/search/asRecordOf'
import { abortable } from 'corvane/deferredUtils'
import { intersects, nearestCoordinate } from 'corvane/geometry/geometryEngine'
import Point from 'corvane/geometry/Point'
import type Polygon from 'corvane/geometry/Polygon'
import Graphic from 'corvane/graphic'
import type InfoTemplate from 'corvane/InfoTemplate'
import fieldText from 'corvane/layers/fieldText'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import GeometryService from 'corvane/tasks/GeometryService'
import TabContainer from 'kesto/controls/TabContainer'
import FeaturePane from 'kesto/places/FeaturePane'
import type PlaceFinder from 'kesto/places/PlaceFinder'
import type Source from 'kesto/places/Source'
import showAround from 'kesto/places/showAround'
import type WayPane from 'kesto/places/WayPane'
import noteIncomplete from 'kesto/utils/noteIncomplete'
import Control from 'toolkit/Control'
import { numberFormat } from 'toolkit/formats'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import withTimeout from 'toolkit/withTimeout'
import findNear, { type NearFeature, type Surroundings } from './findNear'
import highlightOf from './highlightOf'
import template from './ItemList.html?raw'
import type { NearMeSearchLayer, NearMeUnit } from './NearMeConfig'
import type texts from './nls/strings.json'
import SlidingPanels from './SlidingPanels'

export interface ItemListOptions {
  map: CorvaneMap
  nls: typeof texts
  folderUrl: string
  sources: Source<NearMeSearchLayer>[]
  /** The unit for distances. */
  unit: NearMeUnit
  fontColor?: string
  finder: PlaceFinder
  /** Null if the web map doesn't allow routing. */
  way: WayPane | null
}

type Layer = Source<NearMeSearchLayer>

/** Milliseconds to wait for a layer's count. */
const patience = 15_000
/** The names that browsers use for units. */
export const unitNames = { miles: 'mile', kilometers: 'kilometer', meters: 'meter', feet: 'foot' }

/** Lists the layers around a place with their counts, then one layer's features, and then a feature's details. */
export default class ItemList extends Control<{ 'tab-change': string }> {
  private panels = new SlidingPanels([
    this.attached('layerListPanel'),
    this.attached('featureListPanel'),
    this.attached('infoPanel'),
  ])
  private marks = new GraphicsLayer()
  private pane: FeaturePane
  private tabs: TabContainer | null = null
  private around: Surroundings | null = null
  private selected: { feature: Graphic; name: string } | null = null
  /** The buttons that get the focus when the user goes back. */
  private opener: Record<'layer' | 'feature', HTMLElement | null> = { layer: null, feature: null }

  constructor(private options: ItemListOptions) {
    super({ template, texts: kestoNls.common })
    const { map, nls, folderUrl, fontColor, way, sources } = options
    map.addLayer(this.marks)
    this.own({ remove: () => map.removeLayer(this.marks) })
    this.attached('features').style.color = fontColor ?? ''
    this.attached('toLayers').hidden = sources.length === 1
    this.listen(this.attached('toLayers'), 'click', () => this.leaveLayer())
    this.listen(this.attached('toFeatures'), 'click', () => this.leaveFeature())
    this.pane = this.own(new FeaturePane(nls.attachmentHeader, folderUrl))
    if (way) this.createTabs(way)
    else this.attached('infoPanel').append(this.pane.domNode)
  }

  hasValidLayers(): boolean {
    return this.options.sources.length > 0
  }

  /** Lists what is in an area around a place. */
  displayLayerList(place: Graphic, area: Polygon): void {
    this.clearResultPanel()
    this.around = { place, area }
    const { sources } = this.options
    if (sources.length > 1) this.listLayers(this.around)
    else if (sources[0]) {
      this.panels.show(this.attached('featureListPanel'))
      this.listFeatures(sources[0], this.around)
    }
  }

  clearResultPanel(): void {
    this.around = null
    this.stopLoading(this.attached('layersStatus'))
    this.attached('layers').replaceChildren()
    this.attached('layersStatus').replaceChildren()
    this.clearFeatures()
    this.clearFeature()
    this.panels.show(this.attached('layerListPanel'))
  }

  private createTabs(way: WayPane): void {
    const { informationTabTitle, directionTabTitle } = this.options.nls
    const tabs = [
      { title: informationTabTitle, content: this.pane.domNode },
      { title: directionTabTitle, content: way.domNode },
    ]
    const container = this.own(new TabContainer({ tabs }))
    container.on('tabChanged', (title) => {
      this.emit('tab-change', title)
      if (title === directionTabTitle) this.showWay(way)
    })
    container.placeAt(this.attached('infoPanel')).startup()
    this.tabs = container
  }

  // Layers

  private listLayers({ area }: Surroundings): void {
    const { sources, nls } = this.options
    const entries = sources.map((source) => {
      const row = rowOf(source.info.title ?? '', () => this.openLayer(source, row.button))
      return { source, ...row }
    })
    this.attached('layers').replaceChildren(...entries.map(({ item }) => item))
    const missing = new Set(entries)
    let total = 0
    const ask = async (signal: AbortSignal) => {
      const counting = [...missing].map(async (entry) => {
        try {
          const counted = abortable(entry.source.layer.queryCount({ geometry: area }), signal)
          const count = await withTimeout(patience, counted)
          if (signal.aborted) return
          entry.count.textContent = numberFormat({}).format(count)
          entry.button.disabled = !count
          total += count
          missing.delete(entry)
        } catch (error) {
          if (!signal.aborted) console.error(error)
        }
      })
      await Promise.all(counting)
      if (missing.size) throw this.failureOf([...missing].map(({ source }) => source))
    }
    const finish = () => {
      if (total) return
      this.attached('layers').replaceChildren()
      this.attached('layersStatus').replaceChildren(this.nothing(nls.noFeatureFoundText))
    }
    void this.load(ask, finish, this.attached('layersStatus'))
  }

  private openLayer(source: Layer, button: HTMLElement): void {
    if (!this.around) return
    this.opener.layer = button
    this.panels.slide(this.attached('featureListPanel'), 'forward')
    this.listFeatures(source, this.around)
    this.enter(this.attached('layerTitle'))
  }

  private leaveLayer(): void {
    this.panels.slide(this.attached('layerListPanel'), 'back')
    this.clearFeatures()
    this.opener.layer?.focus()
  }

  // The features of a layer

  private listFeatures(source: Layer, around: Surroundings): void {
    const { nls, unit } = this.options
    this.attached('layerTitle').textContent = source.info.title ?? ''
    const ask = (signal: AbortSignal) =>
      findNear(source.layer, around, GeometryService[unit.bufferUnit], signal).catch((error) => {
        if (!signal.aborted) console.error(error)
        throw this.failureOf([source])
      })
    const show = ({ found, isWhole }: Awaited<ReturnType<typeof findNear>>) => {
      const popup = asRecordOf(source.layer, new PopupTemplate(source.info.popupInfo!))
      this.attached('features').replaceChildren(...found.map((near) => this.featureRow(source, popup, near)))
      const note = found.length ? noteIncomplete(make('p'), isWhole) : this.nothing(nls.noFeatureFoundText)
      this.attached('featuresStatus').replaceChildren(note)
    }
    void this.load(ask, show, this.attached('featuresStatus'))
  }

  private featureRow(source: Layer, popup: InfoTemplate, near: NearFeature): HTMLElement {
    const { feature, distanceToLocation } = near
    const { info, layer } = source
    const ownName = fieldText(feature.attributes, layer.displayField, layer)
    const name = stripHTML(popup.getTitle(feature)) || ownName || (info.title ?? '')
    const { item, button, count } = rowOf(name, () => this.openFeature(source, feature, name, button))
    item.classList.add('corvaneCTFeatureListItem')
    count.textContent = distanceText(distanceToLocation, this.options.unit)
    return item
  }

  private clearFeatures(): void {
    this.stopLoading(this.attached('featuresStatus'))
    this.attached('features').replaceChildren()
    this.attached('featuresStatus').replaceChildren()
  }

  // The details of a feature

  private openFeature({ info, layer }: Layer, feature: Graphic, name: string, button: HTMLElement): void {
    this.clearFeature()
    this.opener.feature = button
    this.selected = { feature, name }
    this.attached('infoTitle').textContent = info.title ?? ''
    this.panels.slide(this.attached('infoPanel'), 'forward')
    // The pop-up with the place's address could cover the feature.
    this.options.finder.hideAddress()
    this.marks.add(highlightOf(feature, layer))
    if (!intersects(this.options.map.seenExtent, feature.geometry!)) this.showArea()
    this.pane.show(feature, layer, info)
    this.enter(this.attached('infoTitle'))
  }

  private leaveFeature(): void {
    this.panels.slide(this.attached('featureListPanel'), 'back')
    // The map has zoomed to the route, so show the search area again.
    if (this.options.way?._routeCalculated) this.showArea()
    this.clearFeature()
    this.opener.feature?.focus()
  }

  /** Scrolls to the start of a panel, no matter how far the last one was scrolled. */
  private enter(title: HTMLElement): void {
    const header = title.parentElement!
    const panel = header.parentElement!
    if (panel.getBoundingClientRect().top < header.getBoundingClientRect().top) panel.scrollIntoView()
    title.focus({ preventScroll: true })
  }

  private showArea(): void {
    if (this.around) showAround(this.options.map, new Graphic(this.around.area))
  }

  private clearFeature(): void {
    this.selected = null
    this.marks.clear()
    this.options.way?.clear()
    this.tabs?.selectTab(this.options.nls.informationTabTitle)
  }

  private showWay(way: WayPane): void {
    const { selected, around } = this
    const place = around?.place
    if (!selected || !(place?.geometry instanceof Point)) return
    const { geometry, attributes } = selected.feature
    // Routes to a line or an area lead to its nearest point.
    const end = geometry instanceof Point ? geometry : nearestCoordinate(geometry!, place.geometry).coordinate
    way.show(place, new Graphic(end, null, attributes), selected.name)
  }

  private failureOf(sources: Layer[]): Error {
    const titles = sources.map(({ info }) => `• ${info.title ?? info.url}`)
    return new Error([this.options.nls.unableToFetchResults, ...titles].join('\n'))
  }

  private nothing(textContent: string): HTMLElement {
    return make('p', 'corvaneCTNoFeatureFound', { textContent })
  }
}

function rowOf(name: string, onclick: () => void) {
  const item = make('li')
  const button = make('button', 'corvaneCTItemlList', { type: 'button', onclick })
  const count = make('span', 'corvaneCTItemCount')
  const label = make('span', 'corvaneCTItemName')
  // `bdi` keeps names in another script aligned like the others.
  label.append(make('bdi', '', { textContent: name }))
  button.append(label, count)
  item.append(button)
  return { item, button, count }
}

function distanceText(distance: number, { value }: NearMeUnit): string {
  const how = { style: 'unit', unit: unitNames[value], roundingPriority: 'lessPrecision' } as const
  const digits = { maximumSignificantDigits: 2, maximumFractionDigits: 2 }
  return numberFormat({ ...how, ...digits }).format(distance)
}
