import { loadInitialTexts } from 'toolkit/i18n'

// Modules use their texts as soon as they run, so load these before importing the application.
if (!globalThis.isUnsupportedBrowser) {
  loadInitialTexts()
    .then(() => import('./init'))
    .then(({ default: start }) => start())
    .catch((error) => {
      console.error(error)
      showStartFailure()
    })
}
