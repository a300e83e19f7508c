import type Graphic from '../../graphic'
import type Field from '../../layers/Field'

/** The feature before a change that is being saved. */
export interface RollbackInfo {
  field?: Field | null
  /** A copy of the feature. */
  graphic: Graphic
}

interface Save extends RollbackInfo {
  feature: Graphic
  value: unknown
  isSent?: boolean
}

/** The changes that are being saved, from the start until the service has responded. */
export default class Saves {
  #saves: Save[] = []

  get last(): RollbackInfo | null {
    return this.#saves.at(-1) ?? null
  }

  add(save: Save): void {
    this.#saves.push(save)
  }

  /** Call this when changes to these features are sent. */
  send(isOf: (feature: Graphic) => boolean): void {
    for (const save of this.#saves) if (isOf(save.feature)) save.isSent = true
  }

  /**
   * Call this when the service has responded for a feature. Returns the rejected changes, and restores the old values.
   */
  end(isOf: (feature: Graphic) => boolean, isSaved: boolean): Save[] {
    const sent = this.#saves.filter(({ feature, isSent }) => isSent && isOf(feature))
    // The layer may already have restored the old value itself.
    const isBack = ({ feature, field, value }: Save) => !!field && feature.attributes[field.name] !== value
    const back = isSaved ? [] : sent.filter(isBack)
    const ended = back.length ? back : sent.slice(0, 1)
    this.#saves = this.#saves.filter((save) => !ended.includes(save))
    if (isSaved) return []
    for (const save of ended)
      if (save.field && !isBack(save))
        save.feature.attributes[save.field.name] = save.graphic.attributes[save.field.name]
    // If there is a newer value for the same field, its response is still to come.
    const isReplaced = ({ feature, field }: Save) =>
      this.#saves.some((newer) => newer.feature === feature && newer.field === field)
    return ended.filter((save) => !isReplaced(save))
  }
}
