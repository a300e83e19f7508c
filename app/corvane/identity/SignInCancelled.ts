/** Nobody signed in: asked and declined, or not to be asked. */
export class SignInCancelled extends Error {
  override name = 'SignInCancelled'

  constructor(message = 'The sign-in was canceled.') {
    super(message)
  }
}
