import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { unaccented } from '#core/shared/searched.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { nameIndex, type Known } from '#book/search/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { showsIn } from '#mail/filing/shared/sides.ts';
import { _deriveOrg, _ownMailDomains } from '#mail/mailbox/shared/own-mail.ts';
import { nameOf, suggestByName, suggestCompany, type Suggestion } from '../../shared/document.ts';
import { extractionQueue } from '../extraction/extraction.ts';

const lastWord = /\s(corporation|incorporated|corp|inc|llc|ltd|limited|company|co|gmbh|plc|sa|group|holdings)$/;

/** The forms under which a file may name a company; those too short to mean it are left out. */
export function _docNameVariants(name: string): string[] {
  let form = name
    .toLowerCase()
    .replace(/[.,\s]+/g, ' ')
    .trim();
  const forms = form.length >= 3 ? [form] : [];
  for (let stripped = 0; stripped < 2 && lastWord.test(form); stripped += 1) {
    form = form.replace(lastWord, '');
    if (form.length >= 5) forms.push(form);
  }
  // Legal forms from anywhere, such as "GmbH & Co. KG".
  const bare = _coNameCanon(name);
  return bare.length >= 5 && !forms.includes(bare) ? [...forms, bare] : forms;
}

/** A name in the file's name is a strong case by itself, but for half a name; in the text it takes several mentions. */
const points = { inName: 8, halfInName: 6, inOpening: 4, inText: 2, mostForText: 12 };
const [pieceChars, mostChars, mostSuggested, mostNamesakes] = [2000, 60_000, 5, 100];
const plainWords = (text: string): string =>
  ` ${unaccented(text)
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()} `;

async function suggest(app: App, filename: string, text: string, side = 'work'): Promise<Suggestion[]> {
  const names = await app.use(nameIndex)();
  const ownDomains = _ownMailDomains(app.loadConfig());
  const ownName = _coNameCanon(_deriveOrg(app.loadConfig()).orgName);
  const letters = (words: string): number => words.replaceAll('&', 'and').replace(/[^\p{L}\p{N}]/gu, '').length;

  /** The user's own business is none: every offer names it. */
  function companyOf({ type, id }: Known): { id: string; name: string } | undefined {
    const company = type === 'company' && app.store.get('company', id);
    const name = company ? displayName('company', company) : '';
    return company && !ownDomains.has(websiteOf(company)) && _coNameCanon(name) !== ownName ? { id, name } : undefined;
  }
  const companiesIn = (records: Known[], isMeant: (form: string) => boolean) =>
    records.flatMap((known) => companyOf(known) ?? []).filter(({ name }) => _docNameVariants(name).some(isMeant));
  const named = (piece: string) =>
    names.mentionedIn(piece).flatMap(({ text: words, records }) => companiesIn(records, (form) => letters(form) <= letters(words)));
  /** "Varden offer" also means the Varden Group, which the index knows by its whole name alone. */
  function shortened(title: string): ReturnType<typeof named> {
    const words = plainWords(title);
    return words
      .trim()
      .split(' ')
      .flatMap((word) => companiesIn(names.beginningWith(word).slice(0, mostNamesakes), (form) => words.includes(plainWords(form))));
  }

  const found = new Map<string, { name: string; byName: number; byText: number }>();
  const entry = ({ id, name }: { id: string; name: string }) => found.get(id) ?? found.set(id, { name, byName: 0, byText: 0 }).get(id)!;
  const title = filename.replace(/\.[^.\s]+$/, '');
  for (const company of shortened(title)) entry(company).byName = points.halfInName;
  for (const company of named(title)) entry(company).byName = points.inName;
  const starts = Array.from({ length: Math.ceil(Math.min(text.length, mostChars) / pieceChars) }, (_, at) => at * pieceChars);
  await eachInSteps(starts, (start) => {
    for (const company of named(text.slice(start, start + pieceChars)))
      entry(company).byText += start || entry(company).byText ? points.inText : points.inOpening;
  });
  const suggestions = [...found].map(([companyId, { name, byName, byText }]) => ({
    companyId,
    name,
    score: byName + Math.min(byText, points.mostForText),
    otherSide: !showsIn(app.use(wall)._sideOf(companyId), side),
  }));
  return suggestions
    .sort((a, b) => b.score - a.score || Number(a.otherSide) - Number(b.otherSide) || b.name.length - a.name.length)
    .slice(0, mostSuggested);
}

const side = z.string().optional();

export const answerSuggestions: Answered[] = [
  answer(suggestByName, { filename: z.string().max(1000), side }, async (sent, app) => ({
    ok: true,
    suggestions: await suggest(app, sent.filename, '', sent.side),
  })),
  answer(suggestCompany, { docId: z.string(), side }, async (sent, app) => {
    // It is asked right after the upload.
    await app.use(extractionQueue).done(sent.docId);
    const document = app.store.get('document', sent.docId);
    if (!document) return refuse(404, 'This document was deleted.');
    return { ok: true, suggestions: await suggest(app, nameOf(document), document.extractedText ?? '', sent.side) };
  }),
];
