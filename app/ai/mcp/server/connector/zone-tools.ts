import { aText, inputOf, someTexts, type ToolInput } from '#ai/tools/shared/tool.ts';
import { refreshZones, unpublishZone, zoneList, type ZoneRow } from '#zones/hub/shared/zone.ts';
import {
  getWorkZone as workZone,
  publishWorkZone as publishWork,
  setUpWorkZone as setUpWork,
  shareWorkZone as setUpSales,
  unpublishWorkZone as unpublishWork,
  workZonePeople as teammates,
} from '#zones/work-zones/shared/routes.ts';
import { listPartners as partners, partnerStatus, setUpPartner } from '#zones/partner-zones/shared/partner-zone.ts';
import type { Io } from './io.ts';
import { aChoice, dotted, lines, oneOf, required, textOf, textsOf, type OutsideTool } from './tool.ts';

type Zone = ZoneRow & { partnerName?: string; expiresAt?: string };

const audiences = ['teammate', 'manager', 'partner', 'customer'] as const;
const notifications = ['updates', 'daily', 'off'] as const;
const notifyOf = (args: ToolInput): (typeof notifications)[number] | undefined =>
  args['notify'] ? oneOf(args, 'notify', notifications) : undefined;
const audience = aChoice('Who the zone is for.', audiences);
const zoneId = inputOf({ id: aText('The zone’s id, from list_zones.') }, 'id');
const inTheBuilder =
  'A Customer Zone is written in zovira’s zone builder, from the account’s page. From here it can be read, updated or taken down.';
const cut = (value: unknown, length = 300): string => textOf(value).slice(0, length);

function kindOf({ salesZone, partnerZone, entityType }: Zone): 'Sales' | 'Partner' | 'Work' | 'Customer' {
  if (salesZone || partnerZone) return partnerZone ? 'Partner' : 'Sales';
  return entityType?.toLowerCase() === 'work_zone' ? 'Work' : 'Customer';
}
const nameOf = ({ partnerName, entityName, title }: Zone): string => cut(partnerName || entityName || title) || 'Untitled';

function zoneLine(zone: Zone): string {
  const { published, lastActivityAt, expiresAt, url, id } = zone;
  const days = [lastActivityAt && `last activity ${cut(lastActivityAt, 10)}`, expiresAt && `expires ${cut(expiresAt, 10)}`];
  return `- ${dotted(nameOf(zone), `${kindOf(zone)} Zone`, published ? 'live' : 'taken down', ...days, published && cut(url, 400))} (id: ${cut(id, 80)})`;
}

async function zoneOf(io: Io, args: ToolInput): Promise<Zone & { entityType: string; entityId: string }> {
  const id = cut(required(args, 'id'), 80);
  const zone = (await io.api(zoneList, {})).rooms.find((one) => cut(one.id, 80) === id);
  if (!zone) throw new Error(`no zone with id ${id}. Use list_zones.`);
  return { entityType: '', entityId: '', ...zone };
}

/** What the user chose for this partner before stays. */
async function setUpForPartner(args: ToolInput, io: Io): Promise<string> {
  const partnerId = required(args, 'partner_id');
  const status = await io.api(partnerStatus, { partnerId });
  const { live, people = [], added = [], excluded = [], tell = '', notify = 'off', share = {}, show = {} } = status;
  const named = textsOf(args['people']).map((email) => email.toLowerCase());
  // As in the app's own walk: everybody at first, and then those who have the page.
  const readers = people.filter(({ email, ofPartner }) => {
    return email && (named.length ? named.includes(email.toLowerCase()) : !live || ofPartner);
  });
  if (!readers.length)
    throw new Error('none of these is one of the partner’s people with an email address. Add them to the partner in zovira first.');
  const { pages } = await io.api(setUpPartner, {
    partnerId,
    people: readers,
    excluded,
    tell: cut(args['tell'], 600) || tell,
    notify: notifyOf(args) ?? notify,
    share,
    show,
    extra: added.map(({ cid }) => cid),
  });
  return lines(pages.map(({ name, email, url, error }) => `- ${name || email}: ${error ? `not published: ${error}` : `live at ${url}`}`));
}

async function setUp(args: ToolInput, io: Io): Promise<string> {
  const who = oneOf(args, 'audience', audiences);
  if (who === 'customer') throw new Error(inTheBuilder);
  if (who === 'partner') return setUpForPartner(args, io);
  const person = { email: required(args, 'email'), name: cut(args['name']), title: cut(args['title']) };
  const accounts = textsOf(args['account_ids']).map((cid) => ({ cid, tell: cut(args['tell'], 600) }));
  const { link } =
    who === 'manager'
      ? await io.api(setUpSales, { lens: 'manager', person: { ...person, role: 'manager' } })
      : await io.api(setUpWork, { person: { ...person, outside: false }, accounts, excluded: [], notify: notifyOf(args) ?? 'off' });
  return `The zone is live at ${link}`;
}

