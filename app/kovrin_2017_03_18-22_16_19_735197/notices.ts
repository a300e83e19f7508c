const list = document.getElementById('notices')!
const notices = new Map<string, HTMLElement>()

/** Shows a notice about a topic, and replaces the previous one. Without a text, the previous one is only removed. */
export default function tell(thing: string, text?: string, tryAgain?: () => void): void {
  if (notices.get(thing)?.firstChild?.textContent === text) return
  notices.get(thing)?.remove()
  notices.delete(thing)
  if (!text) return
  const notice = document.createElement('p')
  notice.append(text)
  if (tryAgain) {
    const button = document.createElement('button')
    Object.assign(button, { type: 'button', textContent: 'Try again', onclick: tryAgain })
    notice.append(button)
  }
  notices.set(thing, notice)
  list.append(notice)
}
