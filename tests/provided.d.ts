import 'vitest'

interface Account {
  username: string
  password: string
}

declare module 'vitest' {
  export interface ProvidedContext {
    /** The address of the embedded services, without a slash at its end. */
    services: string
    /** The folder that the built application is served from. */
    application: string
    /** Who may sign in to them: `publisher` with rights and `viewer` without. */
    accounts: { publisher: Account; viewer: Account }
  }
}
