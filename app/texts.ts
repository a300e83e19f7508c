import { readFirstTexts } from 'toolkit/i18n'

// Modules use their texts as soon as they run, so load these before importing the application.
if (!globalThis.isUnsupportedBrowser) {
  readFirstTexts()
    .then(() => import('./init'))
    .then(({ default: start }) => start())
    .catch((error) => {
      console.error(error)
      tellStartFailure()
    })
}
