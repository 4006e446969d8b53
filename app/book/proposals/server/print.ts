import { Readable } from 'node:stream';
import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { disposition, safeFileName } from '#core/server/file-names.ts';
import { Refusal, Reply } from '#core/server/reply.ts';
import { documentFiling, pdfPrinter } from '#book/documents/server/door.ts';
import { _proposalPdfDoc, titleOf } from '../shared/document.ts';
import { _proposalParty, dealOf, documentOf } from './versions.ts';

/** Prints a version and hands it over: as a download, or into the files of the account, else of the deal. */
export async function print(
  app: App,
  oppId: string,
  wanted: number,
  isFiled: boolean,
): Promise<Reply | { ok: true; saved: true; version: number; filename: string }> {
  const { store, use } = app;
  const deal = dealOf(store, oppId);
  const version = wanted ? deal.proposals.find(({ v }) => v === wanted) : deal.proposals.at(-1);
  if (!version) throw new Refusal(wanted ? `This deal has no v${wanted}.` : 'This deal has no saved quote yet.');
  const party = await _proposalParty(app, deal);
  // The printer loads nothing from the web.
  const inner = documentOf(deal, version, party.logoIsData ? party : { ...party, logo: '' });
  const pdf = await use(pdfPrinter).htmlToPdfBuffer(_proposalPdfDoc(inner, deal, version, app.loadConfig(), new Date(app.now())));

  const { proposals } = dealOf(store, oppId);
  const stored = proposals.find(({ v }) => v === version.v);
  if (!stored || !isDeepStrictEqual([stored.lines, stored.opts], [version.lines, version.opts]))
    throw new Refusal(`v${version.v} was changed while it was printed. Try again.`);
  if (!stored.used) Object.assign(stored, { used: true, usedAs: isFiled ? 'filed' : 'pdf' });
  await store.patch('opportunity', deal.id, { proposals }, { onlyChanges: true });

  const filename = `${safeFileName([titleOf(version.opts), deal.name].filter(Boolean).join(' - '), 120)} v${version.v}.pdf`;
  if (!isFiled)
    return new Reply(200, { 'content-type': 'application/pdf', 'content-disposition': disposition('attachment', filename) }, pdf);
  const home = party.companyId ? { entityType: 'company', entityId: party.companyId } : { entityType: 'opportunity', entityId: deal.id };
  // By these two the account's brief knows that the user wrote it, and not the customer.
  const document = await use(documentFiling).file({ ...home, filename, mimeType: 'application/pdf' }, Readable.from([pdf]), {
    source: 'proposal',
    docCategory: 'Proposal',
  });
  await store.link(document.id, deal.id);
  return { ok: true, saved: true, version: version.v, filename };
}
