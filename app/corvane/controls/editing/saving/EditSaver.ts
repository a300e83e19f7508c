import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'
import isolateText from 'toolkit/isolateText'
import type Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import type CorvaneMap from '../../../map'
import showNoticeWhile from '../../../map/showNoticeWhile'
import jsapi from '../../../nls/jsapi'
import type UndoManager from '../../../undoManager'
import delaySignOut from '../../../unsaved/delaySignOut'
import { serviceUrlOf } from '../../../unsaved/layerWork'
import offerRetry from '../../../unsaved/offerRetry'
import showUnsavedShapes from '../../../unsaved/showUnsavedShapes'
import trackWork, { saveAll, type TrackedWork } from '../../../unsaved/trackWork'
import type LayerEdit from './LayerEdit'
import { describeField } from './listConflicts'
import PendingEdit from './PendingEdit'
import { setAwaitedByUser } from './unattended'
import { toUnsavedEdit, type UnsavedEdit } from './unsavedEdits'

const texts = jsapi.widgets.editor.saving

/** A form that shows a feature's values, with any errors beside them. */
interface FeatureForm {
  showsFeature(feature: Graphic): boolean
  inspector: { hasDraft(feature: Graphic, fieldName: string): boolean }
}

interface EditEntry {
  edit: PendingEdit
  /** The saver whose form may show the edit. */
  owner: EditSaver
  /** Makes the browser ask before the page is closed, and stores the edit for the next page. */
  trackedWork: TrackedWork
  /** Why saving failed. Null while it is in progress. */
  failure: Error | null
  /** Whether a notice on the map reports the failure. Otherwise, the form shows it beside the values. */
  hasNotice: boolean
  /** Whether the user hasn't submitted the edit yet. */
  isDraft: boolean
  /** Whether the edit comes from an earlier page. It is then older than all edits of this page. */
  isResumed: boolean
  /** Waits for the user or the network before trying again. */
  retryHandle: Handle | null
}

/** The unsaved edits of all editors, oldest first. They remain after their editor is closed. */
const unsavedEdits = new Set<EditEntry>()

/**
 * The one way to save features, for every tool: `new EditSaver(map).save([{ layer, updates, preUpdates }])`.
 * Edits are saved one after the other. Saved ones enter the undo history. Others stay on the map, with the reason and a
 * way to try again, even after the tool that made them is closed.
 */
export default class EditSaver {
  #lastTask: Promise<unknown> = Promise.resolve()
  #startedCount = 0
  #endedCount = 0

  constructor(
    private map: CorvaneMap,
    private history?: UndoManager | null,
    private form?: FeatureForm,
  ) {}

  /** Whether an edit is being saved that can be undone afterwards. */
  get isSaving(): boolean {
    return [...unsavedEdits].some(({ owner, failure }) => owner === this && !failure)
  }

  /**
   * Call this before a query. The returned function tells whether an edit was being saved in the meantime: the response
   * may then be outdated.
   */
  trackSaving(): () => boolean {
    const countBefore = this.#startedCount
    const wasBusy = countBefore > this.#endedCount
    return () => wasBusy || this.#startedCount > countBefore
  }

  /** Runs a task after all earlier ones have finished. */
  enqueue<T>(task: () => Promise<T>): Promise<T> {
    this.#startedCount++
    const result = this.#lastTask.then(task)
    const finish = () => {
      this.#endedCount++
    }
    this.#lastTask = result.then(finish, finish)
    return result
  }

  /** Returns the edits that were saved completely. */
  async save(edits: LayerEdit[]): Promise<LayerEdit[]> {
    const step = this.history ? {} : undefined
    const pending = edits.flatMap((edit) => {
      const { layer } = edit
      return layer ? { edit, pendingEdit: new PendingEdit({ ...edit, layer }, step) } : []
    })
    for (const { edit, pendingEdit } of pending) if (edit.hasInvalidInput) this.offerToSave(pendingEdit)
    const ready = pending.filter(({ edit }) => !edit.hasInvalidInput)
    const isSaved = await this.#submit(ready.map(({ pendingEdit }) => pendingEdit))
    return ready.flatMap(({ edit }, index) => (isSaved[index] ? edit : []))
  }

