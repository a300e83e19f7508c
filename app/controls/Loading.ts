import AppStatePopup from 'kesto/controls/AppStatePopup'
import LoadingIndicator from 'kesto/controls/LoadingIndicator'
import LoadingShelter from 'kesto/controls/LoadingShelter'
import type { Section } from '../controls'

export default ((show, open) => {
  const room = { width: 280, height: 120 }
  show('indicator', new LoadingIndicator(), room)
  show('shelter', new LoadingShelter(), room)
  show('with a custom text', new LoadingShelter({ loadingText: 'Reading 12 layers' }), room)
  show('text only', new LoadingShelter({ showLoading: false }), room)
  open('Saved state', () => {
    const { title, restoreMap } = kestoNls.appState as { title: string; restoreMap: string }
    const prompt = new AppStatePopup({ nls: { title, restoreMap } }).placeAt(document.body)
    prompt.startup()
    prompt.show()
  })
}) satisfies Section
