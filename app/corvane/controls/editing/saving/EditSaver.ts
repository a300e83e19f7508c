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

/** A form that shows a feature's values, with any errors beside them. */
interface ShownValues {
  isShownOf(feature: Graphic): boolean
  inspector: { hasDraft(feature: Graphic, fieldName: string): boolean }
}

interface Unsaved {
  edit: PendingEdit
  /** The saver whose form may show the edit. */
  owner: EditSaver
  /** Makes the browser ask before the page is closed, and stores the edit for the next page. */
  kept: Kept
  /** Why saving failed. Null while it is in progress. */
  failure: Error | null
  /** Whether a notice on the map reports the failure. Otherwise, the form shows it beside the values. */
  isTold: boolean
  /** Whether the user hasn't submitted the edit yet. */
  isDraft: boolean
  /** Whether an earlier page has left the edit. It is then older than all edits of this page. */
  isLeft: boolean
  /** Waits for the user or the network before trying again. */
  offer: Handle | null
}

/** The unsaved edits of all editors, oldest first. They remain after their editor is closed. */
const unsaved = new Set<Unsaved>()

/**
 * The one way to save features, for every tool: `new EditSaver(map).save([{ layer, updates, preUpdates }])`.
 * Edits are saved one after the other. Saved ones enter the undo history. Others stay on the map, with the reason and a
 * way to try again, even after the tool that made them is closed.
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

  /** Whether an edit is being saved that can be undone afterwards. */
  get isSaving(): boolean {
    return [...unsaved].some(({ owner, failure }) => owner === this && !failure)
  }

  /**
   * Call this before a query. The returned function tells whether an edit was being saved in the meantime: the response
   * may then be outdated.
   */
  watch(): () => boolean {
    const begun = this.#begun
    const wasBusy = begun > this.#ended
    return () => wasBusy || this.#begun > begun
  }

  /** Runs a task after all earlier ones have finished. */
  inTurn<T>(task: () => Promise<T>): Promise<T> {
    this.#begun++
    const turn = this.#last.then(task)
    const end = () => {
      this.#ended++
    }
    this.#last = turn.then(end, end)
    return turn
  }

  /** Returns the edits that were saved completely. */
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

  /** Reports failed edits on the map if the form no longer shows them. */
  tellLeft(): void {
    for (const entry of [...unsaved])
      if (entry.owner === this && entry.failure && !entry.isTold && !this.#isShown(entry.edit)) {
        if (this.#isDraft(entry.edit)) this.#tell(entry)
        else drop(entry)
      }
  }

  /** Sends an edit that `user` left on an earlier page, without interrupting anyone. */
  resume(edit: PendingEdit, user: string): void {
    attend(edit.adds, false)
    void this.#send([this.#keep(edit, user)], false)
  }

  /** Offers to save an edit that was never submitted. */
  offer(edit: PendingEdit, user?: string): void {
    this.#fail(this.#keep(edit, user, true), new Error(''))
  }

  /** Sends edits together, and returns whether each one was saved. */
  async #run(edits: PendingEdit[]): Promise<boolean[]> {
    // If nothing has changed, don't wait for earlier edits.
    if (edits.every(({ isEmpty }) => isEmpty)) {
      for (const { ended } of edits) ended?.(true)
      return edits.map(() => true)
    }
    return this.#send(edits.map((edit) => this.#keep(edit)))
  }

  #send(entries: Unsaved[], isAsked = true): Promise<boolean[]> {
    // Show new shapes on the map until the layer draws them.
    const shapes = entries.flatMap(({ edit }) => edit.adds.flatMap(({ geometry }) => geometry ?? []))
    const drawn = sketch(this.map, shapes)
    const task = async () => {
      const maySend = ({ edit, kept }: Unsaved) => {
        // Store the edit again: only now is it known how to find its new features later.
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
    // If the user has put the old value back, there is nothing to lose.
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

  /** Whether the edit consists only of values, and the form shows all of them. */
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
    // Include the input, because it may not be visible anywhere else.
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

/** Also called when an edit is saved after its user has signed out, to remove it from the browser's storage. */
function drop(entry: Unsaved, isSaved = false): void {
  const isNew = unsaved.delete(entry)
  entry.offer?.remove()
  entry.kept.remove()
  if (isNew) entry.edit.ended?.(isSaved)
}

/**
 * Removes from failed edits whatever a later one overwrites. `isNew` means that the user has just made the last edit.
 */
function giveWay(isNew = false): void {
  const entries = [...unsaved]
  entries.forEach((entry, index) => {
    if (!entry.failure) return
    for (const { edit, isLeft } of entries.slice(index + 1)) if (!isLeft) entry.edit.giveWayTo(edit, isNew)
    if (entry.edit.isEmpty) drop(entry)
  })
}

/** Everything that the user entered in an edit, without shortening it. */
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