  /** Reports failed edits on the map if the form no longer shows them. */
  reportHiddenFailures(): void {
    for (const entry of [...unsavedEdits])
      if (entry.owner === this && entry.failure && !entry.hasNotice && !this.#isInForm(entry.edit)) {
        if (this.#hasDraft(entry.edit)) this.#showFailure(entry)
        else removeEntry(entry)
      }
  }

  /** Sends an edit that `user` left on an earlier page, without interrupting anyone. */
  resume(edit: PendingEdit, user: string): void {
    setAwaitedByUser(edit.adds, false)
    void this.#send([this.#track(edit, user)], false)
  }

  /** Offers to save an edit that was never submitted. */
  offerToSave(edit: PendingEdit, user?: string): void {
    this.#handleFailure(this.#track(edit, user, true), new Error(''))
  }

  /** Sends edits together, and returns whether each one was saved. */
  async #submit(edits: PendingEdit[]): Promise<boolean[]> {
    // If nothing has changed, don't wait for earlier edits.
    if (edits.every(({ isEmpty }) => isEmpty)) {
      for (const { onEnd } of edits) onEnd?.(true)
      return edits.map(() => true)
    }
    return this.#send(edits.map((edit) => this.#track(edit)))
  }

  #send(entries: EditEntry[], isManual = true): Promise<boolean[]> {
    // Show new shapes on the map until the layer draws them.
    const shapes = entries.flatMap(({ edit }) => edit.adds.flatMap(({ geometry }) => geometry ?? []))
    const temporaryShapes = showUnsavedShapes(this.map, shapes)
    const task = async () => {
      const canSend = ({ edit, trackedWork }: EditEntry) => {
        // Store the edit again: only now is it known how to find its new features later.
        if (edit.adds.length) saveAll()
        return trackedWork.canSend(isManual)
      }
      const sending = Promise.all(entries.map((entry) => entry.edit.send(isManual, () => canSend(entry))))
      const outcomes = await showNoticeWhile(this.map, texts.NLS_saving, sending)
      temporaryShapes.remove()
      return outcomes.map(({ operation, failure }, index) => {
        if (operation) this.history?.add(operation)
        if (failure) this.#handleFailure(entries[index]!, failure)
        else removeEntry(entries[index]!, true)
        return !failure
      })
    }
    return delaySignOut(this.enqueue(task))
  }

  #track(edit: PendingEdit, user?: string, isDraft = false): EditEntry {
    const entry: EditEntry = {
      edit,
      owner: this,
      failure: null,
      hasNotice: false,
      isDraft,
      isResumed: user !== undefined,
      retryHandle: null,
      trackedWork: { remove() {}, canSend: () => true },
    }
    unsavedEdits.add(entry)
    removeOverwritten(!entry.isResumed)
    // If the user has put the old value back, there is nothing to lose.
    const isReverted = () => !!entry.failure && !entry.hasNotice && !this.#hasDraft(edit)
    entry.trackedWork = trackWork<UnsavedEdit>({
      address: serviceUrlOf(edit.layer),
      user,
      read() {
        const record = isReverted() ? null : toUnsavedEdit(edit)
        return record && { ...record, isDraft: entry.isDraft }
      },
      release: () => removeEntry(entry),
    })
    return entry
  }

  #handleFailure(entry: EditEntry, failure: Error): void {
    entry.failure = failure
    removeOverwritten()
    const { edit } = entry
    if (!unsavedEdits.has(entry)) return
    if (!this.#isInForm(edit) || !this.#hasDraft(edit)) this.#showFailure(entry)
    else
      entry.retryHandle = listen(window, 'online', () => {
        if (this.#hasDraft(edit)) return this.#tryAgain(entry)
        // The user has put the old value back.
        removeEntry(entry)
        void edit.reloadFeatures()
      })
  }

  /** Whether the edit consists only of values, and the form shows all of them. */
  #isInForm({ adds, deletes, changes, shapes }: PendingEdit): boolean {
    const hasOnlyValues = !adds.length && !deletes.length && !shapes.length
    return hasOnlyValues && changes.every(({ feature }) => this.form?.showsFeature(feature))
  }

  #hasDraft({ changes }: PendingEdit): boolean {
    const { inspector } = this.form ?? {}
    return changes.some(({ feature, after }) =>
      Object.keys(after.attributes).some((name) => inspector?.hasDraft(feature, name)),
    )
  }

  #tryAgain(entry: EditEntry, isManual = false): void {
    entry.retryHandle?.remove()
    Object.assign(entry, { failure: null, hasNotice: false, isDraft: false, retryHandle: null })
    setAwaitedByUser(entry.edit.adds, isManual)
    void this.#send([entry], isManual)
  }

  #showFailure(entry: EditEntry): void {
    const { edit, failure, isDraft } = entry
    // Include the input, because it may not be visible anywhere else.
    const input = isDraft || !edit.adds.length ? describeInput(edit) : ''
    const reason = [input, failure!.message].filter(Boolean).join(' – ')
    const text = substitute({ layer: edit.layer.name, reason }, getFailureText(edit))
    entry.retryHandle?.remove()
    entry.hasNotice = true
    entry.retryHandle = offerRetry(
      this.map,
      text,
      edit.shapes,
      (isManual) => {
        if (isManual && edit.isRejected && edit.reopenForm?.()) removeEntry(entry)
        else this.#tryAgain(entry, isManual)
      },
      () => {
        removeEntry(entry)
        for (const file of edit.files) void file.delete()
        void edit.reloadFeatures()
      },
      entry.isDraft,
    )
  }
}

