import Message from 'kesto/controls/Message'

export default function showFailure(error: Error): void {
  console.error(error)
  new Message({ text: error.message || String(error) })
}
