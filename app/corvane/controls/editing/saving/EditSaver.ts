import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'
import isolateText from 'toolkit/isolateText'
import type Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import type CorvaneMap from '../../../map'
import showNoticeWhile from '../../../map/showNoticeWhile'
import jsapi from '../../../nls/jsapi'
import type UndoManager from '../../../undoManager'
import beforeSignOut from '../../../unsaved/beforeSignOut'
import keepWork, { type Kept, write } from '../../../unsaved/keepWork'
import { addressOf } from '../../../unsaved/keptLayer'
import offerRetry from '../../../unsaved/offerRetry'
import sketch from '../../../unsaved/sketch'
import { nameOf } from './changedSince'
import { type KeptEdit, recordOf } from './keptEdits'
import type LayerEdit from './LayerEdit'
import PendingEdit from './PendingEdit'
import { attend } from './unattended'

const texts = jsapi.widgets.editor.saving

/** Where the page shows a feature's values, and beside them what became of them. */
interface ShownValues {
  isShownOf(feature: Graphic): boolean
  inspector: { hasDraft(feature: Graphic, fieldName: string): boolean }
}

interface Unsaved {
  edit: PendingEdit
  /** Whose fields may show it. */
  owner: EditSaver
  /** Keeps the page, and the edit for the next one. */
  kept: Kept
  /** Why it isn't saved; null while it is on its way. */
  failure: Error | null
  /** Said on the map; else its values stand in their fields, with the reason. */
  isTold: boolean
  /** Nobody has said yet that it is to be sent. */
  isDraft: boolean
  /** An earlier page has left it: it is older than all that was made here. */
  isLeft: boolean
  /** Waits for the user, or for the network. */
  offer: Handle | null
}

/** In the order in which they were made, whoever made them: editors come and go. */
const unsaved = new Set<Unsaved>()

/**
 * The one way to save features, for every tool: `new EditSaver(map).save([{ layer, updates, preUpdates }])`.
 *
 * Saves edits, one after the other as they were made. What is saved enters the history; what isn't stays on the map,
 * with the reason and a way to try again, also after whoever made it is gone.
 */
export default class EditSaver {
  #last: Promise<unknown> = Promise.resolve()
  #begun = 0
  #ended = 0

  constructor(
    private map: CorvaneMap,
    private history?: UndoManager | null,
    private values?: ShownValues,
  ) {}

