import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';
import { ownName } from '#core/shared/self.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { managedAi } from '#ai/models/server/door.ts';
import { transport } from '#team/sharing/server/door.ts';
import { _transportProxyUrl } from '#team/sharing/shared/transport-settings.ts';
import type { MessageTemplates, SystemMessage } from '../shared/config.ts';
import { _messageTemplates, MESSAGE_TEMPLATE_DEFAULTS } from '../shared/message-templates.ts';
import { _ownerCapable } from '../shared/owner-capable.ts';
import {
  keyRequests,
  messageTemplates,
  ownerTemplates,
  platformConfig,
  requestKey,
  resolveKeyRequest,
  savePlatformConfig,
  saveTemplates,
  setSystemMessage,
  systemMessage,
  type KeyRequest,
} from '../shared/owner-routes.ts';
import { ownerAnswer } from './secret.ts';

const text = z.string().max(5000);
const link = z
  .string()
  .trim()
  .max(2000)
  .transform(wholeAddress)
  .refine((given) => !given || /^https?:\/\/\S+$/i.test(given), 'The link must begin with http:// or https://.');
const message = z.object({
  title: text,
  body: text,
  link,
  level: z.enum(['info', 'success', 'warning']).catch('info'),
  active: z.boolean(),
});
const templates = z.record(z.string().max(100), z.array(z.object({ label: text, subject: text, body: z.string().max(50_000) })).max(200));

/** Takes over what the owner tells every install; what can't be read changes nothing. */
export async function takePlatformNews(node: Record<string, unknown>, app: App): Promise<void> {
  const news = {
    systemMessage: message.safeParse(node['systemMessage']).data,
    messageTemplates: templates.safeParse(node['messageTemplates']).data,
  };
  const { systemMessage: before, messageTemplates: own } = app.loadConfig();
  if (JSON.stringify([news.systemMessage, news.messageTemplates]) !== JSON.stringify([before, own])) await app.saveConfig(news);
}

/** Writes a setting of the whole fleet. Where the transport function has moved, its new address takes it once the old one is gone. */
async function setForAll(
  app: App,
  secret: string,
  path: string,
  value: unknown,
  { merge = false, movedTo = '' } = {},
): Promise<Reply | undefined> {
  const [url = '', ...others] = [_transportProxyUrl(app.loadConfig()), movedTo].filter(Boolean);
  if (!url) return refuse(409, 'No transport function is set on this install.');
  const write = (to: string) => app.use(managedAi)._ownerSetViaProxy(to, { headers: { 'x-owner-secret': secret } }, {}, path, value, merge);
  let done = await write(url);
  for (const other of others) if (!done.ok) done = await write(other);
  // The cloud's 403 means its own secret, not the one that opens this console.
  return done.ok ? undefined : refuse(502, done.error);
}

/** An install that takes over an address where nothing answers is cut off, and could not even be told the right one. */
async function isTransport(app: App, url: string): Promise<boolean> {
  const purpose = 'See whether the transport function answers at its new address';
  const init = {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ op: 'ping' }),
    signal: AbortSignal.timeout(15_000),
  };
  const said: unknown = await app
    .fetch(purpose, url, init)
    .then((answered) => answered.json())
    .catch(() => undefined);
  return Object(said).ok === true;
}

async function askCloud<Answer extends object>(app: App, purpose: string, op: string, sent: object): Promise<Answer | Reply> {
  try {
    return await app.use(transport).ask<Answer>(purpose, op, sent);
  } catch (error) {
    return refuse(502, reasonOf(error));
  }
}

const address = z
  .string()
  .trim()
  .max(2000)
  .refine((given) => !given || /^https?:\/\/\S+$/i.test(given), 'An address begins with http:// or https://.');
const endpoints = {
  aiProxyUrl: address,
  systemEmailUrl: address,
  transportProxyUrl: address,
  transportProxyUrlAlt: address,
  ownerReportId: z
    .string()
    .trim()
    .regex(/^(inst_[0-9a-f]{16})?$/, 'The owner report target must be a whole install ID.'),
};

export const platformRoutes: Answered[] = [
  answer(systemMessage, {}, (_, app) => {
    const config = app.loadConfig();
    const owner = _ownerCapable(config);
    const own = config.systemMessage;
    return { ok: true, message: own && (own.active || owner) ? own : null, owner };
  }),
  ownerAnswer(setSystemMessage, message.shape, async (given: SystemMessage, app, secret) => {
    const refused = await setForAll(app, secret, 'config/systemMessage', given);
    if (refused) return refused;
    await app.saveConfig({ systemMessage: given });
    return { ok: true };
  }),

  answer(messageTemplates, { category: z.string().max(100).optional() }, ({ category }, { loadConfig }) => ({
    ok: true,
    templates: category === undefined ? _messageTemplates(loadConfig()) : _messageTemplates(loadConfig(), category),
  })),
  ownerAnswer(ownerTemplates, {}, (_, { loadConfig }) => {
    const merged = _messageTemplates(loadConfig());
    const defaults = Object.fromEntries(Object.entries(MESSAGE_TEMPLATE_DEFAULTS).map(([name, list]) => [name, [...list]]));
    return { ok: true, defaults, categories: Object.keys(merged), merged };
  }),
  ownerAnswer(saveTemplates, { store: templates }, async ({ store }: { store: MessageTemplates }, app, secret) => {
    const refused = await setForAll(app, secret, 'config/messageTemplates', store);
    if (refused) return refused;
    await app.saveConfig({ messageTemplates: store });
    return { ok: true };
  }),

  ownerAnswer(platformConfig, {}, (_, { loadConfig }) => {
    const config = loadConfig();
    const { aiProxyUrl = '', systemEmailUrl = '', transportProxyUrl = '', transportProxyUrlAlt = '', ownerReportId = '' } = config;
    return { ok: true, aiProxyUrl, systemEmailUrl, transportProxyUrl, transportProxyUrlAlt, ownerReportId };
  }),
  ownerAnswer(savePlatformConfig, endpoints, async (given, app, secret) => {
    // An empty field changes nothing, here or anywhere.
    const filled = onlyFilled(given);
    const before = app.loadConfig();
    for (const key of ['transportProxyUrl', 'transportProxyUrlAlt'] as const)
      if (given[key] && given[key] !== before[key] && !(await isTransport(app, given[key])))
        return refuse(409, `No transport function answers at ${given[key]}. Nothing was changed.`);
    const options = { merge: true, movedTo: given.transportProxyUrl };
    const refused = Object.keys(filled).length ? await setForAll(app, secret, 'config', filled, options) : undefined;
    if (refused) return refused;
    await app.saveConfig(filled);
    return { ok: true };
  }),

  answer(
    requestKey,
    { kind: z.enum(['openai', 'lighthouse']).catch('openai') },
    async ({ kind }, app): Promise<{ ok: true } | Refused | Reply> =>
      askCloud(app, 'Ask the maker for a key', 'keyRequest', { kind, name: ownName(app.loadConfig()) ?? '' }),
  ),
  ownerAnswer(keyRequests, {}, (_, app, ownerSecret) =>
    askCloud<{ ok: true; requests: KeyRequest[] }>(app, 'Read who asks for a key', 'keyRequestList', { ownerSecret }),
  ),
  ownerAnswer(resolveKeyRequest, { installId: z.string().min(1) }, ({ installId }, app, ownerSecret) =>
    askCloud<{ ok: true }>(app, 'Mark a request for a key as done', 'keyRequestResolve', { ownerSecret, of: installId }),
  ),
];
