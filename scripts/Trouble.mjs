/** Something that the user can mend, told in plain sentences. */
export default class Trouble extends Error {
  name = 'Trouble'
}
