import PopupTemplate from 'corvane/controls/PopupTemplate'
import createRecordTemplate from 'corvane/controls/search/createRecordTemplate'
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
import type RoutePane from 'kesto/places/RoutePane'
import type Source from 'kesto/places/Source'
import zoomToFeature from 'kesto/places/zoomToFeature'
import showIncompleteNote from 'kesto/utils/showIncompleteNote'
import Control from 'toolkit/Control'
import { numberFormat } from 'toolkit/formats'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import withTimeout from 'toolkit/withTimeout'
import createHighlight from './createHighlight'
import findNear, { type NearbyFeature, type Surroundings } from './findNear'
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
  routePane: RoutePane | null
}

type LayerSource = Source<NearMeSearchLayer>

/** Milliseconds to wait for a layer's count. */
const countTimeout = 15_000
/** The names that browsers use for units. */
export const unitNames = { miles: 'mile', kilometers: 'kilometer', meters: 'meter', feet: 'foot' }

/** Lists the layers around a place with their counts, then one layer's features, and then a feature's details. */
export default class ItemList extends Control<{ 'tab-change': string }> {
  private panels = new SlidingPanels([
    this.attached('layerListPanel'),
    this.attached('featureListPanel'),
    this.attached('infoPanel'),
  ])
  private markerLayer = new GraphicsLayer()
  private featurePane: FeaturePane
  private tabs: TabContainer | null = null
  private surroundings: Surroundings | null = null
  private selected: { feature: Graphic; name: string } | null = null
  /** The buttons that get the focus when the user goes back. */
  private opener: Record<'layer' | 'feature', HTMLElement | null> = { layer: null, feature: null }

  constructor(private options: ItemListOptions) {
    super({ template, texts: kestoNls.common })
    const { map, nls, folderUrl, fontColor, routePane, sources } = options
    map.addLayer(this.markerLayer)
    this.own({ remove: () => map.removeLayer(this.markerLayer) })
    this.attached('features').style.color = fontColor ?? ''
    this.attached('toLayers').hidden = sources.length === 1
    this.listen(this.attached('toLayers'), 'click', () => this.returnToLayers())
    this.listen(this.attached('toFeatures'), 'click', () => this.returnToFeatures())
    this.featurePane = this.own(new FeaturePane(nls.attachmentHeader, folderUrl))
    if (routePane) this.createTabs(routePane)
    else this.attached('infoPanel').append(this.featurePane.domNode)
  }

  hasValidLayers(): boolean {
    return this.options.sources.length > 0
  }

  /** Lists what is in an area around a place. */
  displayLayerList(place: Graphic, area: Polygon): void {
    this.clearResultPanel()
    this.surroundings = { place, area }
    const { sources } = this.options
    if (sources.length > 1) this.listLayers(this.surroundings)
    else if (sources[0]) {
      this.panels.show(this.attached('featureListPanel'))
      this.listFeatures(sources[0], this.surroundings)
    }
  }

  clearResultPanel(): void {
    this.surroundings = null
    this.stopLoading(this.attached('layersStatus'))
    this.attached('layers').replaceChildren()
    this.attached('layersStatus').replaceChildren()
    this.clearFeatures()
    this.clearFeature()
    this.panels.show(this.attached('layerListPanel'))
  }

  private createTabs(routePane: RoutePane): void {
    const { informationTabTitle, directionTabTitle } = this.options.nls
    const tabs = [
      { title: informationTabTitle, content: this.featurePane.domNode },
      { title: directionTabTitle, content: routePane.domNode },
    ]
    const container = this.own(new TabContainer({ tabs }))
    container.on('tabChanged', (title) => {
      this.emit('tab-change', title)
      if (title === directionTabTitle) this.showRoute(routePane)
    })
    container.placeAt(this.attached('infoPanel')).startup()
    this.tabs = container
  }

  // Layers

  private listLayers({ area }: Surroundings): void {
    const { sources, nls } = this.options
    const entries = sources.map((source) => {
      const row = createRow(source.info.title ?? '', () => this.openLayer(source, row.button))
      return { source, ...row }
    })
    this.attached('layers').replaceChildren(...entries.map(({ item }) => item))
    const pending = new Set(entries)
    let total = 0
    const countFeatures = async (signal: AbortSignal) => {
      const requests = [...pending].map(async (entry) => {
        try {
          const request = abortable(entry.source.layer.queryCount({ geometry: area }), signal)
          const count = await withTimeout(countTimeout, request)
          if (signal.aborted) return
          entry.valueNode.textContent = numberFormat({}).format(count)
          entry.button.disabled = !count
          total += count
          pending.delete(entry)
        } catch (error) {
          if (!signal.aborted) console.error(error)
        }
      })
      await Promise.all(requests)
      if (pending.size) throw this.createError([...pending].map(({ source }) => source))
    }
    const finish = () => {
      if (total) return
      this.attached('layers').replaceChildren()
      this.attached('layersStatus').replaceChildren(this.createNotice(nls.noFeatureFoundText))
    }
    void this.load(countFeatures, finish, this.attached('layersStatus'))
  }

  private openLayer(source: LayerSource, button: HTMLElement): void {
    if (!this.surroundings) return
    this.opener.layer = button
    this.panels.slide(this.attached('featureListPanel'), 'forward')
    this.listFeatures(source, this.surroundings)
    this.focusTitle(this.attached('layerTitle'))
  }

