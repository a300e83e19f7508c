import Control from 'toolkit/Control'
import openModal from 'toolkit/openModal'
import jsapi from '../nls/jsapi'
import type { Grant } from './oauth'
import { SignInCanceled } from './SignInCanceled'
import './signInDialog.css'

const strings = { ...jsapi.identity, cancel: jsapi.common.cancel }

/** What a sign-in dialog shows, and how it signs the user in. */
export interface SignInRequest {
  /** The host that receives the user name and password. */
  host: string
  /** Checks the user name and password. Without it, the portal's own page asks for them. */
  check?(userName: string, password: string): Promise<Grant>
  /** Opens the portal's own page. Call this from a click, or the browser may block it. */
  open?(): Promise<Grant>
}

/** Resolves with the grant, or rejects with `SignInCanceled`. */
export type SignInPrompt = (request: SignInRequest) => Promise<Grant>

const credentialFields = `
  <label>\${userName}
    <input data-attach-point="userName" autocomplete="username" autocapitalize="none" spellcheck="false" required>
  </label>
  <label>\${password}
    <input data-attach-point="password" type="password" autocomplete="current-password" required>
  </label>`

const createTemplate = (fields: string) => `
  <dialog class="corvane-sign-in" aria-labelledby="corvane-sign-in-title">
    <form data-attach-point="form" method="dialog">
      <h2 id="corvane-sign-in-title">\${title}</h2>
      <p>\${explanation}</p>
      ${fields}
      <p class="corvane-sign-in-error" role="alert" data-attach-point="error"></p>
      <div class="corvane-sign-in-buttons">
        <button type="button" data-attach-point="cancel">\${cancel}</button>
        <button type="submit" class="corvane-main-button" data-attach-point="submit">\${signIn}</button>
      </div>
    </form>
  </dialog>`

class SignInDialog extends Control {
  private submit = this.attached<HTMLButtonElement>('submit')
  private error = this.attached('error')
  private isBusy = false

  constructor(
    private request: SignInRequest,
    private settle: { resolve(grant: Grant): void; reject(error: Error): void },
  ) {
    const text = request.check ? strings.explanation : strings.popupExplanation
    const explanation = text.replace('${host}', request.host)
    super({
      template: createTemplate(request.check ? credentialFields : ''),
      texts: { ...strings, explanation },
    })
    this.listen(this.attached('form'), 'submit', (event) => {
      event.preventDefault()
      void this.trySignIn()
    })
    this.listen(this.attached('cancel'), 'click', () => this.cancel())
  }

  override startup(): void {
    super.startup()
    this.own(openModal(this.domNode as HTMLDialogElement, () => this.cancel(), 'urgent'))
    this.focus()
  }

  /** Moves the focus to where the user continues. */
  private focus(): void {
    if (!this.request.check) this.submit.focus()
    else if (this.getValue('userName')) this.attached<HTMLInputElement>('password').select()
  }

  private cancel(): void {
    this.end(() => this.settle.reject(new SignInCanceled()))
  }

  private async trySignIn(): Promise<void> {
    if (this.isBusy) return
    this.setBusy(true)
    this.error.textContent = ''
    try {
      const { check, open } = this.request
      // Phones add a space after a word that they complete.
      const signIn = () => check!(this.getValue('userName').trim(), this.getValue('password'))
      const grant = await (check ? signIn() : open!())
      this.end(() => this.settle.resolve(grant))
    } catch (error) {
      if (this.destroyed) return
      this.setBusy(false)
      if (!(error instanceof SignInCanceled)) this.error.textContent = messageOf(error)
      this.focus()
    }
  }

  private setBusy(isBusy: boolean): void {
    this.isBusy = isBusy
    this.submit.disabled = isBusy
    this.submit.textContent = isBusy ? strings.signingIn : strings.signIn
  }

  private getValue(name: string): string {
    return this.attached<HTMLInputElement>(name).value
  }

  private end(settle: () => void): void {
    if (this.destroyed) return
    this.destroy()
    settle()
  }
}

/** Services put the text that users can understand into the details. */
function messageOf(error: unknown): string {
  const { message, details } = error as { message: string; details?: string[] }
  return details?.[0] || message
}

/** The standard sign-in dialog. */
const openSignInDialog: SignInPrompt = (request) =>
  new Promise((resolve, reject) => {
    new SignInDialog(request, { resolve, reject }).placeAt(document.body as HTMLElement).startup()
  })

export default openSignInDialog
