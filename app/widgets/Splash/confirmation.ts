import applicationKey from 'toolkit/applicationKey'
import cookie from 'toolkit/cookie'

export interface Config extends Record<string, unknown> {
  splash?: {
    splashContent?: string
    /** The user can close the page only after selecting its check box. */
    requireConfirm?: boolean
    confirmText?: string
    /** If no confirmation is required, whether users can choose not to see the page again. */
    showOption?: boolean
    /** If a confirmation is required, whether users have to give it at every start. */
    confirmEverytime?: boolean
    backgroundColor?: string
  }
}

/** The user's confirmation, which the browser stores for the application in the page's URL. */
const confirmation = {
  get key(): string {
    return `isfirst_${applicationKey(queryObject)}`
  },

  get isRemembered(): boolean {
    return cookie.get(this.key) === 'false'
  },

  remember(): void {
    this.store('false')
  },

  /** Makes the page appear again, even if it was confirmed before. */
  reset(): void {
    this.store('true')
  },

  forget(): void {
    cookie.remove(this.key, { path: '/' })
  },

  store(value: 'true' | 'false'): void {
    cookie.set(this.key, value, { expires: 1000, path: '/' })
  },
}

export default confirmation
