import Control from 'toolkit/Control'
import type FramedApplication from './FramedApplication'
import { search, when } from './page'

const template = `<section aria-label="Map">
  <label class="field">Title <input id="title" class="kesto-input" data-attach-point="title"></label>
  <label class="field">Web map <select id="map" class="kesto-input" data-attach-point="map"></select></label>
  <div data-attach-point="maps"></div>
</section>`

/** The application's title, and its map out of those that the portal has. */
export default class MapAndTitle extends Control {
  private title = this.attached<HTMLInputElement>('title')
  private map = this.attached<HTMLSelectElement>('map')
  /** Whose maps are listed. */
  private portal = ''

  constructor(application: FramedApplication, node: HTMLElement) {
    super({ template }, node)
    when(this.title, 'change', () => application.publish('appAttributeChanged', { title: this.title.value }))
    when(this.map, 'change', () => application.publish('mapChanged', { itemId: this.map.value }))
    application.on('shown', ({ title = '', map }) => {
      this.title.value = title
      this.choose(map.itemId ?? '')
      this.list(application.portal)
    })
  }

  private list(portal: string): void {
    if (portal === this.portal) return
    this.portal = portal
    void this.load(
      () => search(portal, 'Web Map', 'maps'),
      (items) => {
        const { value } = this.map
        this.map.replaceChildren(...items.map(({ id, title }) => new Option(title, id)))
        if (value) this.choose(value)
      },
      this.attached('maps'),
    )
  }

  /** Also a map that the portal doesn't list, or hasn't listed yet. */
  private choose(id: string): void {
    this.map.value = id
    if (id && this.map.value !== id) this.map.add(new Option(id, id, true, true))
  }
}
