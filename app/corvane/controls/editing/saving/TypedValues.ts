import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'
import type Graphic from '../../../graphic'
import type { Attributes } from '../../../graphic'
import keepWork from '../../../unsaved/keepWork'
import { addressOf } from '../../../unsaved/keptLayer'
import { userAt } from '../../../unsaved/whoIsHere'
import type AttributeInspector from '../../AttributeInspector'
import type { KeptEdit } from './keptEdits'

/** Stores what the user types for existing features, letter by letter, until it is submitted. */
export default class TypedValues implements Handle {
  #feature: Graphic | null = null
  #user = ''
  #kept: Handle | null = null
  #typing: Handle

  constructor(
    private inspector: AttributeInspector,
    /**
     * Returns the values before and after the change. By default, only those that the inspector hasn't reported yet.
     */
    private read = () => inspector.entered,
    private letGo = () => {},
  ) {
    this.#typing = listen(inspector.domNode, 'input', () => this.#begin())
  }

  /** Call this when the values are stored elsewhere, or given up. */
  end(): void {
    this.#kept?.remove()
    this.#kept = null
  }

  remove(): void {
    this.#typing.remove()
    this.end()
  }

  #begin(): void {
    const { _currentFeature: feature, _currentLInfo: info } = this.inspector
    const layer = info?.featureLayer
    // If the user signs in and continues to type, the values are stored under their name.
    const user = layer?.isServed ? userAt(addressOf(layer)) : ''
    if (this.#kept && feature === this.#feature && user === this.#user) return
    this.end()
    this.#feature = feature
    this.#user = user
    const objectId = layer && feature?.attributes[layer.objectIdField]
    // New features are stored as a whole.
    if (objectId == null || !layer?.isServed) return
    this.#kept = keepWork<KeptEdit>({
      address: addressOf(layer),
      read: () => {
        const { before, after } = this.read()
        const names = Object.keys(after).filter((name) => after[name] !== (before[name] ?? null))
        const jsonOf = (values: Attributes) => {
          const entries = names.map((name) => [name, values[name] ?? null])
          return { attributes: { ...Object.fromEntries(entries), [layer.objectIdField]: objectId } }
        }
        const changes = [{ before: jsonOf(before), after: jsonOf(after) }]
        const none = { adds: [], deletes: [], files: [] }
        return names.length
          ? { kind: 'edit', layer: { id: layer.id }, ...none, changes, isDraft: true }
          : null
      },
      letGo: () => {
        this.#kept = null
        this.inspector.forgetDrafts()
        this.letGo()
      },
    })
  }
}
