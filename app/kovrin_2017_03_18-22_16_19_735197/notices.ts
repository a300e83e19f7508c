const list = document.getElementById('notices')!
const notices = new Map<string, HTMLElement>()

/** Tells how it stands with a thing, in the place of what was told before; without a text nothing is left to tell. */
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
