/*
 * Builds the menu of coordinate systems and keeps the current choice in fields that the readout
 * takes its conversions from. `findSystems` gets the list, `initPopMenu` turns it into menu items
 * and selects the first one, and later clicks reach the same `select` through `onClickMenu`. Until
 * the menu is built, `selectedItem` and `popMenu` are null, so code that can run earlier has to
 * check for that.
 */
import BaseWidget from 'kesto/BaseWidget'
import portalUtils from 'kesto/portalUtils'
import { findBaseMapSystem, systemOfMap } from './baseMapSystem'
import completeSystems from './completeSystems'
import type texts from './nls/strings.json'
import { nameOfUnit, type OutputSystem, parseWkid } from './OutputSystem'
import SystemMenu, { type SystemItem } from './SystemMenu'

/** The part of the widget that lists the coordinate systems, and stores which one is selected. */
export default abstract class SystemChoice extends BaseWidget<typeof texts> {
  selectedItem: SystemItem | null = null
  selectedWkid = 0
  selectedTfWkid: number | null = null
  forward = false
  popMenu: SystemMenu | null = null
  _configured = false

  protected foldContainer = this.attached('foldContainer')
  private foldableNode = this.attached('foldableNode')
  private menuContainer = this.attached('coordinateMenuContainer')
  #isSearching = false

  /** Called when another system is selected. */
  abstract _adjustCoordinateInfoUI(): void

  override postCreate(): void {
    super.postCreate()
    this.listen(this.foldContainer, 'click', () => this.onFoldContainerClick())
  }

  override startup(): void {
    super.startup()
    this.foldableNode.style.display = this.configuredSystems.length > 1 ? 'inline-block' : 'none'
  }

  private get configuredSystems(): OutputSystem[] {
    return (this.config['spatialReferences'] ?? []) as OutputSystem[]
  }

  protected async findSystems(): Promise<void> {
    // Without this guard, a second call during the wait would build a second menu.
    if (this.#isSearching) return
    this.#isSearching = true
    // If the configuration or the basemap can't be read, the map's own system is used, so that the
    // menu still gets an item.
    const systems = await this._processData().catch((error) => {
      console.error(error)
      return systemOfMap(this.map)
    })
    this.#isSearching = false
    // The widget may have been closed or destroyed during the wait. `selectedItem` is still null
    // then, so that the next opening searches again.
    if (!this.destroyed && this.state !== 'closed') this.initPopMenu(systems)
  }

  /** The configured systems, or the basemap's own if there are none. */
  async _processData(): Promise<OutputSystem[] | OutputSystem> {
    this._configured = this.configuredSystems.length > 0
    if (this._configured) return completeSystems(this.configuredSystems, this.map)
    return findBaseMapSystem(this.map, await portalUtils.getUnits(this.appConfig.portalUrl ?? ''))
  }

  initPopMenu(systems: OutputSystem[] | OutputSystem): void {
    this.popMenu = this.own(new SystemMenu(this.nls.systems, (item) => this.onClickMenu(item)))
    this.popMenu.placeAt(this.attached('coordinateMenu'))
    this.listen(this.popMenu.domNode, 'beforetoggle', ({ newState }: ToggleEvent) =>
      this.menuContainer.classList.toggle('display-coordinate-menu', newState === 'open'),
    )
    // `flat` makes a list of both a single system and an array. `transformForward` is compared as
    // text, because the stored string "false" would count as true.
    for (const system of [systems].flat())
      this.addMenuItem(
        system.label,
        parseWkid(system.wkid) ?? 0,
        system.outputUnit,
        parseWkid(system.transformationWkid),
        String(system.transformForward) === 'true',
        system.options,
      )
    // Select only after all items are added: the selection updates the widget, which counts the
    // items to show or hide the menu's button.
    this.select(this.popMenu.items[0]!)
  }

  addMenuItem(
    name: string,
    wkid: number,
    outputUnit: string,
    tfWkid: number | null,
    forward: boolean,
    options: OutputSystem['options'],
  ): void {
    const item = { name, wkid, outputUnit, tfWkid, forward, options }
    this.popMenu!.addItem(item, this.getStatusString(false, name, wkid), nameOfUnit(outputUnit, this.nls))
  }

  /** The name of a system in the menu. Its style shows whether it is selected. */
  getStatusString(_isSelected: boolean, name: string, wkid: number): string {
    return name || String(wkid)
  }

  onClickMenu(item: SystemItem): void {
    this.select(item)
  }

  private select(item: SystemItem): void {
    if (this.selectedItem) this.popMenu!.setSelected(this.selectedItem, false)
    this.popMenu!.setSelected(item, true)
    this.selectedItem = item
    this.selectedWkid = item.wkid
    this.selectedTfWkid = item.tfWkid
    this.forward = item.forward
    // This comes last, because implementations read the selected ID to decide whether the
    // coordinates can follow the pointer without requests.
    this._adjustCoordinateInfoUI()
  }

  onFoldContainerClick(): void {
    this.popMenu?.toggle(this.foldableNode)
  }
}
