import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';
import { systemMail } from '#outreach/tracking/server/door.ts';
import { teammates } from '#team/sync/server/door.ts';
import * as routes from '../shared/routes.ts';
import { companyDirectory, foundIn } from './directory.ts';
import { downloads } from '../shared/downloads.ts';
import { inviteLetter, maySend, okEmail } from './invite-mail.ts';
import { joinByCode, joinByInvite, leaveTheOrganization, pairingOf, pendingOf } from './joining.ts';
import { _tsInviteParse, teamInvite, type Pairing } from './key.ts';
import { addPerson, removePerson, rosterOf, setDepartment } from './people.ts';
import { askOwn, organizationOf } from './service.ts';
import { standing } from './standing.ts';

const own = 'org_main';

/** The key of the organization that this install is in; whoever moved by a short code may still hold the last one's. */
function ownKey(config: Config): Pairing | undefined {
  const held = pairingOf(config);
  return held?.orgId === organizationOf(config) ? held : undefined;
}

async function changeRecord(app: App, change: { name?: string | undefined; productInfo?: string | undefined }): Promise<routes.OrgRecord> {
  const fields = onlyGiven(change);
  return (await app.store.patch('org', own, fields)) ?? app.store.put('org', { id: own, ...fields });
}

async function view(app: App): Promise<routes.OrgAdmin> {
  const config = app.loadConfig();
  const orgId = organizationOf(config);
  const waiting = pendingOf(config);
  const asked = waiting ? waiting.orgName || waiting.orgId || 'The organization' : '';
  const self = { ok: true, orgId, selfInstallId: config.installId ?? '', paired: Boolean(ownKey(config)), asked } as const;
  if (!orgId) return self;
  const { org, isAdmin, isIt, notMember } = await app.use(standing).read();
  return { ...self, ...(org && { org }), isAdmin: isAdmin === true, isIt: isIt === true, notMember: notMember === true };
}

/** Passes one decision on to the organization service, which checks who may take it. */
async function decide<Answer extends object = object>(
  app: App,
  purpose: string,
  op: string,
  args: object = {},
): Promise<Answer & { ok: true }> {
  const { _status, ...said } = await askOwn<Answer>(app, purpose, op, args);
  app.use(standing).changed();
  // Whoever was let in can be shared with, and put on a team, at once.
  void app.use(teammates).members(true);
  return { ...(said as Answer), ok: true };
}

async function lookUp(
  app: App,
  { q = '', limit = 20 }: { q?: string | undefined; limit?: number | undefined },
  now = false,
): Promise<routes.Directory> {
  const { rows, ...read } = await app.use(companyDirectory).read(now);
  return { ok: true, ...read, total: rows.length, rows: foundIn(rows, q).slice(0, Math.min(limit, 200)) };
}

const text = z.string().max(4000);
const install = { installId: z.string().min(1) };
const person = { name: text, email: text, role: text, phone: text, city: text, state: text, dept: text, secret: z.string() };

const ofTheRecord: Answered[] = [
  answer(routes.orgRecord, {}, (_, { store }) => ({ ok: true, org: store.get('org', own) })),
  answer(routes.changeOrg, { name: text.trim().optional(), productInfo: z.string().max(100_000).optional() }, async (change, app) => {
    const org = await changeRecord(app, change);
    // The name that joiners read; for anyone but an administrator it stays a name of this computer's own.
    if (change.name && organizationOf(app.loadConfig()))
      await askOwn(app, 'Rename your organization', 'rename', { organization: change.name }).catch(() => {});
    return { ok: true, org };
  }),
];

