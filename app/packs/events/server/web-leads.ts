/** What comes in by the forms of the user's own website, and how often that is looked at. */
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { address, noAddress } from '#core/shared/addresses.ts';
import { ownName } from '#core/shared/self.ts';
import { firmNamed } from '#book/companies/shared/company-name.ts';
import { leadConversion } from '#book/leads/server/door.ts';
import { areOthers } from '#book/contacts/shared/same-person.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { phoneGiven } from '#book/records/shared/phone-number.ts';
import { siteVisits } from '#insight/dashboards/shared/slots.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { wantsNoMail } from '#outreach/tracking/shared/opt-out-words.ts';
import { postTo, type Failed } from '#outreach/tracking/server/door.ts';
import { siteForms } from '#packs/websites/server/door.ts';
import type { HandOver } from '#team/policy/server/door.ts';
import { siteBeacon } from '#team/sharing/shared/view-routes.ts';
import type { LeadOperations, SentForm } from '../shared/web-leads.ts';
import { makeKey, siteSnippets, pullLeads } from '../shared/web-routes.ts';
import { eventRecords } from './door.ts';
import { companyOnFile, personOnFile } from './guests.ts';
import { beaconSnippet, formSnippet } from './snippets.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Names this user in the snippet that counts visits to their site. */
    siteBeaconKey: string;
    /** How far the leads of web forms were pulled. */
    webLeadsCursor: number;
  }
}
declare module '#book/leads/shared/lead.ts' {
  interface Lead {
    /** The web form's own id of it. */
    webLeadId?: string;
    /** Which form it was, and what was asked for there; see `formOf`. */
    _webForm?: string;
    business?: string;
    quality?: Grade['quality'];
  }
}

export interface Grade {
  junk: boolean;
  fullName: boolean;
  corpDomain: boolean;
  hasBusiness: boolean;
  quality: 'junk' | 'ok' | 'strong';
}
const _WEB_JUNK_WORDS = new Set(
  'test testing tester asdf asdfasdf qwerty qwertyuiop foo foobar blah dummy fake null undefined xxx abc123'.split(' '),
);
const _WEB_DISPOSABLE_DOMS = (
  'mailinator. guerrillamail. 10minutemail. tempmail. temp-mail. yopmail. trashmail. sharklasers. getnada. dispostable. ' +
  'maildrop. throwawaymail. fakeinbox. mintemail. moakt. example.com test.com'
).split(' ');

