import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'
import type Graphic from '../../../graphic'
import type { Attributes } from '../../../graphic'
import { serviceUrlOf } from '../../../unsaved/layerWork'
import { getSignedInUser } from '../../../unsaved/signedInUsers'
import trackWork from '../../../unsaved/trackWork'
import type AttributeInspector from '../../AttributeInspector'
import type { UnsavedEdit } from './unsavedEdits'

/** Stores what the user types for existing features, letter by letter, until it is submitted. */
export default class InputBackup implements Handle {
  #feature: Graphic | null = null
  #user = ''
  #trackedWork: Handle | null = null
  #inputListener: Handle

  constructor(
    private inspector: AttributeInspector,
    /**
     * Returns the values before and after the change. By default, only those that the inspector hasn't reported yet.
     */
    private readValues = () => inspector.enteredValues,
    private onRelease = () => {},
  ) {
    this.#inputListener = listen(inspector.domNode, 'input', () => this.#begin())
  }

  /** Call this when the values are stored elsewhere, or given up. */
  end(): void {
    this.#trackedWork?.remove()
    this.#trackedWork = null
  }

  remove(): void {
    this.#inputListener.remove()
    this.end()
  }

  #begin(): void {
    const { _currentFeature: feature, _currentLInfo: info } = this.inspector
    const layer = info?.featureLayer
    // If the user signs in and continues to type, the values are stored under their name.
    const user = layer?.hasService ? getSignedInUser(serviceUrlOf(layer)) : ''
    if (this.#trackedWork && feature === this.#feature && user === this.#user) return
    this.end()
    this.#feature = feature
    this.#user = user
    const objectId = layer && feature?.attributes[layer.objectIdField]
    // New features are stored as a whole.
    if (objectId == null || !layer?.hasService) return
    this.#trackedWork = trackWork<UnsavedEdit>({
      address: serviceUrlOf(layer),
      read: () => {
        const { before, after } = this.readValues()
        const names = Object.keys(after).filter((name) => after[name] !== (before[name] ?? null))
        const toJson = (values: Attributes) => {
          const entries = names.map((name) => [name, values[name] ?? null])
          return { attributes: { ...Object.fromEntries(entries), [layer.objectIdField]: objectId } }
        }
        const changes = [{ before: toJson(before), after: toJson(after) }]
        const emptyLists = { adds: [], deletes: [], files: [] }
        return names.length
          ? { kind: 'edit', layer: { id: layer.id }, ...emptyLists, changes, isDraft: true }
          : null
      },
      release: () => {
        this.#trackedWork = null
        this.inspector.discardDrafts()
        this.onRelease()
      },
    })
  }
}
