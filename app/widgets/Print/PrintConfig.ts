export interface PrintConfig extends Record<string, unknown> {
  /** The URL of a print service's task. If missing, the portal's service is used. */
  serviceURL?: string
  defaultTitle?: string
  defaultAuthor?: string
  defaultCopyright?: string
  /** If these two are missing, the service's defaults apply. */
  defaultFormat?: string
  defaultLayout?: string
}
