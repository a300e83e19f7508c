/** Something that the user can mend, told in plain sentences. */
export default class UserError extends Error {
  name = 'UserError'
}
