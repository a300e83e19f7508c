export interface FeatureEditResultJSON {
  objectId?: number | string | null
  globalId?: string | null
  success?: boolean
  error?: { code?: number; description?: string; message?: string } | null
}

/** The result of an edit for one feature. */
export default class FeatureEditResult {
  readonly declaredClass = 'corvane.layers.FeatureEditResult'
  objectId: number
  globalId: string | null
  success: boolean
  /** Set if the edit wasn't saved. */
  error: (Error & { code?: number }) | null = null

  constructor({ objectId, globalId, success, error }: FeatureEditResultJSON) {
    this.objectId = Number(objectId ?? -1)
    this.globalId = globalId ?? null
    this.success = success === true
    if (this.success) return
    const message = error?.description || error?.message || 'The feature could not be saved.'
    this.error = Object.assign(new Error(message), { code: error?.code })
  }
}
