import { readFirstTexts } from 'toolkit/i18n'

// Modules take their texts as soon as they run, so these come before the application is imported.
if (!globalThis.isUnsupportedBrowser) {
  // The first one takes a phone a tenth of a second, and until the application comes, it has nothing else to do.
  setTimeout(() => new Intl.NumberFormat())
  readFirstTexts()
    .then(() => import('./init'))
    .then(({ default: start }) => start())
    .catch((error) => {
      console.error(error)
      tellStartFailure()
    })
}
