import type Graphic from '../../graphic'
import type Field from '../../layers/Field'

/** The feature before a change that is being saved. */
export interface RollbackInfo {
  field?: Field | null
  /** A copy of the feature. */
  graphic: Graphic
}

interface PendingSave extends RollbackInfo {
  feature: Graphic
  value: unknown
  isSent?: boolean
}

/** The changes that are being saved, from the start until the service has responded. */
export default class PendingSaves {
  #saves: PendingSave[] = []

  get last(): RollbackInfo | null {
    return this.#saves.at(-1) ?? null
  }

  add(save: PendingSave): void {
    this.#saves.push(save)
  }

  /** Call this when changes to these features are sent. */
  markSent(matches: (feature: Graphic) => boolean): void {
    for (const save of this.#saves) if (matches(save.feature)) save.isSent = true
  }

  /**
   * Call this when the service has responded for a feature. Returns the rejected changes, and restores the old values.
   */
  handleResponse(matches: (feature: Graphic) => boolean, isSaved: boolean): PendingSave[] {
    const sent = this.#saves.filter(({ feature, isSent }) => isSent && matches(feature))
    // The layer may already have restored the old value itself.
    const isRestored = ({ feature, field, value }: PendingSave) =>
      !!field && feature.attributes[field.name] !== value
    const restored = isSaved ? [] : sent.filter(isRestored)
    const finished = restored.length ? restored : sent.slice(0, 1)
    this.#saves = this.#saves.filter((save) => !finished.includes(save))
    if (isSaved) return []
    for (const save of finished)
      if (save.field && !isRestored(save))
        save.feature.attributes[save.field.name] = save.graphic.attributes[save.field.name]
    // If there is a newer value for the same field, its response is still to come.
    const isReplaced = ({ feature, field }: PendingSave) =>
      this.#saves.some((newer) => newer.feature === feature && newer.field === field)
    return finished.filter((save) => !isReplaced(save))
  }
}