  /** Whether something is on its way that can be undone once it is saved. */
  get isSaving(): boolean {
    return [...unsaved].some(({ owner, failure }) => owner === this && !failure)
  }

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
    const step = this.history ? {} : undefined
    const pending = edits.flatMap((edit) => {
      const { layer } = edit
      return layer ? { edit, work: new PendingEdit({ ...edit, layer }, step) } : []
    })
    for (const { edit, work } of pending) if (edit.isUnready) this.offer(work)
    const ready = pending.filter(({ edit }) => !edit.isUnready)
    const isSaved = await this.#run(ready.map(({ work }) => work))
    return ready.flatMap(({ edit }, index) => (isSaved[index] ? edit : []))
  }

  /** What isn't saved and can't be seen in its field any more is told on the map. */
  tellLeft(): void {
    for (const entry of [...unsaved])
      if (entry.owner === this && entry.failure && !entry.isTold && !this.#isShown(entry.edit)) {
        if (this.#isDraft(entry.edit)) this.#tell(entry)
        else drop(entry)
      }
  }

  /** Sends an edit that `user` left, without disturbing anybody. */
  resume(edit: PendingEdit, user: string): void {
    attend(edit.adds, false)
    void this.#send([this.#keep(edit, user)], false)
  }

  /** Offers an edit that was never sent. */
  offer(edit: PendingEdit, user?: string): void {
    this.#fail(this.#keep(edit, user, true), new Error(''))
  }

  /** Sends edits together, and answers for each whether it is saved. */
  async #run(edits: PendingEdit[]): Promise<boolean[]> {
    // Where nothing was changed, nobody has to wait.
    if (edits.every(({ isEmpty }) => isEmpty)) {
      for (const { ended } of edits) ended?.(true)
      return edits.map(() => true)
    }
    return this.#send(edits.map((edit) => this.#keep(edit)))
  }

  #send(entries: Unsaved[], isAsked = true): Promise<boolean[]> {
    // A drawing can be seen until the layer has it.
    const shapes = entries.flatMap(({ edit }) => edit.adds.flatMap(({ geometry }) => geometry ?? []))
    const drawn = sketch(this.map, shapes)
    const task = async () => {
      const maySend = ({ edit, kept }: Unsaved) => {
        // By what it is found again is only known now.
        if (edit.adds.length) write()
        return kept.maySend(isAsked)
      }
      const sending = Promise.all(entries.map((entry) => entry.edit.send(isAsked, () => maySend(entry))))
      const outcomes = await showNoticeWhile(this.map, texts.NLS_saving, sending)
      drawn.remove()
      return outcomes.map(({ operation, failure }, index) => {
        if (operation) this.history?.add(operation)
        if (failure) this.#fail(entries[index]!, failure)
        else drop(entries[index]!, true)
        return !failure
      })
    }
    return beforeSignOut(this.inTurn(task))
  }

  #keep(edit: PendingEdit, user?: string, isDraft = false): Unsaved {
    const entry: Unsaved = {
      edit,
      owner: this,
      failure: null,
      isTold: false,
      isDraft,
      isLeft: user !== undefined,
      offer: null,
      kept: { remove() {}, maySend: () => true },
    }
    unsaved.add(entry)
    giveWay(!entry.isLeft)
    // Who has put the old value back has nothing to lose.
    const isDropped = () => !!entry.failure && !entry.isTold && !this.#isDraft(edit)
    entry.kept = keepWork<KeptEdit>({
      address: addressOf(edit.layer),
      user,
      read() {
        const record = isDropped() ? null : recordOf(edit)
        return record && { ...record, isDraft: entry.isDraft }
      },
      letGo: () => drop(entry),
    })
    return entry
  }

  #fail(entry: Unsaved, failure: Error): void {
    entry.failure = failure
    giveWay()
    const { edit } = entry
    if (!unsaved.has(entry)) return
    if (!this.#isShown(edit) || !this.#isDraft(edit)) this.#tell(entry)
    else entry.offer = listen(window, 'online', () => this.#tryAgain(entry))
  }

  /** Whether all of it are values whose fields can be seen. */
  #isShown({ adds, deletes, changes, shapes }: PendingEdit): boolean {
    const isOfValues = !adds.length && !deletes.length && !shapes.length
    return isOfValues && changes.every(({ feature }) => this.values?.isShownOf(feature))
  }

  #isDraft({ changes }: PendingEdit): boolean {
    const { inspector } = this.values ?? {}
    return changes.some(({ feature, after }) =>
      Object.keys(after.attributes).some((name) => inspector?.hasDraft(feature, name)),
    )
  }

  #tryAgain(entry: Unsaved, isAsked = false): void {
    entry.offer?.remove()
    Object.assign(entry, { failure: null, isTold: false, isDraft: false, offer: null })
    attend(entry.edit.adds, isAsked)
    void this.#send([entry], isAsked)
  }

  #tell(entry: Unsaved): void {
    const { edit, failure, isDraft } = entry
    // It may stand nowhere else any more.
    const entered = isDraft || !edit.adds.length ? enteredIn(edit) : ''
    const reason = [entered, failure!.message].filter(Boolean).join(' – ')
    const text = substitute({ layer: edit.layer.name, reason }, whatFailed(edit))
    entry.offer?.remove()
    entry.isTold = true
    entry.offer = offerRetry(
      this.map,
      text,
      edit.shapes,
      (isAsked) => {
        if (isAsked && edit.isRefused && edit.putRight?.()) drop(entry)
        else this.#tryAgain(entry, isAsked)
      },
      () => {
        drop(entry)
        for (const file of edit.files) void file.forget()
        void edit.forget()
      },
      entry.isDraft,
    )
  }
}

/** Also what was on its way when it was let go is taken out once it has arrived. */
function drop(entry: Unsaved, isSaved = false): void {
  const isNew = unsaved.delete(entry)
  entry.offer?.remove()
  entry.kept.remove()
  if (isNew) entry.edit.ended?.(isSaved)
}

/** Only the last try for a value counts; `isNew`: there is one that the user makes just now. */
function giveWay(isNew = false): void {
  const entries = [...unsaved]
  entries.forEach((entry, index) => {
    if (!entry.failure) return
    for (const { edit, isLeft } of entries.slice(index + 1)) if (!isLeft) entry.edit.giveWayTo(edit, isNew)
    if (entry.edit.isEmpty) drop(entry)
  })
}

/** In the words of whoever entered it, however many. */
function enteredIn({ layer, adds, changes }: PendingEdit): string {
  const isSaid = (name: string, { attributes }: Graphic) =>
    name !== layer.objectIdField && (!adds.length || attributes[name] != null)
  const entered = [...adds, ...changes.map(({ after }) => after)].flatMap((feature) =>
    Object.keys(feature.attributes)
      .filter((name) => isSaid(name, feature))
      .map((name) => nameOf(layer, name, feature, isolateText)),
  )
  return isolateText([...new Set(entered)].join(', '))
}

function whatFailed({ adds, changes, deletes, isUnsure }: PendingEdit): string {
  if (isUnsure) return texts.NLS_notAnswered
  if (changes.length && adds.length) return texts.NLS_notCut
  if (changes.length && deletes.length) return texts.NLS_notMerged
  if (adds.length) return texts.NLS_notAdded
  return deletes.length ? texts.NLS_notDeleted : texts.NLS_notChanged
}
