import { createHash, createHmac, randomBytes } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { oauthState, REFUSED_HTML } from '#core/server/http/oauth-state.ts';
import { plainPage } from '#core/server/http/plain-page.ts';
import type { Reply } from '#core/server/reply.ts';
import type { ComeBack, SignInReturn } from '../../shared/sign-ins.ts';

/** A service that the user lets the app into on a page of the service's own. */
export interface OutsideSignIn {
  /** Names its states. */
  provider: string;
  /** What the user knows it as. */
  name: string;
  /** Trades the code for tokens and stores them; fails with `NotAllowed` where these open nothing that the app needs. */
  finish(app: App, code: string, verifier: string): Promise<void>;
}

/** The user signed in and left out a permission; the message says which, in a sentence. */
export class NotAllowed extends Error {}

const secret = randomBytes(32);
/** What proves that the code is brought by who asked for it; it follows from the state, so that nothing need be kept. */
const verifierOf = (state: string): string => createHmac('sha256', secret).update(state).digest('base64url');

/** The address of a sign-in page, with a state that is good once and the proof that belongs to it. */
export function signInUrl(app: App, page: string, provider: string, query: Record<string, string>): string {
  const state = app.use(oauthState).mint(provider);
  const challenge = createHash('sha256').update(verifierOf(state)).digest('base64url');
  return `${page}?${new URLSearchParams({ response_type: 'code', ...query, state, code_challenge: challenge, code_challenge_method: 'S256' })}`;
}

/** Answers the browser that a sign-in page sends back. It has no launch key: the state proves that the app sent it there. */
export function comeBack(route: ComeBack, ...signIns: OutsideSignIn[]): Answered {
  const sent = { code: z.string().optional(), state: z.string().optional() };
  return answer(route, sent, (returned, app) => finish(app, signIns, returned), { admits: () => true });
}

async function finish(app: App, signIns: OutsideSignIn[], { code, state = '' }: SignInReturn): Promise<Reply> {
  const signIn = signIns.find(({ provider }) => app.use(oauthState).consume(provider, state));
  if (!signIn) return REFUSED_HTML;
  const { name } = signIn;
  if (!code)
    return plainPage(
      400,
      `${name} was not connected`,
      `${name} gave no permission. You can close this window and try again from the settings.`,
    );
  try {
    await signIn.finish(app, code, verifierOf(state));
    return plainPage(200, `${name} is connected`, 'You can close this window and go back to zovira.');
  } catch (error) {
    if (error instanceof NotAllowed) return plainPage(400, `${name} was not connected`, error.message);
    app.log(`[sign-in] ${name}: ${error instanceof Error ? error.message : error}`);
    return plainPage(
      502,
      `${name} was not connected`,
      `${name} did not accept the sign-in. Check what the settings hold for it, then try again.`,
    );
  }
}
