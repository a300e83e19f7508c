import 'vitest'

interface Account {
  username: string
  password: string
}

declare module 'vitest' {
  export interface ProvidedContext {
    /** The URL of the embedded services, without a slash at the end. */
    services: string
    /** The folder that the built application is served from. */
    application: string
    /** The accounts that can sign in to them: `publisher` with privileges, and `viewer` without. */
    accounts: { publisher: Account; viewer: Account }
  }
}
