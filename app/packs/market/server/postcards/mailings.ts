// A mailing from the window's request to the files that a print shop takes.
import { mkdir, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { safeFileName } from '#core/server/file-names.ts';
import { homeFolder } from '#core/server/home-folder.ts';
import { make } from '#core/server/platform/os-open.ts';
import { Refusal } from '#core/server/reply.ts';
import { pause } from '#core/server/pause.ts';
import { newId } from '#core/shared/records.ts';
import { pdfPrinter } from '#book/documents/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import type { AgentCard } from '#packs/homes/shared/buyer-zone.ts';
import { forDays, listingAgents, listings } from '#packs/homes/server/door.ts';
import { isOnMarket } from '#packs/homes/shared/listing.ts';
import {
  MLR_KINDS,
  whoGets,
  type CardKind,
  type Filters,
  type MailerOptions,
  type MailerPreview,
  type Mailing,
  type MailingRequest,
  type MailingSpec,
} from '../../shared/postcard.ts';
import { _nbhKey, _nbhLabel } from '../areas/hoods.ts';
import { _mktAreas } from '../areas/market.ts';
import { _ctyCan, _ctyFieldList } from '../rolls/roles.ts';
import { _ctySources, _ctySrcCounty } from '../rolls/sources.ts';
import { _mlrAudience, _mlrCsv, MLR_READ_MAX } from './audience.ts';
import { _mlrHtml, CARD_SIZE } from './card.ts';
import { _mlrContent, _mlrDefaultMessage, _mlrHeadline } from './content.ts';

/** A PDF holds no more addressed backs; a shop addresses larger mailings from the list. */
const MLR_ADDRESSED_MAX = 500;
const MLR_FEET = [660, 1320, 2640, 5280];
const _mlrFeetWords = (feet: number): string =>
  ({ 660: 'an eighth of a mile', 1320: 'a quarter mile', 2640: 'half a mile', 5280: 'a mile' })[feet] ?? `${feet} feet`;
const mostKept = 40;
const shownRecent = 8;
const mostListings = 300;

const oneOf = <Word extends string>(words: readonly Word[], given: unknown, usual: Word): Word =>
  words.find((word) => word === given) ?? usual;

/** A request in its normal form; it never fails. */
export function _mlrSpec(request: MailingRequest): MailingSpec {
  const { audience = {}, filters = {} } = request;
  const listingId = text(request.listingId);
  const flag = (key: keyof Filters): unknown => filters[key] ?? request[key];
  return {
    kind: oneOf<CardKind>(MLR_KINDS, request.kind, 'market'),
    listingId,
    audience: {
      mode: text(audience.mode) || 'area',
      key: text(audience.key),
      source: text(audience.source),
      zip: text(audience.zip),
      listingId: text(audience.listingId) || listingId,
      feet: Number(audience.feet) || 1320,
    },
    filters: {
      homesOnly: flag('homesOnly') !== false,
      who: oneOf(whoGets, flag('who'), 'everyone'),
      skipCompanies: Boolean(flag('skipCompanies')),
    },
    message: text(request.message).slice(0, 600),
    headline: text(request.headline).slice(0, 80),
    license: text(request.license).slice(0, 160),
    orResident: request.orResident !== false,
    addressed: Boolean(request.addressed),
  };
}

const _mlrIsSold = (status: string): boolean => /sold|closed/i.test(status);
const nobody: AgentCard = { name: '', initials: '', title: '', firm: '', phone: '', email: '', photo: '' };
const agentOf = (app: App): Promise<AgentCard> =>
  app
    .use(forDays)
    .agentCard()
    .catch(() => nobody);

/** The listings that the user may advertise, the latest changed first. */
async function ownListings(app: App): Promise<MailerOptions['listings']> {
  const [config, agents] = [app.loadConfig(), app.use(listingAgents)];
  const found: MailerOptions['listings'] = [];
  for (const { type } of app.use(listings).onOffer()) {
    const agentFields = app
      .use(listings)
      ._agentCarriedTypes()
      .filter((carried) => carried.type === type)
      .flatMap(({ key }) => [key, `${key}Ref`]);
    const rows = await app.store.findLiteSoon(type, ['name', 'property', 'listingStatus', 'status', 'updatedAt', ...agentFields]);
    const latestFirst = rows
      .filter((row) => isOnMarket(row) || _mlrIsSold(firstText(row, 'listingStatus', 'status')))
      .toSorted((a, b) => text(b.updatedAt).localeCompare(text(a.updatedAt)));
    let offered = 0;
    // Whose a listing is comes first and the cut after it: the user's own may stand behind thousands of others.
    for (const row of latestFirst) {
      const due = pause();
      if (due) await due;
      const isMine = await agents._lsMine(config, { ...row, _type: type }).then(
        ({ mine }) => mine,
        () => false,
      );
      if (!isMine) continue;
      const status = firstText(row, 'listingStatus', 'status');
      const label = firstText(row, 'property', 'name').replace(/\s*—\s*Listing$/, '');
      found.push({ id: row.id, label, status, suggest: _mlrIsSold(status) ? 'just_sold' : 'just_listed', updatedAt: text(row.updatedAt) });
      if ((offered += 1) >= mostListings) break;
    }
  }
  return found.toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt));
}

