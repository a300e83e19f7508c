/** An error that users can fix. The message tells them how in plain language. */
export default class UserError extends Error {
  name = 'UserError'
}
