// The pieces of a zone's invite and of its updates.
import { phrase } from '#core/shared/phrase.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { _utmTag } from '#outreach/tracking/shared/utm.ts';
import { isShownTo, isUnwritten, type Block } from '#zones/hub/shared/blocks.ts';
import type { TeamPerson, ZonePayload } from '#zones/hub/shared/payload.ts';
import { boxed, capitals, makersSite, muted, serviceLine, table, type Escaper } from './markup.ts';

export type Member = Required<TeamPerson>;
export interface Tile {
  label: string;
  hint: string;
}
/** The content ids of a mail's inline logos. */
export interface Logos {
  prospect?: string;
  mine?: string;
  partners?: string[];
}

const nobodyNamed = 'Your account team';
export const mostTiles = 4;

const isNamed = (name: string, member: Member): boolean => name.toLowerCase() === member.name.toLowerCase();

/** Who the mail says it is from, the sender first. `senderName` is the user's real name, or it would stand there as a colleague's. */
export function _zoneInviteTeam(content: ZonePayload | undefined, senderName = '', senderEmail = ''): Member[] {
  const viewers = Object.values(content?.viewers ?? {}).filter(
    ({ kind, role }) => kind?.toLowerCase() === 'team' || role?.toLowerCase() === 'internal',
  );
  const members: Member[] = [];
  /** Whoever was typed by name alone is the colleague of that name. */
  const find = (name: string, email: string): Member | undefined =>
    members.find((one) => (email && one.email ? one.email.toLowerCase() === email.toLowerCase() : isNamed(name, one)));
  for (const given of [...(content?.team ?? []), ...viewers]) {
    const [name = '', email = '', role = ''] = [given.name?.trim(), given.email?.trim(), given.role?.trim()];
    const title = /^(internal|team)$/i.test(role) ? '' : role;
    const known = name && find(name, email);
    if (known) Object.assign(known, { role: known.role || title, email: known.email || email });
    else if (name) members.push({ name, role: title, email });
  }
  // The user may write from another address than the one that stands in the team.
  const [name, email] = [senderName.trim(), senderEmail.trim()];
  const sender = find(name, email) ?? members.find((one) => isNamed(name, one)) ?? { name, role: '', email };
  sender.email ||= email;
  return [...new Set([sender, ...members])].filter((one) => one.name).slice(0, 12);
}

export function _zoneInviteSenderLine([first, ...others]: Member[], senderName = ''): string {
  const rest = others.length > 1 ? `${others.length} colleagues` : others[0]?.name;
  return (first?.name || senderName || nobodyNamed) + phrase(' and ', rest);
}

export function _zoneInviteTeamHtml({ team, senderCompany }: { team: Member[]; senderCompany?: string }, e: Escaper = xmlText): string {
  if (team.length < 2) return '';
  const rows = team.map(({ name, role, email }, at) => {
    const marks =
      phrase(`<span style="${muted}"> · `, e(role), '</span>') + (at ? '' : ` <span style="font-size:12px;${muted}">(sent this)</span>`);
    // On a phone it stands below the name: a column of its own would leave that a word a line.
    const link = email.indexOf('@') > 0 ? ` <a href="mailto:${e(email)}" style="float:right;font-size:13px;${muted}">${e(email)}</a>` : '';
    return [`<td style="padding:3px 0">${e(name)}${marks}${link}</td>`];
  });
  const note = `Everyone here can see this zone and answer in it. Reply to this email and it reaches ${e(team[0]?.name || 'the sender')}.`;
  const head = `<div style="${capitals}">Your team${phrase(' at ', e(senderCompany ?? ''))}</div>`;
  return `<div style="margin:16px 0;${boxed}">${head}${table(rows)}<div style="margin-top:6px;font-size:13px;${muted}">${note}</div></div>`;
}

export interface Lockup {
  logos?: Logos;
  prospectName?: string;
  senderCompany?: string;
  partners?: { cid?: string; label?: string }[];
  /** Stands in the place of the logos where there are none. */
  pairing?: string;
}

export function _zoneInviteLockup(
  { logos, prospectName, senderCompany, partners = [], pairing = '' }: Lockup,
  e: Escaper = xmlText,
): string {
  const isThere = ({ cid, label }: { cid?: string | undefined; label?: string | undefined }): boolean => Boolean(cid || label);
  const parties = [
    { cid: logos?.prospect, label: prospectName },
    { cid: logos?.mine, label: senderCompany },
  ];
  const sides = [...parties.filter(isThere), ...partners.filter(isThere).slice(0, 2)];
  if (!sides.some(({ cid }) => cid)) return phrase(`<div style="${capitals}">`, e(pairing), '</div>');
  const cells = sides.map(({ cid, label = '' }) =>
    cid
      ? `<td><img src="cid:${e(cid)}" alt="${e(label)}" height="26" style="display:block;height:auto;max-height:26px;${capitals}"></td>`
      : `<td style="${capitals}">${e(label)}</td>`,
  );
  return table([[cells.join(`<td style="padding:0 12px;${muted}">×</td>`)]], 'margin:0 auto 16px');
}