/** Also called when an edit is saved after its user has signed out, to remove it from the browser's storage. */
function removeEntry(entry: EditEntry, isSaved = false): void {
  const wasListed = unsavedEdits.delete(entry)
  entry.retryHandle?.remove()
  entry.trackedWork.remove()
  if (wasListed) entry.edit.onEnd?.(isSaved)
}

/**
 * Removes from failed edits whatever a later one overwrites. `isNew` means that the user has just made the last edit.
 */
function removeOverwritten(isNew = false): void {
  const entries = [...unsavedEdits]
  entries.forEach((entry, index) => {
    if (!entry.failure) return
    for (const { edit, isResumed } of entries.slice(index + 1))
      if (!isResumed) entry.edit.removeOverwritten(edit, isNew)
    if (entry.edit.isEmpty) removeEntry(entry)
  })
}

/** Everything that the user entered in an edit, without shortening it. */
function describeInput({ layer, adds, changes }: PendingEdit): string {
  const isEntered = (name: string, { attributes }: Graphic) =>
    name !== layer.objectIdField && (!adds.length || attributes[name] != null)
  const descriptions = [...adds, ...changes.map(({ after }) => after)].flatMap((feature) =>
    Object.keys(feature.attributes)
      .filter((name) => isEntered(name, feature))
      .map((name) => describeField(layer, name, feature, isolateText)),
  )
  return isolateText([...new Set(descriptions)].join(', '))
}

function getFailureText({ adds, changes, deletes, isOutcomeUnknown }: PendingEdit): string {
  if (isOutcomeUnknown) return texts.NLS_notAnswered
  if (changes.length && adds.length) return texts.NLS_notCut
  if (changes.length && deletes.length) return texts.NLS_notMerged
  if (adds.length) return texts.NLS_notAdded
  return deletes.length ? texts.NLS_notDeleted : texts.NLS_notChanged
}
