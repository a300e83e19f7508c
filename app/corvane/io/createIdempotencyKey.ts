/**
 * Identifies a request that adds something. If the connection breaks before the response, browsers send the request
 * again by themselves, and services would add everything twice.
 */
export default function createIdempotencyKey(): string {
  return crypto.getRandomValues(new Uint32Array(4)).join('-')
}
