import { promisify } from 'node:util';
import { deflateRaw } from 'node:zlib';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal, refuse, Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Device } from '#core/shared/lan.ts';
import type { Refused } from '#core/shared/route.ts';
import { _e2eSeal, transport } from '#team/sharing/server/door.ts';
import type { Envelope } from '#team/sharing/shared/transport.ts';
import { _devCfg, bundleFile, largestBundle, phoneBundle, pushBundle, type AccountChoice, type LastBundle } from '../../shared/devices.ts';
import { callingDevice, changeDevices, isInCloud } from '../devices.ts';
import { asFile } from './as-file.ts';
import { buildBundle, type Bundle } from './build.ts';
import { chosenAccounts } from './choose.ts';

const choice = {
  ids: z.union([z.array(z.string()), z.string().transform((listed) => listed.split(','))]).optional(),
  myDeals: z.union([z.boolean(), z.stringbool()]).optional(),
  n: z.coerce.number().optional().catch(undefined),
};

const chosen = async (app: App, sent: AccountChoice): Promise<Bundle> => buildBundle(app, await chosenAccounts(app, sent));

/** One that is too large is refused whole: a phone that quietly lacks accounts would be trusted. */
async function sealFor(phones: Device[], bundle: Bundle): Promise<Envelope> {
  const packed = await promisify(deflateRaw)(JSON.stringify(bundle));
  const keys = phones.map(({ id, pub = '' }) => ({ installId: id, pub }));
  const sealed = _e2eSeal({ z: packed.toString('base64') }, keys);
  if (sealed.data.length > largestBundle)
    throw new Refusal(`These ${bundle.accounts.length} accounts are too much for a phone. Choose fewer.`);
  return sealed;
}

async function _deviceBundlePush(app: App, bundle: Envelope): Promise<{ ok: true; bytes: number } | Refused> {
  try {
    const { bytes = 0 } = await app
      .use(transport)
      .ask<{ bytes?: number }>('Send your accounts to your phone, sealed', 'deviceBundlePush', { bundle });
    return { ok: true, bytes };
  } catch (error) {
    return { ok: false, error: reasonOf(error).replace(/^HTTP (\d+)$/, 'the cloud refused it ($1)') };
  }
}

async function push(sent: AccountChoice, app: App): Promise<({ ok: true } & LastBundle) | Refused> {
  const config = app.loadConfig();
  if (!isInCloud(config)) return { ok: false, error: 'this install is not connected to the cloud yet' };
  const phones = _devCfg(config).devices.filter(({ pub, revokedAt }) => pub && !revokedAt);
  if (!phones.length) return { ok: false, error: 'No phone is paired.' };
  const bundle = await chosen(app, sent);
  const pushed = await _deviceBundlePush(app, await sealFor(phones, bundle));
  if (!pushed.ok) return pushed;
  const lastBundle = { at: bundle.at, accounts: bundle.accounts.length, bytes: pushed.bytes };
  await changeDevices(app, () => ({ lastBundle }));
  return { ok: true, ...lastBundle };
}

export const answerBundle: Answered[] = [
  answer(
    phoneBundle,
    choice,
    async (sent, app, asked) => {
      const phone = await callingDevice(app, asked);
      return phone ? { ok: true, bundle: await sealFor([phone], await chosen(app, sent)) } : refuse(401, 'This phone is not paired.');
    },
    { anyOrigin: true },
  ),
  answer(bundleFile, choice, async (sent, app) => {
    const headers = { 'content-type': 'text/html; charset=utf-8', 'content-disposition': 'attachment; filename="zovira-accounts.html"' };
    return new Reply(200, headers, asFile(await chosen(app, sent)));
  }),
  answer(pushBundle, choice, push),
];
