import { z } from 'zod';
import { companies } from '#book/companies/server/door.ts';
import { mintedKey } from '#core/server/config/minted.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { sameSecret } from '#core/server/http/secret.ts';
import { refuse } from '#core/server/reply.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { captureExtract, captureSave, captureStaged, clipperKey, stageClip } from '../shared/capture.ts';
import { accountIn } from './account-in.ts';
import { extract } from './extract/extract.ts';
import { saveCapture } from './save-capture.ts';
import type { StagedClips } from './staged-clips.ts';

export const stagedClips: Service<StagedClips> = service('staged clips');

const text = z.string().optional();
const clipped = { text: z.string().max(1_000_000), sourceUrl: text, sourceTitle: text };
const company = z.object({ name: z.string().min(1), domain: text, phone: text, address: text, city: text, state: text, zip: text });
const contact = z.object({
  name: z.string(),
  email: text,
  phone: text,
  mobile: text,
  jobTitle: text,
  company: text,
  linkedIn: text,
  unsubscribed: text,
});
const event = z.object({ title: z.string(), date: z.iso.date(), time: text });

export const answerCapture: Answered[] = [
  answer(captureExtract, clipped, async (given, app) => {
    const found = extract(given, new Date(app.now()), _ownMailIdentity(app.loadConfig()).emails);
    // Notes of a call name their account, and neither its site nor its people's addresses.
    const about = found.companies.length || found.contacts.length ? null : await accountIn(app, given.text);
    if (about) found.companies.push({ name: displayName('company', about), domain: websiteOf(about) });
    // In a large book the index takes a moment, which passes while the user reads what was found.
    if (found.companies.length || found.contacts.length) app.after('the index of companies', 0, () => app.use(companies).index());
    const isFound = Object.values(found).some((list) => list.length > 0);
    return isFound ? { ok: true, ...found } : refuse(200, 'No company, person, note or date was found in this text.');
  }),
  answer(
    captureSave,
    {
      companies: z.array(company),
      contacts: z.array(contact),
      notes: z.array(z.object({ text: z.string() })),
      events: z.array(event),
      namesOthers: z.boolean().optional(),
      sourceUrl: text,
      sourceTitle: text,
    },
    (chosen, app) => saveCapture(app, chosen),
  ),
  answer(captureStaged, { token: z.string() }, ({ token }, app) => {
    const clip = app.use(stagedClips).take(token);
    return clip ? { ok: true, ...clip } : refuse(200, 'This clip was taken already, or it is too old.');
  }),
  answer(clipperKey, {}, async (_, { config }) => {
    const key = await mintedKey(config, 'clipToken', 24);
    return key
      ? { ok: true, key }
      : refuse(200, 'Start zovira again first: the settings that were restored take their keys along only then.');
  }),
  answer(stageClip, clipped, async (clip, app) => ({ ok: true, ...(await app.use(stagedClips).stage(clip)) }), {
    anyOrigin: true,
    admits: ({ url }, app) => sameSecret(url.searchParams.get('key') ?? '', app.loadConfig().clipToken ?? ''),
  }),
];
