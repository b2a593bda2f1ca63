// The secret that signs the installation's tokens. It is made once, at the first start, and shared by all servers of
// the database.
import { createHmac, randomBytes } from 'node:crypto';
import { type JWTPayload, jwtVerify, SignJWT } from 'jose';
import type { Runner } from '../database.ts';
import { establishSecret } from '../installation-secrets.ts';

export interface TokenClaims {
  userId: number;
  username: string;
  /** When it was made, on tokens that a user takes to another service and back. */
  timestamp?: number;
  /** Set on tokens of the maker's back office, which belong to no user: their `userId` is 0. */
  isAdmin?: true;
}

const secretName = 'jwt_signing_secret';
let secret: Uint8Array | null = null;

/** Answers the secret, creating it on first start. */
export async function initJwtSecret(queryFn: Runner['query']): Promise<string> {
  const value = await establishSecret(queryFn, secretName, randomBytes(48).toString('hex'));
  if (!value) throw new Error('Could not establish a JWT signing secret (app_secrets unavailable)');
  secret = new TextEncoder().encode(value);
  return value;
}

export function signToken(claims: TokenClaims, lifetimeSeconds: number): Promise<string> {
  const expiresAt = Math.floor(Date.now() / 1000) + lifetimeSeconds;
  return new SignJWT({ ...claims })
    .setProtectedHeader({ alg: 'HS256' })
    .setJti(randomBytes(16).toString('hex'))
    .setExpirationTime(expiresAt)
    .sign(requireSecret());
}

/** Tokens whose signature was found right. Checking it takes longer than all else that a request does before its query. */
const verified = new Map<string, JWTPayload & TokenClaims>();
const mostVerified = 10_000;

/** The claims of a token that this installation signed and that has not expired, else null. */
export async function verifyToken(token: string): Promise<TokenClaims | null> {
  const known = verified.get(token);
  if (known) return known.exp! > Date.now() / 1000 ? known : null;
  try {
    const { payload } = await jwtVerify<TokenClaims>(token, requireSecret(), { algorithms: ['HS256'] });
    if (verified.size >= mostVerified) verified.clear();
    verified.set(token, payload);
    return payload;
  } catch {
    return null;
  }
}

/** What only this installation can say of a text. The text has a blank, which the signed part of a token never has. */
export function signText(text: `${string} ${string}`): string {
  return createHmac('sha256', requireSecret()).update(text).digest('base64url');
}

function requireSecret(): Uint8Array {
  if (!secret) throw new Error('The token secret is not established yet');
  return secret;
}