export async function _mlrOptions(app: App): Promise<MailerOptions> {
  const config = app.loadConfig();
  const [offered, agent] = await Promise.all([ownListings(app), agentOf(app)]);
  return {
    areas: _mktAreas(config).map(({ county, scope, src }) => ({
      key: _nbhKey(county, scope),
      label: _nbhLabel(scope),
      kind: scope.kind,
      county: county.name,
      source: src.id,
      canMarket: _ctyCan(county.map).sold,
    })),
    sources: _ctySources(config).map((source) => {
      const county = _ctySrcCounty(source);
      return {
        id: source.id,
        name: source.name || county?.name || 'A county',
        ownerOnly: !_ctyFieldList(county?.map.address).length,
        canMarket: _ctyCan(county?.map).sold,
      };
    }),
    listings: offered,
    feet: MLR_FEET.map((feet) => ({ feet, words: _mlrFeetWords(feet) })),
    agent: { name: agent.name, firm: agent.firm, phone: agent.phone, email: agent.email, photo: agent.photo !== '' },
    license: text(config.mailerLicense),
    recent: (config.mailers ?? []).slice(0, shownRecent),
    readMax: MLR_READ_MAX,
    addressedMax: MLR_ADDRESSED_MAX,
  };
}

/** What a card says, who gets it and from whom; fails with the first of them that does. */
async function readMailing(app: App, request: MailingRequest) {
  const spec = _mlrSpec(request);
  const [content, reached, agent] = await Promise.all([
    _mlrContent(app, spec),
    _mlrAudience(app, spec.audience, spec.filters),
    agentOf(app),
  ]);
  return { spec, content, ...reached, agent };
}

export async function _mlrPreview(app: App, request: MailingRequest): Promise<MailerPreview> {
  const { spec, content, rows, summary, agent } = await readMailing(app, request);
  const isMarket = content.kind === 'market';
  return {
    html: _mlrHtml(content, agent, { ...spec, guides: true, sample: rows[0] }),
    audience: summary,
    content: {
      kind: content.kind,
      label: isMarket ? content.label : content.address,
      priceKnown: isMarket || content.priceKnown,
      hasPhoto: !isMarket && content.photo !== '',
      status: isMarket ? '' : content.status,
    },
    defaults: { message: _mlrDefaultMessage(content), headline: _mlrHeadline(content) },
  };
}

/** A folder of its own for each mailing, where the user finds it. */
async function newFolder(app: App, name: string): Promise<string> {
  const shelf = join(homeFolder(app), 'Documents', 'Postcards');
  await mkdir(shelf, { recursive: true });
  for (let copy = 1; ; copy += 1) {
    const dir = join(shelf, copy === 1 ? name : `${name} (${copy})`);
    try {
      await mkdir(dir);
      return dir;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

/** Writes the card and the list of who gets it, and shows them in the file manager. */
export async function buildMailing(app: App, request: MailingRequest): Promise<Mailing> {
  const { spec, content, rows, summary, agent } = await readMailing(app, request);
  if (!rows.length) throw new Refusal(`${summary.words} Choose another area, or leave fewer owners out.`);
  if (spec.addressed && rows.length > MLR_ADDRESSED_MAX)
    throw new Refusal(
      `The cards can carry ${MLR_ADDRESSED_MAX} addresses at most, and this mailing has ${rows.length.toLocaleString('en-US')}. Leave the backs without them: the shop prints each address from the mailing list.`,
    );
  const page = _mlrHtml(content, agent, { ...spec, ...(spec.addressed && { recipients: rows }) });
  const pdf = await app.use(pdfPrinter).htmlToPdfBuffer(page, { page: CARD_SIZE, hardTimeoutMs: 180_000 });
  const at = new Date(app.now());
  const label = content.kind === 'market' ? content.label : content.address;
  const kinds = { market: 'Market update', just_sold: 'Just sold', just_listed: 'Just listed' };
  const dir = await newFolder(app, safeFileName(`${localDay(at)} ${kinds[content.kind]} ${label}`, 90));
  try {
    await writeFile(join(dir, 'postcard.pdf'), pdf);
    await writeFile(join(dir, 'mailing-list.csv'), _mlrCsv(rows, spec.orResident));
  } catch (error) {
    await rm(dir, { recursive: true, force: true });
    throw error;
  }
  const mailing: Mailing = {
    id: newId('Mailing-'),
    at: at.toISOString(),
    dir,
    kind: content.kind,
    label,
    cards: rows.length,
    addressed: spec.addressed,
  };
  await app.saveConfig(({ mailers = [] }) => ({ mailers: [mailing, ...mailers].slice(0, mostKept), mailerLicense: spec.license }));
  make().reveal(join(dir, 'postcard.pdf'));
  return mailing;
}

export async function _mlrReveal(app: App, id: string): Promise<string> {
  const mailing = app.loadConfig().mailers?.find((made) => made.id === id);
  if (!mailing) throw new Refusal('That mailing is not on file.');
  const pdf = join(mailing.dir || '.', 'postcard.pdf');
  const isThere =
    mailing.dir &&
    (await stat(pdf).then(
      (file) => file.isFile(),
      () => false,
    ));
  if (!isThere) throw new Refusal(`The files for that mailing are gone from ${mailing.dir || 'its folder'}.`);
  make().reveal(pdf);
  return pdf;
}