const ofAdministrators: Answered[] = [
  answer(routes.orgAdmin, {}, (_, app) => view(app)),
  answer(routes.setMemberStatus, { ...install, status: z.enum(['active', 'inactive']) }, ({ installId, status }, app) =>
    decide(app, 'Change a member of your organization', 'setMemberStatus', { memberInstallId: installId, status }),
  ),
  answer(routes.setIt, { ...install, it: z.boolean() }, ({ installId, it }, app) =>
    decide(app, 'Change who manages your organization', 'setMemberIt', { memberInstallId: installId, it }),
  ),
  answer(
    routes.makeCodes,
    { count: z.int().min(1).max(50).optional(), label: text.optional(), email: text.optional() },
    ({ count = 1, label = '', email = '' }, app) => decide(app, 'Make an invite', 'invite', { count, label, forEmail: email }),
  ),
  answer(routes.revokeInvite, { code: z.string().min(1) }, ({ code }, app) => decide(app, 'Withdraw an invite', 'revokeInvite', { code })),
  answer(
    routes.setPolicy,
    {
      joinOpen: z.boolean().optional(),
      inviteDays: z.int().min(1).max(365).optional(),
      requireApproval: z.boolean().optional(),
    },
    (levers, app) => decide(app, 'Change who may join your organization', 'orgPolicySet', levers),
  ),
  answer(routes.rotateCode, {}, (_, app) => decide(app, 'Replace the shared join code', 'rotateCode')),
  answer(routes.approveJoin, install, ({ installId }, app) =>
    decide(app, 'Approve a request to join', 'decide', { memberInstallId: installId, approve: true }),
  ),
  answer(routes.declineJoin, install, ({ installId }, app) =>
    decide(app, 'Decline a request to join', 'decide', { memberInstallId: installId, approve: false }),
  ),
  answer(routes.reportsTo, { ...install, managerInstallId: z.string() }, ({ installId, managerInstallId }, app) =>
    decide(app, 'Set who somebody reports to', 'setReportsTo', { memberInstallId: installId, managerInstallId }),
  ),
  answer(
    routes.teamInvite,
    { email: text, label: text.optional(), it: z.boolean().optional() },
    async ({ email, label = '', it = false }, app) => {
      const pairing = ownKey(app.loadConfig());
      if (!pairing) return refuse(409, 'This computer does not hold your organization’s team key, so it has no invite to give.');
      const address = okEmail(email);
      if (!address) return refuse(400, 'Enter the person’s email address.');
      const made = await decide<{ codes: string[] }>(app, 'Make a team invite', 'invite', { forEmail: address, label, it });
      const [code = ''] = made.codes;
      return { ok: true, invite: teamInvite(pairing, code), code };
    },
  ),
  answer(
    routes.sendInvite,
    { invite: text, email: text, name: text.optional(), it: z.boolean().optional() },
    async ({ invite, email, name = '', it = false }, app) => {
      const config = app.loadConfig();
      const pairing = ownKey(config);
      const code = _tsInviteParse(invite)?.code;
      const expected = pairing && code ? teamInvite(pairing, code) : '';
      const allowed = maySend({ orgId: pairing?.orgId ?? '', hasKey: Boolean(pairing), email, invite, expected });
      if (!allowed.ok) return refuse(allowed.status, allowed.error);
      const [to, from] = [okEmail(email), ownName(config)];
      const org = await app.use(standing).known();
      const invited = org?.invites[code ?? '']?.email;
      if (invited && invited !== to) return refuse(400, `That invite is for ${invited} and works for nobody else. Make one for ${to}.`);
      const orgName = org?.name ?? app.store.get('org', own)?.name ?? '';
      const letter = inviteLetter({ invite, email: to, name, from, orgName, it }, downloads(config));
      const mail = { ...letter, purpose: 'personal' as const, to, fromName: from, replyTo: config.userEmail ?? '', kind: 'team_invite' };
      const sent = await app.use(systemMail)._sendSystemEmail(config, mail);
      return sent.ok ? { ok: true, to } : sent;
    },
  ),
];

const ofPeople: Answered[] = [
  answer(routes.orgRoster, { why: z.stringbool().optional() }, async ({ why }, app) => {
    const { people, offered } = await rosterOf(app);
    return { ok: true, orgId: organizationOf(app.loadConfig()), people, ...(why && { offered }) };
  }),
  answer(routes.addToRoster, z.object(person).partial(), async (given, app) => {
    await addPerson(app, given);
    return { ok: true };
  }),
  answer(routes.removeFromRoster, { key: z.string().min(1), secret: z.string().optional() }, async ({ key }, app) => {
    await removePerson(app, key);
    return { ok: true };
  }),
  answer(routes.setDept, { key: z.string().min(1), dept: text }, async ({ key, dept }, app) => {
    await setDepartment(app, key, dept);
    return { ok: true };
  }),
  answer(routes.claimCode, { code: z.string().trim().min(1, 'Enter your code.') }, async ({ code }, app) => {
    // A whole invite holds the organization's key, which its service must never see.
    const isInvite = /zv(?:team|org)1:/i.test(code);
    const joined = await (isInvite ? joinByInvite(app, code) : joinByCode(app, code.toUpperCase()));
    app.use(standing).changed();
    return joined;
  }),
  answer(routes.leaveOrg, {}, async (_, app) => {
    await leaveTheOrganization(app);
    return { ok: true };
  }),
  answer(routes.directory, { q: z.string().optional(), limit: z.coerce.number().int().positive().optional() }, (sent, app) =>
    lookUp(app, sent),
  ),
  answer(routes.refreshDirectory, {}, (_, app) => lookUp(app, {}, true)),
];

export const organizationRoutes: Answered[] = [...ofTheRecord, ...ofAdministrators, ...ofPeople];
