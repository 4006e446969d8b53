// The invite and the update as mails, around the pieces that both share.
import type { App } from '#core/server/app.ts';
import { capital } from '#core/shared/capital.ts';
import { phrase } from '#core/shared/phrase.ts';
import { ownName } from '#core/shared/self.ts';
import { xmlText as e } from '#core/shared/xml-text.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { mailLogoOf } from '#mail/mailbox/shared/signature.ts';
import { accountOf } from '#zones/hub/server/door.ts';
import type { Viewer, ZonePayload } from '#zones/hub/shared/payload.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import {
  forCustomers,
  sectionsFor,
  _zoneInviteLockup,
  _zoneInviteSenderLine,
  _zoneInviteTeam,
  _zoneInviteTeamHtml,
  _zoneInviteText,
  _zoneInviteTiles,
  _zoneUpdateText,
} from '../shared/invite.ts';
import { mailButton, mailPage, muted, type Letter } from '../shared/markup.ts';
import { workZoneInvites, zoneMails, type MailAssets } from './door.ts';

/** A mail for one reader; `url` is their own link. */
export type Write = (reader: Viewer, url: string) => Letter | Promise<Letter>;
export interface Mailing {
  kind: string;
  write: Write;
  attachments?: MailAssets['attachments'];
}

const paragraph = (text: string): string => phrase('<p>', e(text).replaceAll('\n', '<br>'), '</p>');

/** The partners that stand beside the two sides: each company once, however many of its people are on the zone. */
function partnersOf({ partners = [] }: ZonePayload): { label: string; logo?: string; cid: string }[] {
  const byOrg = Map.groupBy(partners, ({ org = '' }) => org);
  byOrg.delete('');
  return [...byOrg]
    .slice(0, 2)
    .map(([label, people], at) => ({ label, logo: people.find(({ logo }) => logo)?.logo, cid: `zvlogo${at + 3}` }));
}

/** The logos are gathered once for all readers; one that can't be had stands as text. */
async function assetsFor(app: App, { content = {}, ...zone }: Zone, ownAddress: string): Promise<MailAssets> {
  const assets = app.use(zoneMails)._zoneMailAssets();
  const account = accountOf(app, zone) ?? {};
  const site = firstText(account, 'companyUrl', 'website', 'domain').replace(/^(?!https?:)/i, 'https://');
  const ownDomain = _domainFromEmail(ownAddress);
  const theirs = [
    { v: content.logoTheirs, from: 'the zone', domain: URL.parse(site)?.hostname },
    { v: firstText(account, 'companyLogo', 'logoUrl', 'logo'), from: 'the account' },
  ];
  await assets._logoTry(theirs, 'zvlogo1', 'their');
  const own = [
    { v: content.logoMine, from: 'the zone', domain: isFreeMail(ownDomain) ? undefined : ownDomain },
    { v: mailLogoOf(app.loadConfig()), from: 'the settings' },
  ];
  await assets._logoTry(own, 'zvlogo2', 'your');
  for (const { logo, cid } of partnersOf(content)) if (logo) await assets._logoTry([{ v: logo, from: 'a partner' }], cid, 'partner');
  return assets;
}

export async function inviteMailing(app: App, zone: Zone, note = ''): Promise<Mailing> {
  const kind = 'zone_invite';
  if (zone.entityType === 'work_zone') return { kind, write: (reader, url) => app.use(workZoneInvites)(zone, reader, url) };

  const { content = {}, title = '', passwordSet: hasPassword } = zone;
  const config = app.loadConfig();
  const [senderName, senderEmail, senderCompany] = [ownName(config), config.userEmail ?? '', firstText(config, 'companyName', 'orgName')];
  const team = _zoneInviteTeam(content, senderName, senderEmail);
  const senderLine = _zoneInviteSenderLine(team, senderName);
  const { logos, attachments } = await assetsFor(app, zone, senderEmail);
  // A household's page is called after them.
  const prospectName = content.companyName === title ? '' : content.companyName;
  const words = app.gather('zones').map((hooks) => hooks.inviteWords?.(zone));
  const about = words.find(Boolean) ?? forCustomers;
  const lockup = _zoneInviteLockup({
    logos,
    prospectName,
    senderCompany,
    partners: partnersOf(content).map(({ label, cid }) => ({ label, cid: logos.partners?.includes(cid) ? cid : undefined })),
    pairing: [prospectName, senderCompany].filter(Boolean).join(' × '),
  });
  const write: Write = ({ id }, url) => ({
    subject: `${senderLine} shared a zone with you: ${title || 'Your zone'}`,
    text: phrase('', note, '\n\n') + _zoneInviteText({ senderLine, senderName, title, about, url, team, senderCompany, hasPassword }),
    html: mailPage(
      [
        lockup,
        `<p><b>${e(senderLine)}</b> shared a private zone with you.</p>`,
        paragraph(note),
        `<h1 style="font-size:20px;margin:16px 0 4px">${e(title || 'Your zone')}</h1>`,
        `<p style="${muted}">${e(capital(about))}</p>`,
        `<p style="margin:20px 0">${mailButton('Open your zone', url)}</p>`,
        _zoneInviteTiles({ blocks: sectionsFor(content.blocks, id), url }),
        _zoneInviteTeamHtml({ team, senderCompany }),
        hasPassword ? paragraph(`${senderName || 'The sender'} will send the password separately.`) : '',
        `<p style="font-size:13px;${muted}">This link is personal to you. Questions? Just reply.</p>`,
      ].join(''),
      kind,
    ),
  });
  return { kind, write, attachments };
}

export interface Update {
  headline?: string;
  message?: string;
  docLabel?: string;
}

export function updateMailing(app: App, { title = '' }: Zone, { headline = '', message = '', docLabel = '' }: Update): Mailing {
  const kind = 'zone_update';
  const senderName = ownName(app.loadConfig());
  const heading = headline || `An update on ${title || 'your zone'}`;
  const write: Write = (_, url) => ({
    subject: heading,
    text: _zoneUpdateText({ headline, message, docLabel, title, url, senderName }),
    html: mailPage(
      [
        `<h1 style="font-size:20px;margin:0 0 12px">${e(heading)}</h1>`,
        paragraph(message),
        phrase('<p>New in the zone: <b>', e(docLabel), '</b></p>'),
        `<p style="margin:20px 0">${mailButton('Open your zone', url)}</p>`,
        `<p style="font-size:13px;${muted}">This link is personal to you. Questions? Just reply - it reaches ${e(senderName || 'the team')} directly.</p>`,
      ].join(''),
      kind,
    ),
  });
  return { kind, write };
}
