import { handles } from 'toolkit/Handle'
import keepPage from 'toolkit/keepPage'
import type Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import type CorvaneMap from '../../../map'
import tellWhile from '../../../map/tellWhile'
import jsapi from '../../../nls/jsapi'
import type UndoManager from '../../../undoManager'
import offerAgain from '../../../unsaved/offerAgain'
import sketch from '../../../unsaved/sketch'
import type LayerEdit from './LayerEdit'
import type PendingChange from './PendingChange'
import PendingEdit from './PendingEdit'

const texts = jsapi.widgets.editor.saving

/** Where the page shows a feature's values, and beside them what became of them. */
interface ShownValues {
  isShownOf(feature: Graphic): boolean
  inspector: { hasDraft(feature: Graphic, fieldName: string): boolean }
}

/**
 * Saves edits, one after the other as they were made. What is saved enters the history; what isn't stays on the map,
 * with the reason and a way to try again, also after whoever made it is gone.
 */
export default class Saves {
  #last: Promise<unknown> = Promise.resolve()
  #begun = 0
  #ended = 0
  /** Values that weren't saved and stand in their fields, with the reason. */
  #inFields: { edit: PendingEdit; failure: Error }[] = []

  constructor(
    private map: CorvaneMap,
    private history?: UndoManager | null,
    private values?: ShownValues,
  ) {}

  /** What is asked from now on may be answered as it was before a save: the function tells whether there was one. */
  watch(): () => boolean {
    const begun = this.#begun
    const wasBusy = begun > this.#ended
    return () => wasBusy || this.#begun > begun
  }

  /** Does something once all that was begun before has ended. */
  inTurn<T>(task: () => Promise<T>): Promise<T> {
    this.#begun++
    const turn = this.#last.then(task)
    const end = () => {
      this.#ended++
    }
    this.#last = turn.then(end, end)
    return turn
  }

  /** Answers which of the edits are saved as a whole. */
  async save(edits: LayerEdit[]): Promise<LayerEdit[]> {
    const step = {}
    const pending = edits.flatMap((edit) => {
      const { layer } = edit
      return layer ? { edit, work: new PendingEdit({ ...edit, layer }, step) } : []
    })
    const isSaved = await this.#run(pending.map(({ work }) => work))
    return pending.flatMap(({ edit }, index) => (isSaved[index] ? edit : []))
  }

  /** What isn't saved and can't be seen in its field any more is told on the map. */
  tellLeft(): void {
    const { values } = this
    const isSeen = ({ edit }: { edit: PendingEdit }) =>
      edit.changes.every(({ feature }) => values?.isShownOf(feature))
    const left = this.#inFields.filter((entry) => !isSeen(entry))
    this.#inFields = this.#inFields.filter(isSeen)
    // Only the last try for a field counts, and none when the field is in order again.
    const told = new Set<string>()
    for (const { edit, failure } of left.reverse()) {
      const [{ feature, after }] = edit.changes as [PendingChange]
      const names = Object.keys(after.attributes).filter((name) => values?.inspector.hasDraft(feature, name))
      if (names.some((name) => !told.has(name))) this.#tell(edit, failure)
      for (const name of names) told.add(name)
    }
  }

  #run(edits: PendingEdit[]): Promise<boolean[]> {
    // A drawing can be seen until the layer has it, and the page isn't closed without a question.
    const drawn = edits.flatMap(({ adds }) => adds.flatMap(({ geometry }) => geometry ?? []))
    const kept = handles(sketch(this.map, drawn), keepPage())
    return this.inTurn(async () => {
      const sending = Promise.all(edits.map((edit) => edit.send()))
      const outcomes = await tellWhile(this.map, texts.NLS_saving, sending)
      kept.remove()
      return outcomes.map(({ operation, failure }, index) => {
        if (operation) this.history?.add(operation)
        if (failure) this.#tell(edits[index]!, failure)
        return !failure
      })
    })
  }

  #tell(edit: PendingEdit, failure: Error): void {
    const { adds, deletes, changes, shapes } = edit
    const isOfValues = !adds.length && !deletes.length && !shapes.length
    if (isOfValues && changes.every(({ feature }) => this.values?.isShownOf(feature))) {
      this.#inFields.push({ edit, failure })
      return
    }
    const text = substitute({ layer: edit.layer.name, reason: failure.message }, whatFailed(edit))
    offerAgain(
      this.map,
      text,
      shapes,
      () => void this.#run([edit]),
      () => void edit.forget(),
    )
  }
}

function whatFailed({ adds, deletes, isUnsure }: PendingEdit): string {
  if (isUnsure) return texts.NLS_notAnswered
  if (adds.length) return texts.NLS_notAdded
  return deletes.length ? texts.NLS_notDeleted : texts.NLS_notChanged
}
