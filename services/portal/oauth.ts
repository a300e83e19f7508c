import { createHash } from 'node:crypto'
import type { FastifyReply, FastifyRequest } from 'fastify'
import { formOnly, originOf, parametersOf, registerWriteOperation } from '../Endpoints'
import { messagePage } from '../pages/frame'
import sendPage from '../pages/sendPage'
import textsFor, { english, fill } from '../pages/textsFor'
import readURL from '../readURL'
import ServiceFault from '../ServiceFault'
import { isTrusted } from '../server'
import visitorOf from '../visitorOf'
import { parseLifetime } from './generateToken'
import type Portal from './Portal'
import type { Operation } from './Portal'
import { endSession, sessionOf, sessionUser, startSession } from './session'
import signInPage from './signInPage'
import type { Grant } from './Tokens'

const day = 24 * 60 * 60_000

/** The client ID of the portal's own pages, which use the session and need no token. */
export const portalClientId = 'portal'

/** The application's callback page. The portal also runs the application under its own URL, to open items. */
const callbackPath = '/kesto/oauth-callback.html'
const ownCallbackPaths = [callbackPath, `/portal/apps/panelview${callbackPath}`]

/** Users sign in on a page of the portal, so the application never sees their password. */
const oauth: Operation = (server, portal) => {
  server.get('/oauth2/authorize', (request, reply) => {
    const { prompt, redirect_uri: redirectUrl = '' } = parametersOf(request)
    const isSilent = prompt === 'none'
    const problem = findProblem(portal, request)
    if (problem && isSilent && isCallback(portal, request, redirectUrl)) {
      const description = english[problem].replace('${address}', () => redirectUrl)
      return redirectBack(request, reply, { error: 'invalid_request', error_description: description })
    }
    if (problem) return showProblem(request, reply, problem)
    const session = sessionOf(portal, request)
    if (!isSilent)
      return sendPage(
        reply,
        signInPage({ ...readSignInRequest(request), signedInUsername: session?.username }),
      )
    return redirectBack(
      request,
      reply,
      session ? createSignInResult(portal, request, session) : { error: 'login_required' },
    )
  })

  server.post('/oauth2/authorize', formOnly, async (request, reply) => {
    const problem = findProblem(portal, request)
    if (problem) return showProblem(request, reply, problem)
    const { username, password, action } = parametersOf(request)
    if (action === 'cancel') return redirectBack(request, reply, { error: 'access_denied' })
    if (action === 'other') return sendPage(endSession(reply), signInPage(readSignInRequest(request)))
    const user =
      action === 'continue'
        ? sessionUser(portal, request)
        : await portal.users.authenticate(username, password, visitorOf(request))
    if (!user || typeof user === 'string') {
      return sendPage(
        reply,
        signInPage({ ...readSignInRequest(request), username, errorKey: user ?? undefined }),
      )
    }
    return redirectBack(
      request,
      reply,
      createSignInResult(portal, request, startSession(portal, reply, user)),
    )
  })

  registerWriteOperation(server, '/oauth2/token', async (request) => {
    const parameters = parametersOf(request)
    const { grant_type: kind, code, refresh_token: refreshToken, client_id: client } = parameters
    if (kind !== 'authorization_code' && kind !== 'refresh_token')
      throw badRequest('This "grant_type" is not supported.')
    const token = kind === 'refresh_token' ? refreshToken : code
    const grant = portal.tokens.read(token, kind === 'refresh_token' ? 'refresh' : 'code')
    if (!grant || grant.client !== client) throw badRequest('The code or token is not valid.')
    if (grant.use === 'code') {
      if (
        grant.redirect !== parameters.redirect_uri ||
        !matchesChallenge(grant.challenge, parameters.code_verifier)
      ) {
        throw badRequest('The code belongs to another sign-in.')
      }
      const name = `code ${createHash('sha256').update(token).digest('hex')}`
      if ((await portal.context.stores.counts.add(name, grant.expires - Date.now(), 1)) > 1)
        throw badRequest('The code has already been used.')
    }
    return {
      ...issueAccessToken(portal, grant, parseLifetime(parameters.expiration, 30)),
      ...(grant.use === 'code' && {
        refresh_token: portal.tokens.issue({
          use: 'refresh',
          username: grant.username,
          signIn: grant.signIn,
          client,
          expires: Date.now() + 14 * day,
        }),
        refresh_token_expires_in: (14 * day) / 1000,
      }),
    }
  })

  /** Ends the session and refresh tokens of one sign-in. Access tokens work until they expire. */
  registerWriteOperation(server, '/oauth2/signout', async (request, reply) => {
    const { redirect_uri: redirectUrl, token } = parametersOf(request)
    // Requests from other sites come without the cookie, so they send a token.
    const tokenGrant = portal.tokens.read(token, 'access')
    const session = sessionOf(portal, request)
    // If someone else has signed in with this browser since, leave their session alone.
    const isOtherUser = tokenGrant && session && tokenGrant.username !== session.username
    if (!isOtherUser) endSession(reply)
    for (const { signIn } of [tokenGrant, isOtherUser ? null : session].flatMap((grant) => grant ?? []))
      if (signIn) await portal.signOuts.add(signIn)
    if (redirectUrl && isCallback(portal, request, redirectUrl))
      return reply.redirect(new URL(redirectUrl).href, 303)
    if (redirectUrl && isOwnPage(request, redirectUrl))
      return announceSignOut(request, reply, tokenGrant ?? session)
    const texts = textsFor(request)
    return sendPage(reply, messagePage(texts, texts.signedOut))
  })
}

export default oauth

type Problem = 'unknownApplication' | 'unknownRedirectUrl' | 'unsupportedResponseType'

