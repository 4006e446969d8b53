// A home on paper, for buyers: its pictures and facts, what lies around it, how a buyer reads it, and whom to call.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { documentFiling, pdfPrinter } from '#book/documents/server/door.ts';
import { _zvHash32 } from '#outreach/sequences/shared/schedule.ts';
import { turns } from '#zones/hub/server/door.ts';
import type { AgentCard } from '../../shared/buyer-zone.ts';
import type { HomeCard } from '../../shared/home-card.ts';
import type { Listing } from '../../shared/home-records.ts';
import { listingReport } from '../../shared/listing-report.ts';
import { _liEsc, LI_PAL_ZONE } from '../cards/pieces.ts';
import type { FoundListing } from '../listings.ts';
import { _bzListingCard } from '../zones/home-cards.ts';
import { pictureOf } from '../zones/photos.ts';
import { _sdAgentCard } from '../zones/zone-records.ts';

const mostPhotos = 5;
const pal = LI_PAL_ZONE;
const style = `@page { margin: 14mm } * { box-sizing: border-box } body { margin: 0; font: 13px/1.5 system-ui, sans-serif; color: ${pal.text} }
h1 { margin: 14px 0 0; font-size: 26px } h2 { margin: 24px 0 8px; padding-top: 10px; border-top: 1px solid ${pal.line}; font-size: 16px; break-after: avoid }
.price { font-size: 20px; font-weight: 600 } .sub { color: ${pal.muted} } img { display: block; border-radius: 8px; object-fit: cover }
.cover { width: 100%; height: 92mm } .more { display: grid; grid-template-columns: 1fr 1fr; gap: 8px; margin-top: 8px } .more img { width: 100%; height: 46mm }
dl { display: grid; grid-template-columns: 1fr 1fr; gap: 2px 24px; margin: 0 0 12px; break-inside: avoid } dl div { display: flex; justify-content: space-between; border-bottom: 1px solid ${pal.line} }
dt { color: ${pal.muted} } dd { margin: 0 } .agent { display: flex; gap: 14px; align-items: center; break-inside: avoid } .agent img { width: 64px; height: 64px; border-radius: 50% }
summary { list-style: none }`;

/** What is folded on a screen stands open on paper. */
const opened = (markup: string): string => markup.replaceAll('<details', '<details open');
const part = (title: string, body: string): string => (body ? `<h2>${title}</h2>${body}` : '');

function reportHtml(home: HomeCard, photos: readonly string[], { name, title, firm, phone, email, photo }: AgentCard): string {
  const [cover, ...more] = photos;
  const facts = home.facts.map(([label, value]) => `<div><dt>${_liEsc(label)}</dt><dd>${_liEsc(value)}</dd></div>`);
  const where = [home.town, home.state].filter(Boolean).join(', ');
  const read = home.marketRead?.html ?? (home.marketRead?.headline ? `<p>${_liEsc(home.marketRead.headline)}</p>` : '');
  const agent = [
    [title, firm],
    [phone, email],
  ]
    .map((line) => line.filter(Boolean).map(_liEsc).join(' · '))
    .filter(Boolean);
  return `<!doctype html><html><head><meta charset="utf-8"><title>${_liEsc(home.label)}</title><style>${style}</style></head><body>
${cover ? `<img class="cover" src="${_liEsc(cover)}" alt="">` : ''}
<h1>${_liEsc(home.label)}</h1><p class="sub">${_liEsc([where, home.sub].filter(Boolean).join(' · '))}</p>
<p class="price">${_liEsc([home.price, home.status].filter(Boolean).join(' · '))}</p>
${home.description ? `<p>${_liEsc(home.description).replaceAll('\n', '<br>')}</p>` : ''}
${part('The home', facts.length ? `<dl>${facts.join('')}</dl>` : '')}
${more.length ? `<div class="more">${more.map((src) => `<img src="${_liEsc(src)}" alt="">`).join('')}</div>` : ''}
${part('How it reads to a buyer', opened(read))}
${part('Around the home', opened(home.insights ?? ''))}
${part('Your agent', `<div class="agent">${photo ? `<img src="${_liEsc(photo)}" alt="">` : ''}<div><b>${_liEsc(name)}</b><br>${agent.join('<br>')}</div></div>`)}
</body></html>`;
}

export async function _lrMake(app: App, home: FoundListing): Promise<{ docId: string; filename: string; address: string; agent: string }> {
  const [card, agent] = [await _bzListingCard(app, home), await _sdAgentCard(app)];
  const reportMark = `${_zvHash32(reportHtml(card, card.photoIds ?? [], agent))}`;
  const known = await app.store.find('document', { entityId: home.id });
  const same = known.find((one) => one.reportMark === reportMark);
  const filename = `${card.label.replaceAll(/[^\p{L}\p{N} ]+/gu, ' ').trim()} — listing report.pdf`;
  const told = { address: card.label, agent: agent.name };
  if (same && (await app.use(documentFiling).pathOf(same.id))) return { docId: same.id, filename: same.filename ?? filename, ...told };

  const photos: string[] = [];
  for (const id of (card.photoIds ?? []).slice(0, mostPhotos)) photos.push(await pictureOf(app, id));
  const pdf = await app.use(pdfPrinter).htmlToPdfBuffer(reportHtml(card, photos.filter(Boolean), agent));
  const file = { entityType: home._type, entityId: home.id, filename, mimeType: 'application/pdf' };
  const { id: docId, filename: filed = filename } = await app.use(documentFiling).file(file, pdf, { reportMark });
  return { docId, filename: filed, ...told };
}

export const answerReport: Answered = answer(listingReport, { type: z.string(), id: z.string() }, async ({ type, id }, app) => {
  const record = isTableName(type) ? app.store.get(tableName(type), id) : null;
  if (!record) return refuse(404, 'That home is not on file any more.');
  return app.use(turns)(`report of ${id}`, async () => ({
    ok: true,
    ...(await _lrMake(app, { ...(record as unknown as Listing), _type: tableName(type) })),
  }));
});
