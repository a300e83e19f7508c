import AppStatePopup from 'kesto/controls/AppStatePopup'
import LoadingIndicator from 'kesto/controls/LoadingIndicator'
import LoadingShelter from 'kesto/controls/LoadingShelter'
import type { Section } from '../controls'

export default ((show, open) => {
  const size = { width: 280, height: 120 }
  show('indicator', new LoadingIndicator(), size)
  show('shelter', new LoadingShelter(), size)
  show('with a custom text', new LoadingShelter({ loadingText: 'Reading 12 layers' }), size)
  show('text only', new LoadingShelter({ showLoading: false }), size)
  open('Saved state', () => {
    const { title, restoreMap } = kestoNls.appState as { title: string; restoreMap: string }
    const prompt = new AppStatePopup({ nls: { title, restoreMap } }).placeAt(document.body)
    prompt.startup()
    prompt.show()
  })
}) satisfies Section