/** Why a sign-in request must be refused instead of redirecting the user anywhere. */
function findProblem(portal: Portal, request: FastifyRequest): Problem | null {
  const { client_id: client, redirect_uri: redirectUrl, response_type: type } = parametersOf(request)
  const isForOwnPage = client === portalClientId && type === 'none'
  if (!isForOwnPage && portal.items.find(client)?.type !== 'Web Mapping Application') {
    return 'unknownApplication'
  }
  if (!(isForOwnPage ? isOwnPage(request, redirectUrl) : isCallback(portal, request, redirectUrl))) {
    return 'unknownRedirectUrl'
  }
  return isForOwnPage || type === 'token' || type === 'code' ? null : 'unsupportedResponseType'
}

function showProblem(request: FastifyRequest, reply: FastifyReply, problem: Problem): FastifyReply {
  const texts = textsFor(request)
  const { redirect_uri: redirectUrl = '' } = parametersOf(request)
  return sendPage(reply.code(400), messagePage(texts, texts.noSignIn, fill(texts[problem], redirectUrl)))
}

/**
 * Whether tokens may be sent to a URL. The whole URL has to match: other pages of the same server may redirect to any
 * site, and pass the token on.
 */
function isCallback(portal: Portal, request: FastifyRequest, redirectUrl: string): boolean {
  const url = readURL(redirectUrl)
  if (!url) return false
  const { origin } = url
  const [target] = url.href.split('#')
  const { settings } = portal.context
  if (settings.callbacks?.includes(target)) return true
  const paths = origin === originOf(request) ? ownCallbackPaths : [callbackPath]
  return isTrusted(origin, request, settings) && paths.some((path) => target === origin + path)
}

function isOwnPage(request: FastifyRequest, redirectUrl: string): boolean {
  return readURL(redirectUrl)?.origin === originOf(request)
}

/** Parameters that the sign-in page passes on unchanged. */
const forwardedParameters =
  'client_id redirect_uri response_type state expiration code_challenge code_challenge_method locale'

function readSignInRequest(request: FastifyRequest) {
  const parameters = parametersOf(request)
  const fields = Object.fromEntries(forwardedParameters.split(' ').map((name) => [name, parameters[name]]))
  return { fields, host: new URL(parameters.redirect_uri).host, texts: textsFor(request) }
}

function createSignInResult(portal: Portal, request: FastifyRequest, session: Grant): Record<string, string> {
  const parameters = parametersOf(request)
  if (parameters.response_type === 'none') return {}
  if (parameters.response_type === 'token') {
    const { username } = session
    const { origin } = new URL(parameters.redirect_uri)
    // Applications that aren't web pages send no referrer.
    const referer = origin === 'null' ? undefined : origin
    const lifetime = parseLifetime(parameters.expiration, 120)
    const { access_token, expires_in } = issueAccessToken(portal, session, lifetime, referer)
    return { access_token, expires_in: String(expires_in), username, ssl: 'false' }
  }
  const isPlain = parameters.code_challenge_method !== 'S256'
  return {
    code: portal.tokens.issue({
      use: 'code',
      username: session.username,
      signIn: session.signIn,
      client: parameters.client_id,
      redirect: parameters.redirect_uri,
      challenge: parameters.code_challenge && `${isPlain ? 'plain' : 'S256'} ${parameters.code_challenge}`,
      expires: Date.now() + 5 * 60_000,
    }),
  }
}

function issueAccessToken(portal: Portal, { username, signIn }: Grant, lifetime: number, referer?: string) {
  const expires = Date.now() + lifetime * 60_000
  const token = portal.tokens.issue({ use: 'access', username, signIn, expires, referer })
  return { access_token: token, expires_in: Math.round(lifetime * 60), username, ssl: false }
}

/** Redirects back to the application. Tokens go into the fragment, which browsers don't send to servers. */
function redirectBack(request: FastifyRequest, reply: FastifyReply, result: Record<string, string>) {
  const { redirect_uri: redirectUrl, response_type: type, state } = parametersOf(request)
  const entries = Object.entries(state ? { ...result, state } : result)
  const text = entries.map(([name, value]) => `${name}=${encodeURIComponent(value)}`).join('&')
  const url = new URL(redirectUrl)
  const isForServer = type === 'code' || type === 'none'
  if (isForServer && text) url.search += (url.search ? '&' : '?') + text
  if (!isForServer) url.hash = text
  return reply.header('cache-control', 'no-store').redirect(url.href, 303)
}

/**
 * Redirects to a page of the portal. On the way, it tells the application's pages in this browser who has signed out:
 * they have their own tokens, and the portal's pages run no scripts.
 */
function announceSignOut(request: FastifyRequest, reply: FastifyReply, grant: Grant | null) {
  const userId = grant?.username.toLowerCase()
  const message = JSON.stringify({ portalUrl: `${originOf(request)}/portal`, userId, who: 'nobody' })
  const script = `new BroadcastChannel('pfb_user').postMessage(${message.replaceAll('<', '\\u003c')})`
  const hash = createHash('sha256').update(script).digest('base64')
  return reply
    .type('text/html; charset=utf-8')
    .header('cache-control', 'no-store')
    .header(
      'content-security-policy',
      `default-src 'none'; script-src 'sha256-${hash}'; frame-ancestors 'none'`,
    )
    .header('refresh', `0; url=${new URL(parametersOf(request).redirect_uri).href}`)
    .send(`<!doctype html><script>${script}</script>`)
}

function matchesChallenge(challenge: string | undefined, verifier = ''): boolean {
  if (!challenge) return true
  const [method, value] = challenge.split(' ')
  return value === (method === 'S256' ? createHash('sha256').update(verifier).digest('base64url') : verifier)
}

function badRequest(message: string): ServiceFault {
  return new ServiceFault(400, message)
}
