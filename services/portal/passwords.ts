import { createHash, randomBytes, scrypt, timingSafeEqual } from 'node:crypto'

const prefix = 'scrypt$'
/** Makes each guess take a tenth of a second, even for attackers who have the hash. */
const cost = { N: 16384, r: 8, p: 5 }

/** Returns a hash that can be stored to check a password without revealing it. */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16).toString('base64url')
  return `${prefix}${salt}$${(await derive(password, salt)).toString('base64url')}`
}

export function isHash(stored: string): boolean {
  return stored.startsWith(prefix)
}

/** Whether a password matches the stored one, which can be plain text or a hash. */
export async function isPassword(password: string, stored: string): Promise<boolean> {
  if (!isHash(stored)) return timingSafeEqual(digest(password), digest(stored))
  const [salt, hash = ''] = stored.slice(prefix.length).split('$')
  const expected = Buffer.from(hash, 'base64url')
  const actual = await derive(password, salt)
  return actual.length === expected.length && timingSafeEqual(actual, expected)
}

function derive(password: string, salt: string): Promise<Buffer> {
  return new Promise((resolve, reject) =>
    scrypt(password.normalize(), salt, 32, cost, (error, key) => (error ? reject(error) : resolve(key))),
  )
}

function digest(text: string): Buffer {
  return createHash('sha256').update(text).digest()
}