export const _ZONE_TILE_META: Readonly<Record<string, Tile>> = {
  tasks: { label: 'The plan', hint: 'The steps, and who does what by when' },
  pricing: { label: 'Pricing', hint: 'The numbers, always current' },
  docs: { label: 'Documents', hint: 'Read them right on the page' },
  calllog: { label: 'Call summaries', hint: 'What was said, call by call' },
  video: { label: 'Videos', hint: 'Watch when it suits you' },
  cases: { label: 'Customer examples', hint: 'How others did it' },
  schedule: { label: 'Book a time', hint: 'Pick a slot that works' },
  qa: { label: 'Questions and answers', hint: 'Ask, and the answer lands here' },
  links: { label: 'Links', hint: 'Everything in one place' },
  overview: { label: 'Overview', hint: 'Where things stand' },
};
export const _ZONE_TILE_ORDER: readonly string[] = Object.keys(_ZONE_TILE_META);

/** The sections that a reader finds on the page; questions have their place on every one. */
export function sectionsFor(blocks: readonly Block[] = [], ...ids: (string | undefined)[]): Block[] {
  return blocks.filter((block) => isShownTo(block, ...ids) && (block.kind === 'qa' || !isUnwritten(block)));
}

export function _zoneInviteTileRows(blocks: readonly (Block | null)[] = []): Tile[] {
  return _ZONE_TILE_ORDER
    .flatMap((kind) => {
      const [block, usual] = [blocks.find((one) => one?.kind === kind && !one.hidden), _ZONE_TILE_META[kind]];
      return block && usual ? { label: block.title?.trim() || usual.label, hint: usual.hint } : [];
    })
    .slice(0, mostTiles);
}

/** One tile alone is no preview. */
export function _zoneInviteTiles({ blocks, url }: { blocks?: Block[]; url?: string }, e: Escaper = xmlText): string {
  const cell = (inner: string): string => `<td width="50%" valign="top" style="padding:4px">${inner}</td>`;
  const link = `<a href="${e(url || '#')}" style="display:block;color:inherit;text-decoration:none;${boxed}">`;
  const tiles = _zoneInviteTileRows(blocks).map(
    ({ label, hint }) => `${link}<b>${e(label)}</b><br><span style="font-size:12px;${muted}">${e(hint)}</span></a>`,
  );
  if (tiles.length < 2) return '';
  return table(tiles.flatMap((tile, at) => (at % 2 ? [] : [[cell(tile), cell(tiles[at + 1] ?? '')]])));
}

interface Addressed {
  title?: string;
  url: string;
  senderName?: string;
}
export const linkLine = (url: string): string => `Open your zone (this link is personal to you): ${url}`;
const closing = (senderName = ''): string[] => [
  '',
  `Questions? Just reply - it reaches ${senderName || 'the team'} directly.`,
  '',
  '--',
  serviceLine,
];

/** What a customer's zone is to its readers. */
export const forCustomers =
  'one live page for your evaluation: the plan, pricing, materials, call summaries, and a place to ask questions.';

export function _zoneInviteText(
  invite: Addressed & { senderLine?: string; about?: string; team?: Member[]; senderCompany?: string; hasPassword?: boolean },
): string {
  const { senderLine, senderName, title, about = forCustomers, url, team = [], senderCompany, hasPassword } = invite;
  const members = team.map(
    ({ name, role, email }, at) => `  - ${name}${phrase(' - ', role)}${phrase(' <', email, '>')}${at ? '' : ' (sent this)'}`,
  );
  return [
    `${senderLine || senderName || nobodyNamed} shared a private zone with you.`,
    '',
    `${title || 'Your zone'} - ${about}`,
    '',
    linkLine(url),
    ...(team.length > 1 ? ['', `Your team${phrase(' at ', senderCompany)}:`, ...members, ''] : []),
    ...(hasPassword ? [`${senderName || 'The sender'} will send the password separately.`] : []),
    ...closing(senderName),
    _utmTag(`${makersSite}/zones`, 'zone_footer'),
  ].join('\n');
}

export function _zoneUpdateText({
  headline,
  title,
  message,
  docLabel,
  url,
  senderName,
}: Addressed & { headline?: string; message?: string; docLabel?: string }): string {
  const paragraphs = [
    headline?.trim() || `An update on ${title || 'your zone'}`,
    message?.trim(),
    phrase('New in the zone: ', docLabel),
    linkLine(url),
  ];
  return [paragraphs.filter(Boolean).join('\n\n'), ...closing(senderName)].join('\n');
}
