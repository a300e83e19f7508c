import IdentityManager from 'corvane/IdentityManager'
import type { LiveAppConfig } from 'kesto/AppConfig'
import Control from 'toolkit/Control'
import type FramedApplication from './FramedApplication'
import { addHandler } from './page'
import { findItems } from './portal'

const template = `<section aria-label="Map">
  <label class="field">Title <input id="title" class="kesto-input" data-attach-point="title"></label>
  <label class="field">Subtitle <input id="subtitle" class="kesto-input" data-attach-point="subtitle"></label>
  <label class="field">Web map <select id="map" class="kesto-input" data-attach-point="map"></select></label>
  <div data-attach-point="status"></div>
</section>`

/** Edits the application's titles, and selects its map from those in the portal. */
export default class MapAndTitle extends Control {
  private titles = {
    title: this.attached<HTMLInputElement>('title'),
    subtitle: this.attached<HTMLInputElement>('subtitle'),
  }
  private mapSelect = this.attached<HTMLSelectElement>('map')
  /** The application whose portal's maps are listed. */
  private listedConfig?: LiveAppConfig
  /** The field that the user is typing in. Other changes don't overwrite it. */
  private editedField?: HTMLInputElement

  constructor(application: FramedApplication, node: HTMLElement) {
    super({ template }, node)
    for (const [name, field] of Object.entries(this.titles)) {
      this.listen(field, 'input', () => {
        this.editedField = field
      })
      // "blur" comes after "change", which doesn't fire if the text is the same as before.
      this.listen(field, 'blur', () => {
        this.editedField = undefined
      })
      addHandler(field, 'change', () => {
        this.editedField = undefined
        return application.publish('appAttributeChanged', { [name]: field.value })
      })
    }
    addHandler(this.mapSelect, 'change', () =>
      application.publish('mapChanged', { itemId: this.mapSelect.value }),
    )
    application.on('configChanged', (liveConfig) => {
      for (const [name, field] of Object.entries(this.titles))
        if (field !== this.editedField) field.value = String(liveConfig[name] ?? '')
      this.selectMap(liveConfig.map.itemId ?? '')
      if (liveConfig.portalUrl !== this.listedConfig?.portalUrl) this.listMaps(liveConfig)
    })
    this.own(
      IdentityManager.on('credential-create', () => this.listedConfig && this.listMaps(this.listedConfig)),
    )
  }

  private listMaps(liveConfig: LiveAppConfig): void {
    this.listedConfig = liveConfig
    void this.load(
      () => findItems(liveConfig, 'Web Map', 'maps'),
      ({ items, warning }) => {
        this.attached('status').textContent = warning
        const { value } = this.mapSelect
        this.mapSelect.replaceChildren(...items.map(({ id, title }) => new Option(title, id)))
        if (value) this.selectMap(value)
      },
      this.attached('status'),
    )
  }

  /** Selects a map, even if the portal doesn't list it, or hasn't yet. */
  private selectMap(id: string): void {
    this.mapSelect.value = id
    if (id && this.mapSelect.value !== id) this.mapSelect.add(new Option(id, id, true, true))
  }
}
