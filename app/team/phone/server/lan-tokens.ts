// The tokens that let the phone page through the LAN door.
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { tokenHash } from '#core/server/http/secret.ts';
import { _lanSelfTest, privateAddresses } from '#core/server/lan/listen.ts';
import type { LanToken } from '#core/shared/lan.ts';
import { newId } from '#core/shared/records.ts';
import { enableLan, lanState, mintLanToken, revokeLanToken, type Whereabouts } from '../shared/devices.ts';

export const newToken = (): string => randomBytes(24).toString('base64url');

export function whereabouts({ port }: App): Whereabouts {
  return { port, addresses: privateAddresses().map((address) => ({ address })) };
}

const isExpired = ({ now }: App, { expiresAt }: Pick<LanToken, 'expiresAt'>): boolean => !(Date.parse(expiresAt) > now());

const changeTokens = (app: App, change: (tokens: LanToken[]) => LanToken[]): Promise<unknown> =>
  app.saveConfig(({ lanSync }) => ({ lanSync: { ...lanSync, tokens: change(lanSync?.tokens ?? []) } }));

export const answerLan: Answered[] = [
  answer(lanState, {}, (_, app) => {
    const { enabled = false, tokens = [] } = app.loadConfig().lanSync ?? {};
    const listed = tokens.map(({ hash: _hash, ...token }) => ({ ...token, expired: isExpired(app, token) }));
    return { ok: true, enabled, tokens: listed };
  }),
  answer(enableLan, { enabled: z.boolean() }, async ({ enabled }, app) => {
    await app.saveConfig(({ lanSync }) => ({ lanSync: { ...lanSync, enabled } }));
    return { ok: true };
  }),
  answer(
    mintLanToken,
    { label: z.string().max(60).optional(), days: z.number().min(1).max(365).optional() },
    async ({ label, days = 30 }, app) => {
      const [id, token, expiresAt] = [newId('Lan-'), newToken(), new Date(app.now() + days * 86_400_000).toISOString()];
      // Whoever pairs anew each month has no use for the codes before.
      const current = (tokens: LanToken[]): LanToken[] => tokens.filter((known) => !isExpired(app, known));
      await changeTokens(app, (tokens) => [...current(tokens), { id, label: label || 'Phone', hash: tokenHash(token), expiresAt }]);
      const where = whereabouts(app);
      const { reachable, reason } = await _lanSelfTest(where.port, where.addresses[0]?.address ?? '');
      return { ok: true, id, token, expiresAt, ...where, ...(reachable === false && { blocked: reason }) };
    },
  ),
  answer(revokeLanToken, { id: z.string() }, async ({ id }, app) => {
    await changeTokens(app, (tokens) => tokens.filter((token) => token.id !== id));
    return { ok: true };
  }),
];
