const list = document.getElementById('notices')!
const notices = new Map<string, HTMLElement>()

/** Shows a notice about a topic, and replaces the previous one. Without a text, the previous one is only removed. */
export default function showNotice(topic: string, text?: string, retry?: () => void): void {
  if (notices.get(topic)?.firstChild?.textContent === text) return
  notices.get(topic)?.remove()
  notices.delete(topic)
  if (!text) return
  const notice = document.createElement('p')
  notice.append(text)
  if (retry) {
    const button = document.createElement('button')
    Object.assign(button, { type: 'button', textContent: 'Try again', onclick: retry })
    notice.append(button)
  }
  notices.set(topic, notice)
  list.append(notice)
}
