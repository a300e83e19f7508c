import frame from '../pages/frame'
import html from '../pages/html'

interface SignIn {
  /** What the application asked for, handed on with the form. */
  fields: Record<string, string | undefined>
  /** Where the way leads back to. */
  host: string
  /** Who is signed in already. */
  user?: string
  /** What was typed before. */
  username?: string
  failed?: string
}

export default function signInPage({ fields, host, user, username = '', failed }: SignIn): string {
  const hidden = Object.entries(fields)
    .filter(([, value]) => value != null)
    .map(([name, value]) => html`<input type="hidden" name="${name}" value="${value}">`)
  const known = html`
    <p>You are signed in as <strong>${user}</strong>.</p>
    <button name="action" value="continue" autofocus>Continue</button>
    <button name="action" value="other" class="plain">Use another account</button>`
  const autofocus = html`autofocus`
  const asked = html`
    ${failed && html`<p class="failed" role="alert" id="failed">${failed}</p>`}
    <label for="username">User name</label>
    <input id="username" name="username" autocomplete="username" autocapitalize="none" spellcheck="false" required
      value="${username}" ${!username && autofocus} ${failed && html`aria-describedby="failed"`}>
    <label for="password">Password</label>
    <input id="password" name="password" type="password" autocomplete="current-password" required
      ${username && autofocus}>
    <button name="action" value="signin">Sign in</button>`
  return frame(
    'Sign in',
    html`<h1>Sign in</h1>
    <p class="soft">to go on to ${host}</p>
    <form method="post" action="authorize">${hidden}${user ? known : asked}
      <button name="action" value="cancel" class="plain" formnovalidate>Cancel</button>
    </form>`,
  )
}
