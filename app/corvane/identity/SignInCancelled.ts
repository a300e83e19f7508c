/** Nobody signed in: the user declined, or wasn't asked. */
export class SignInCancelled extends Error {
  override name = 'SignInCancelled'

  constructor(message = 'The sign-in was canceled.') {
    super(message)
  }
}
