export interface PrintConfig extends Record<string, unknown> {
  /** The address of a print service's task; without it the portal's. */
  serviceURL?: string
  defaultTitle?: string
  defaultAuthor?: string
  defaultCopyright?: string
  /** Without these two, what the service begins with. */
  defaultFormat?: string
  defaultLayout?: string
}
