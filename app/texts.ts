import { readFirstTexts } from 'toolkit/i18n'

// Modules take their texts as soon as they run, so these come before the application is imported.
if (!globalThis.isUnsupportedBrowser) {
  readFirstTexts()
    .then(() => import('./init'))
    .then(({ default: start }) => start())
    .catch((error) => {
      console.error(error)
      tellStartFailure()
    })
}
