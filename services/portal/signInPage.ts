import frame from '../pages/frame'
import html from '../pages/html'
import { fill, type Texts } from '../pages/textsFor'

interface SignIn {
  texts: Texts
  /** The application's request, which the form passes on. */
  fields: Record<string, string | undefined>
  /** The host that the page leads back to. */
  host: string
  /** The name of the user who is already signed in. */
  signedInUsername?: string
  /** The name that was entered before. */
  username?: string
  errorKey?: keyof Texts
}

export default function signInPage({
  texts,
  fields,
  host,
  signedInUsername,
  username = '',
  errorKey,
}: SignIn): string {
  const hiddenFields = Object.entries(fields)
    .filter(([, value]) => value != null)
    .map(([name, value]) => html`<input type="hidden" name="${name}" value="${value}">`)
  const accountChoice = html`
    <p>${fill(texts.signedIn, html`<strong>${signedInUsername}</strong>`)}</p>
    <button name="action" value="continue" autofocus>${texts.continue}</button>
    <button name="action" value="other" class="plain">${texts.other}</button>`
  const autofocus = html`autofocus`
  const credentials = html`
    ${errorKey && html`<p class="failed" role="alert" id="failed">${texts[errorKey]}</p>`}
    <label for="username">${texts.userName}</label>
    <input id="username" name="username" autocomplete="username" autocapitalize="none" spellcheck="false" required
      value="${username}" ${!username && autofocus} ${errorKey && html`aria-describedby="failed"`}>
    <label for="password">${texts.password}</label>
    <input id="password" name="password" type="password" autocomplete="current-password" required
      ${username && autofocus}>
    <button name="action" value="signin">${texts.signIn}</button>`
  return frame(
    texts.signIn,
    html`<h1>${texts.signIn}</h1>
    <p class="soft">${fill(texts.goOn, html`<bdi>${host}</bdi>`)}</p>
    <form method="post" action="authorize">${hiddenFields}${signedInUsername ? accountChoice : credentials}
      <button name="action" value="cancel" class="plain" formnovalidate>${texts.cancel}</button>
    </form>`,
    'card',
    texts.language,
  )
}
