import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import Provider from 'oidc-provider';
import { keepAliveTimeout } from '#core/server/http/server.ts';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';

export interface Identity {
  issuer: string;
  /** Signs somebody in as a browser would, and gives the address that the provider sends it back to. */
  signIn(url: string, email: string): Promise<string>;
  close(): Promise<void>;
}

/**
 * A company's identity provider over TLS. Whoever signs in is believed. `ending` stands after its address where it names itself,
 * and `claim` is where it names that of who signed in.
 */
export async function startIdentity(
  clientId: string,
  redirectUris: string[],
  ending: '' | '/' = '',
  claim: 'email' | 'preferred_username' = 'email',
): Promise<Identity> {
  const server = createServer({ ...trustedCertificate(), keepAliveTimeout });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const issuer = `https://localhost:${(server.address() as AddressInfo).port}`;
  const provider = new Provider(issuer + ending, {
    clients: [{ client_id: clientId, redirect_uris: redirectUris, token_endpoint_auth_method: 'none', application_type: 'native' }],
    findAccount: (_, id) => ({ accountId: id, claims: () => ({ sub: id, [claim]: id, email_verified: true, name: id.split('@')[0] }) }),
    claims: { openid: ['sub'], email: ['email', 'email_verified'], profile: ['name', 'preferred_username'] },
    conformIdTokenClaims: false,
    cookies: { keys: ['of the test'] },
  });
  server.on('request', provider.callback());

  async function signIn(url: string, email: string): Promise<string> {
    const cookies = new Map<string, string>();
    const forms: Record<string, string>[] = [{ prompt: 'login', login: email, password: 'any' }, { prompt: 'consent' }];
    const address = new URL(url);
    // It offers no list of accounts to choose from.
    address.searchParams.delete('prompt');
    let [next, body] = [address.href, undefined as string | undefined];
    for (let steps = 0; steps < 12; steps += 1) {
      const answer = await fetch(next, {
        redirect: 'manual',
        headers: {
          cookie: [...cookies].map((pair) => pair.join('=')).join('; '),
          ...(body && { 'content-type': 'application/x-www-form-urlencoded' }),
        },
        ...(body !== undefined && { method: 'POST', body }),
      });
      for (const cookie of answer.headers.getSetCookie()) {
        const [, name = '', value = ''] = /^([^=]+)=([^;]*)/.exec(cookie) ?? [];
        if (value) cookies.set(name, value);
        else cookies.delete(name);
      }
      const to = answer.headers.get('location');
      if (!to) {
        const form = forms.shift();
        if (!form) throw new Error(await answer.text());
        body = new URLSearchParams(form).toString();
        continue;
      }
      next = new URL(to, next).href;
      body = undefined;
      if (!next.startsWith(issuer)) return next;
    }
    throw new Error('the sign-in does not end');
  }
  return {
    issuer,
    signIn,
    async close() {
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    },
  };
}