/** Tells test entries and throwaway addresses from people. */
export function _webLeadQuality(lead: Partial<Pick<SentForm, 'name' | 'email' | 'business'>>): Grade {
  const [name, business, email] = [lead.name ?? '', lead.business ?? '', (lead.email ?? '').toLowerCase()].map((one) => one.trim()) as [
    string,
    string,
    string,
  ];
  const [local = '', domain = ''] = email.split('@');
  const tokens = `${name} ${business} ${local}`.toLowerCase().split(/[^a-z0-9]+/);
  const isJunk = (token: string): boolean => _WEB_JUNK_WORDS.has(token) || /^(.)\1{3,}$/.test(token) || /^1234(?:56?)?$/.test(token);
  const junk = tokens.some(isJunk) || (domain !== '' && _WEB_DISPOSABLE_DOMS.some((one) => domain.startsWith(one)));
  const fullName = name.split(/\s+/).filter((word) => word.replace(/[^\p{L}'’.-]/gu, '').length >= 2).length >= 2;
  const [corpDomain, hasBusiness] = [domain !== '' && !isFreeMail(domain), business !== ''];
  return { junk, fullName, corpDomain, hasBusiness, quality: junk ? 'junk' : fullName && (corpDomain || hasBusiness) ? 'strong' : 'ok' };
}

type LeadsAnswer<Op extends keyof LeadOperations> = ({ ok: true } & LeadOperations[Op][1]) | Failed;

async function askLeads<Op extends keyof LeadOperations>(app: App, operation: Op, fields: LeadOperations[Op][0]): Promise<LeadsAnswer<Op>> {
  const config = app.loadConfig();
  const base = address(config, 'leadsPullUrl').replace(/\/(?:pull|submit|register|ack)$/, '');
  if (!base) return { ok: false, error: noAddress('leadsPullUrl') };
  const { installId = '', userEmail = '', appToken: token = '' } = config;
  const sent = { installId, email: userEmail.toLowerCase(), token, ...fields };
  const purpose = 'Brings what visitors send by the forms of your website';
  return postTo<{ ok: true } & LeadOperations[Op][1]>(app, `${base}/${operation}`, sent, purpose, 'The web form service');
}

/** Tells the service of leads that were deleted here; it never throws, and the tombstones hold without it. */
export async function _webLeadsAck(app: App, given: readonly unknown[]): Promise<void> {
  const ids = given.map((id) => String(id ?? '')).filter(Boolean);
  const { installId, appToken } = app.loadConfig();
  if (!ids.length || !installId || !appToken) return;
  const answer = await askLeads(app, 'ack', { ids });
  if (!answer.ok) return app.log(`[web-leads] not acknowledged upstream: ${answer.error} — local tombstones still block re-import`);
  for (const id of ids) await app.store.patch('lead_tombstone', id, { acked: true });
  if (answer.removed) app.log(`[web-leads] acked ${answer.removed} deleted lead(s) upstream`);
}

const correctedMs = 60 * 60 * 1000;

/** The page of a form and the labelled fields of a site's own: a second child or another home is no correction. */
const formOf = ({ p, message }: SentForm): string => `${p}\n${/^\s*SITE FORM:/.test(message) ? message.split('\n\n')[0] : ''}`;

/** The lead of somebody who sent the same form shortly before, and now corrects a name, an address, a number or the text. */
async function corrected({ store }: App, sent: SentForm): Promise<Lead | undefined> {
  const form = formOf(sent);
  const rows = await store.findLiteSoon('lead', ['_webForm', 'registeredAt']);
  const isRecent = (at: unknown): boolean => Math.abs(sent.at - Date.parse(String(at))) < correctedMs;
  const own = [sent.email.toLowerCase(), phoneGiven(sent.phone), sent.name.trim().toLowerCase()];
  return rows
    .filter(({ _webForm, registeredAt }) => _webForm === form && isRecent(registeredAt))
    .flatMap(({ id }) => store.get('lead', id) ?? [])
    .find((lead) => {
      const { email, phone, name = '', status, converted } = lead;
      const isSame = [email, phone, name.trim().toLowerCase()].some((one, at) => one && one === own[at]);
      // Couples and colleagues ask one after the other.
      return isSame && status === 'New' && !converted && !areOthers(lead, sent);
    });
}

/** What was left out this time stays, and so does an earlier text that was another. */
async function correct({ store, use }: App, before: Lead, sent: SentForm, fields: Partial<Lead>): Promise<void> {
  const given = Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== ''));
  const written = store.patch('lead', before.id, given, { actor: 'system' });
  // No later pull brings it in by itself. Another computer of the user still has to hear of it.
  await store.put('lead_tombstone', { id: sent.id, acked: true }, { actor: 'system' });
  const lead = await written;
  if (!lead) return;
  await use(siteForms).formLanded(lead, sent);
  const notes = store.get('lead', lead.id)?.notes ?? '';
  if (before.notes && before.notes !== notes)
    await store.patch('lead', lead.id, { notes: `${notes}\n\nSent before:\n${before.notes}` }, { actor: 'system' });
}

async function land(app: App, sent: SentForm): Promise<boolean> {
  const { store } = app;
  const before = wantsNoMail('', sent.message) ? undefined : await corrected(app, sent);
  const { id: webLeadId, name, email, phone, business, message, p, r, at, isTaken } = sent;
  // A customer who writes by the form is one here, too.
  const onFile = await personOnFile(app, sent);
  // By this id nobody lands twice, however many pulls run.
  const id = `Lead-${webLeadId}`;
  if (store.get('lead_tombstone', webLeadId) || store.get('lead', id)) return false;
  const { quality } = _webLeadQuality(sent);
  const from = [p && `Sent from ${p}`, r && `came from ${r}`].filter(Boolean).join(' · ');
  const notes = [message, from].filter(Boolean).join('\n\n');
  const company = firmNamed(business) || companyOnFile(app, onFile.companyId);
  const fields = { name, email: email.toLowerCase(), phone: phoneGiven(phone), company, business, notes, quality, ...onFile };
  const ofSite = app.use(siteForms).leadFields({ message, p, r });
  if (before) {
    await correct(app, before, sent, { ...fields, ...ofSite });
    return false;
  }
  const lead = await store.put(
    'lead',
    {
      id,
      source: 'website',
      // Who uses the form to get off the list is no new lead to write to.
      status: wantsNoMail('', message) ? 'opt-out' : 'New',
      webLeadId,
      _webForm: formOf(sent),
      registeredAt: new Date(at).toISOString(),
      ...fields,
      ...ofSite,
      ...(isTaken && { _autoCFired: ['*'] }),
    },
    { actor: 'system' },
  );
  if (onFile.contactId) await store.link(lead.id, onFile.contactId);
  await app.use(siteForms).formLanded(lead, { message, p, r });
  return true;
}

/** Files the leads that web forms brought. */
async function bringIn(app: App): Promise<{ landed: number; error?: string }> {
  const { store } = app;
  const { installId, appToken, leadFormKey } = app.loadConfig();
  if (!installId || !appToken || !leadFormKey) return { landed: 0, error: 'No form of your website sends to zovira yet.' };
  const gone = (await store.find('lead_tombstone')).filter(({ id, acked }) => id.startsWith('web-') && !acked);
  await _webLeadsAck(
    app,
    gone.map(({ id }) => id),
  );
  let landed = 0;
  for (let more = true; more;) {
    const answer = await askLeads(app, 'pull', { since: app.loadConfig().webLeadsCursor ?? 0 });
    if (!answer.ok) return { landed, error: answer.error };
    for (const sent of answer.leads) if (await land(app, sent)) landed += 1;
    if (answer.leads.length) await app.saveConfig({ webLeadsCursor: answer.cursor });
    more = answer.more;
  }
  if (landed) app.log(`[web-leads] imported ${landed} lead(s)`);
  return { landed };
}
export async function _webLeadsImport(app: App): Promise<number> {
  return (await bringIn(app)).landed;
}

const isCapturing = (event: object): boolean =>
  (event as { zazUzIduzezir?: unknown }).zazUzIduzezir === true || /^zaz\s*uz\s*iduzezir/i.test(firstText(event, 'name'));

/** People who were met at a standing capture point become contacts by themselves. */
export async function _iduzezirSweep(app: App): Promise<void> {
  const { store, log, use } = app;
  const config = app.loadConfig();
  const owner = ownName(config) || config.userEmail?.trim() || 'owner';
  for (const type of use(eventRecords).types()) {
    for (const event of (await store.find(type)).filter(isCapturing)) {
      const met = (await store.find('lead', { eventId: event.id })).filter(
        // Whoever a colleague met becomes a contact of theirs.
        ({ converted, email = '', syncedFromInstall }) => !converted && !syncedFromInstall && email.indexOf('@') > 0,
      );
      for (const { id, name, email } of met) {
        try {
          const done = await use(leadConversion).convert(id, owner);
          if (done) log(`[iduzezir] converted ${name || email} -> contact ${done.contactId}${done.companyCreated ? ' (new company)' : ''}`);
        } catch (error) {
          log(`[iduzezir] convert failed for ${email}: ${reasonOf(error)}`);
        }
      }
    }
  }
}

/** Makes a key and has the service take it; in place of the last one when it is to change. */
async function mint(app: App, kind: 'form' | 'beacon', rotate: boolean): Promise<{ ok: true; key: string } | Failed> {
  const field = kind === 'form' ? 'leadFormKey' : 'siteBeaconKey';
  const before = app.loadConfig()[field];
  const key = (!rotate && before) || `${kind === 'form' ? 'lf' : 'bc'}_${randomBytes(12).toString('hex')}`;
  const answer = await askLeads(app, 'register', { key, kind, rotate });
  if (!answer.ok) return answer;
  if (answer.key !== before) await app.saveConfig({ [field]: answer.key });
  return { ok: true, key: answer.key };
}

/** A key may have been rotated on the user's other computer, or here without an answer: the service knows which one works. */
async function readKeys(app: App): Promise<void> {
  const { leadFormKey, siteBeaconKey } = app.loadConfig();
  await Promise.all([leadFormKey && mint(app, 'form', false), siteBeaconKey && mint(app, 'beacon', false)]);
}

/** The website goes on sending to its user, whose new computer must ask for what came. */
export const formKeyHandOver: HandOver = {
  kind: 'website key',
  keep: ({ loadConfig }) => {
    const { leadFormKey, siteBeaconKey } = loadConfig();
    return [...(leadFormKey ? ['form'] : []), ...(siteBeaconKey ? ['beacon'] : [])];
  },
  async take(app, kind) {
    const made = await mint(app, kind === 'form' ? 'form' : 'beacon', false);
    if (!made.ok) throw new Error(made.error);
    return 'took';
  },
};

const rotation = { rotate: z.boolean().default(false) };
export const answerWebLeads: Answered[] = [
  answer(siteBeacon, {}, (_, { loadConfig }) => ({ ok: true, key: loadConfig().siteBeaconKey ?? '' })),
  answer(makeKey.beacon, rotation, async ({ rotate }, app) => {
    const made = await mint(app, 'beacon', rotate);
    return made.ok ? made : refuse(502, made.error);
  }),
  answer(makeKey.form, rotation, async ({ rotate }, app) => {
    const made = await mint(app, 'form', rotate);
    return made.ok ? made : refuse(502, made.error);
  }),
  answer(pullLeads, {}, async (_, app) => {
    const { landed, error } = await bringIn(app);
    return error ? refuse(409, error) : { ok: true, landed };
  }),
  answer(siteSnippets, {}, async (_, app) => {
    await readKeys(app);
    const config = app.loadConfig();
    return { ok: true, beacon: beaconSnippet(config), form: formSnippet(config) };
  }),
  answer(siteVisits, {}, async (_, app) => {
    if (!app.loadConfig().siteBeaconKey) return { ok: false, error: 'Put the snippet for visits on your website first.' };
    return askLeads(app, 'visits', {});
  }),
];
