export default class UnreadableClause extends Error {
  constructor(
    readonly summary: string,
    readonly details: string[] = [],
  ) {
    super([summary, ...details].join(' '))
  }
}
