import applicationKey from 'toolkit/applicationKey'
import cookie from 'toolkit/cookie'

export interface Config extends Record<string, unknown> {
  splash?: {
    splashContent?: string
    /** The page closes only once its check box is ticked. */
    requireConfirm?: boolean
    confirmText?: string
    /** Without a confirmation: the user may ask not to see the page again. */
    showOption?: boolean
    /** With a confirmation: it is asked for at every start. */
    confirmEverytime?: boolean
    backgroundColor?: string
  }
}

/** What the browser keeps of the user's confirmation, for the application that the page's address names. */
const confirmation = {
  get key(): string {
    return `isfirst_${applicationKey(queryObject)}`
  },

  get isRemembered(): boolean {
    return cookie.get(this.key) === 'false'
  },

  remember(): void {
    this.write('false')
  },

  /** The page comes again, also where it was confirmed before. */
  renew(): void {
    this.write('true')
  },

  forget(): void {
    cookie.remove(this.key, { path: '/' })
  },

  write(value: 'true' | 'false'): void {
    cookie.set(this.key, value, { expires: 1000, path: '/' })
  },
}

export default confirmation
