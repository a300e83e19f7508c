/** No one signed in: the user declined, or wasn't asked. */
export class SignInCanceled extends Error {
  override name = 'SignInCanceled'

  constructor(message = 'The sign-in was canceled.') {
    super(message)
  }
}