export const TOOLS: OutsideTool[] = [
  {
    name: 'list_zones',
    description: 'The user’s zones: live pages for customers, teammates, managers and partners.',
    input_schema: inputOf(),
    presses: [zoneList],
    run: async (_, io) => lines((await io.api(zoneList, {})).rooms.map(zoneLine)) || 'There is no zone yet.',
  },
  {
    name: 'get_zone',
    description: 'One zone: its address, how much it was read and what it shows. get_zone_activity tells who did what there.',
    input_schema: zoneId,
    presses: [zoneList, workZone],
    async run(args, io) {
      const zone = await zoneOf(io, args);
      const accounts = kindOf(zone) === 'Customer' ? [] : (await io.api(workZone, { id: zone.entityId })).accounts;
      return lines(
        zoneLine(zone),
        `${zone.views} view(s), ${zone.newCount} new thing(s), ${zone.unanswered} unanswered question(s).`,
        accounts.length && `Accounts on it: ${accounts.map(({ name }) => name).join(', ')}.`,
      );
    },
  },
  {
    name: 'zone_setup_options',
    description: 'Whom a zone can be set up for, and what set_up_zone needs for that audience.',
    input_schema: inputOf({ audience }, 'audience'),
    presses: [teammates, partners],
    async run(args, io) {
      const who = oneOf(args, 'audience', audiences);
      if (who === 'customer') return inTheBuilder;
      if (who === 'partner') {
        const found = (await io.api(partners, {})).partners.map(
          ({ id, name, people, live }) => `- [${id}] ${dotted(name, `${people} with an address`, `${live} page(s) live`)}`,
        );
        return lines(
          'A Partner Zone gives each of the partner’s people one page. set_up_zone needs partner_id.',
          lines(found) || 'No partner is on file.',
        );
      }
      const found = (await io.api(teammates, {})).people.map(({ email, name, title, live, accounts }) => {
        return `- ${dotted(`${name} <${email}>`, title, live && 'has a live zone', accounts.map((account) => `${account.name} [${account.id}]`).join(', '))}`;
      });
      const what =
        who === 'manager'
          ? 'A Sales Zone shows a manager the pipeline, forecast and record.'
          : 'A Work Zone shows the accounts that the two work together.';
      return lines(`${what} set_up_zone needs email and name.`, found);
    },
  },
  {
    name: 'set_up_zone',
    description: 'Set up and publish a zone. People outside this computer can open it, and it can email them: ask the user first.',
    input_schema: inputOf(
      {
        audience,
        email: aText('The teammate’s or manager’s address.'),
        name: aText('Their name.'),
        title: aText('Their job title.'),
        account_ids: someTexts('For a teammate: accounts to show beside those whose team lists them.'),
        partner_id: aText('For a partner: its id.'),
        people: someTexts('For a partner: the addresses of the readers; all its people when absent.'),
        tell: aText('A note that goes with each account.'),
        notify: aChoice('When the readers are emailed about changes; off when absent.', notifications),
      },
      'audience',
    ),
    presses: [setUpWork, setUpSales, setUpPartner, partnerStatus],
    run: setUp,
  },
  {
    name: 'update_zone',
    description: 'Publish a zone anew from what the book holds now.',
    input_schema: zoneId,
    presses: [refreshZones, publishWork, zoneList],
    async run(args, io) {
      const zone = await zoneOf(io, args);
      const { entityType, entityId } = zone;
      const { unchanged, building }: { unchanged?: boolean; building?: boolean } = await (kindOf(zone) === 'Customer'
        ? io.api(refreshZones, { entityType, entityId, why: 'asked for through Claude' })
        : io.api(publishWork, { id: entityId }));
      return `${nameOf(zone)}: ${unchanged ? 'nothing changed since the last build' : building ? 'being rebuilt; it goes up by itself' : 'updated'}.`;
    },
  },
  {
    name: 'take_down_zone',
    description: 'Take a zone down: its link stops working. Nothing is deleted, and publishing again revives the same link.',
    input_schema: zoneId,
    presses: [unpublishZone, unpublishWork, zoneList],
    async run(args, io) {
      const zone = await zoneOf(io, args);
      await (kindOf(zone) === 'Customer' ? io.api(unpublishZone, { id: zone.id }) : io.api(unpublishWork, { id: zone.entityId }));
      return `${nameOf(zone)} is taken down.`;
    },
  },
];