  private returnToLayers(): void {
    this.panels.slide(this.attached('layerListPanel'), 'back')
    this.clearFeatures()
    this.opener.layer?.focus()
  }

  // The features of a layer

  private listFeatures(source: LayerSource, surroundings: Surroundings): void {
    const { nls, unit } = this.options
    this.attached('layerTitle').textContent = source.info.title ?? ''
    const findFeatures = (signal: AbortSignal) =>
      findNear(source.layer, surroundings, GeometryService[unit.bufferUnit], signal).catch((error) => {
        if (!signal.aborted) console.error(error)
        throw this.createError([source])
      })
    const showFeatures = ({ found, isComplete }: Awaited<ReturnType<typeof findNear>>) => {
      const popup = createRecordTemplate(source.layer, new PopupTemplate(source.info.popupInfo!))
      this.attached('features').replaceChildren(
        ...found.map((nearbyFeature) => this.createFeatureRow(source, popup, nearbyFeature)),
      )
      const note = found.length
        ? showIncompleteNote(make('p'), isComplete)
        : this.createNotice(nls.noFeatureFoundText)
      this.attached('featuresStatus').replaceChildren(note)
    }
    void this.load(findFeatures, showFeatures, this.attached('featuresStatus'))
  }

  private createFeatureRow(
    source: LayerSource,
    popup: InfoTemplate,
    nearbyFeature: NearbyFeature,
  ): HTMLElement {
    const { feature, distanceToLocation } = nearbyFeature
    const { info, layer } = source
    const displayName = fieldText(feature.attributes, layer.displayField, layer)
    const name = stripHTML(popup.getTitle(feature)) || displayName || (info.title ?? '')
    const { item, button, valueNode } = createRow(name, () => this.openFeature(source, feature, name, button))
    item.classList.add('corvaneCTFeatureListItem')
    valueNode.textContent = formatDistance(distanceToLocation, this.options.unit)
    return item
  }

  private clearFeatures(): void {
    this.stopLoading(this.attached('featuresStatus'))
    this.attached('features').replaceChildren()
    this.attached('featuresStatus').replaceChildren()
  }

  // The details of a feature

  private openFeature(
    { info, layer }: LayerSource,
    feature: Graphic,
    name: string,
    button: HTMLElement,
  ): void {
    this.clearFeature()
    this.opener.feature = button
    this.selected = { feature, name }
    this.attached('infoTitle').textContent = info.title ?? ''
    this.panels.slide(this.attached('infoPanel'), 'forward')
    // The pop-up with the place's address could cover the feature.
    this.options.finder.hideAddress()
    this.markerLayer.add(createHighlight(feature, layer))
    if (!intersects(this.options.map.visibleExtent, feature.geometry!)) this.showArea()
    this.featurePane.show(feature, layer, info)
    this.focusTitle(this.attached('infoTitle'))
  }

  private returnToFeatures(): void {
    this.panels.slide(this.attached('featureListPanel'), 'back')
    // The map has zoomed to the route, so show the search area again.
    if (this.options.routePane?._routeCalculated) this.showArea()
    this.clearFeature()
    this.opener.feature?.focus()
  }

  /** Scrolls to the start of a panel, no matter how far the last one was scrolled. */
  private focusTitle(title: HTMLElement): void {
    const header = title.parentElement!
    const panel = header.parentElement!
    if (panel.getBoundingClientRect().top < header.getBoundingClientRect().top) panel.scrollIntoView()
    title.focus({ preventScroll: true })
  }

  private showArea(): void {
    if (this.surroundings) zoomToFeature(this.options.map, new Graphic(this.surroundings.area))
  }

  private clearFeature(): void {
    this.selected = null
    this.markerLayer.clear()
    this.options.routePane?.clear()
    this.tabs?.selectTab(this.options.nls.informationTabTitle)
  }

  private showRoute(routePane: RoutePane): void {
    const { selected, surroundings } = this
    const place = surroundings?.place
    if (!selected || !(place?.geometry instanceof Point)) return
    const { geometry, attributes } = selected.feature
    // Routes to a line or an area lead to its nearest point.
    const destination =
      geometry instanceof Point ? geometry : nearestCoordinate(geometry!, place.geometry).coordinate
    routePane.show(place, new Graphic(destination, null, attributes), selected.name)
  }

  private createError(sources: LayerSource[]): Error {
    const titles = sources.map(({ info }) => `• ${info.title ?? info.url}`)
    return new Error([this.options.nls.unableToFetchResults, ...titles].join('\n'))
  }

  private createNotice(textContent: string): HTMLElement {
    return make('p', 'corvaneCTNoFeatureFound', { textContent })
  }
}

function createRow(name: string, onclick: () => void) {
  const item = make('li')
  const button = make('button', 'corvaneCTItemlList', { type: 'button', onclick })
  const valueNode = make('span', 'corvaneCTItemCount')
  const label = make('span', 'corvaneCTItemName')
  // `bdi` keeps names in another script aligned like the others.
  label.append(make('bdi', '', { textContent: name }))
  button.append(label, valueNode)
  item.append(button)
  return { item, button, valueNode }
}

function formatDistance(distance: number, { value }: NearMeUnit): string {
  const unitOptions = { style: 'unit', unit: unitNames[value], roundingPriority: 'lessPrecision' } as const
  const digits = { maximumSignificantDigits: 2, maximumFractionDigits: 2 }
  return numberFormat({ ...unitOptions, ...digits }).format(distance)
}
