import type Graphic from '../../graphic'
import type Field from '../../layers/Field'

/** What a value was before a change that is being saved. */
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

/** The changes that the owner saves, from when it begins until the service has answered. */
export default class Saves {
  #saves: Save[] = []

  get last(): RollbackInfo | null {
    return this.#saves.at(-1) ?? null
  }

  add(save: Save): void {
    this.#saves.push(save)
  }

  /** These features are on their way to the service. */
  send(isOf: (feature: Graphic) => boolean): void {
    for (const save of this.#saves) if (isOf(save.feature)) save.isSent = true
  }

  /** The service has answered for a feature. Gives the changes that it refused, and puts back what they replaced. */
  end(isOf: (feature: Graphic) => boolean, isSaved: boolean): Save[] {
    const sent = this.#saves.filter(({ feature, isSent }) => isSent && isOf(feature))
    // The layer may have taken back by itself what it didn't save.
    const isBack = ({ feature, field, value }: Save) => !!field && feature.attributes[field.name] !== value
    const back = isSaved ? [] : sent.filter(isBack)
    const ended = back.length ? back : sent.slice(0, 1)
    this.#saves = this.#saves.filter((save) => !ended.includes(save))
    if (isSaved) return []
    for (const save of ended)
      if (save.field && !isBack(save))
        save.feature.attributes[save.field.name] = save.graphic.attributes[save.field.name]
    // A newer value for the same field is still to be answered for.
    const isReplaced = ({ feature, field }: Save) =>
      this.#saves.some((newer) => newer.feature === feature && newer.field === field)
    return ended.filter((save) => !isReplaced(save))
  }
}
