/** Links the competitors that a saved note names, and proposes those that are not on file. */
import { proposals, type Executor } from '#ai/agents/server/door.ts';
import type { App } from '#core/server/app.ts';
import { filterInSteps } from '#core/server/pause.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { saidOf } from '#book/deals/shared/close-reason.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { nameIndex } from '#book/search/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { genericName, nameKey, nameLike } from '../shared/company-name.ts';
import { addCompetitor } from '../shared/setup.ts';
import { _compRecount } from './deals.ts';
import { _compKnownIndex, _compOurs, _compScanText, _compTypes, names } from './known.ts';

/** The deal that a note concerns: its own, else the only open one of its account. */
async function dealsOf({ store }: App, { opportunityId, entityType, entityId = '', companyId }: Note): Promise<string[]> {
  const own = opportunityId || (entityType === 'opportunity' ? entityId : '');
  if (own) return store.get('opportunity', own) ? [own] : [];
  const open = companyId ? (await store.find('opportunity', { companyId })).filter(isOpen) : [];
  return open.length === 1 ? open.map(({ id }) => id) : [];
}

const rest = String.raw`(?:[\p{L}\p{N}&'’-]|\.(?=\p{L}))*`;
const firm = String.raw`\p{Lu}${rest}(?: (?:\p{Lu}|\d)${rest}(?![\p{L}\p{N}/])){0,2}`;
/** Words after which a text names whom the account is comparing with the user; most of them may begin a line. */
const cue = rawLines`
  \b(?:
    [Cc]ompet(?:ing|es?) (?:with|against)|[Cc]ompetit(?:ors?|ion)(?: (?:is|are|like|such as|includes?)|(?=: ))|[Uu]p against|[Vv]ersus|
    [Vv]s\.?|[Ee]valuating|[Ss]hortlist(?:ed|ing)|[Cc]ompar(?:e|ing|ed) (?:us|it|this) (?:to|with)|[Ss]witch(?:ing)? from|
    [Ii]ncumbent(?: is)?|instead of|(?:[Cc]urrently|[Aa]lready) us(?:e|es|ing)
  )
`;
const namedAfterCue = new RegExp(`${cue}:? (${firm}(?:(?:, (?:and |or )?| and | or )${firm})*)`, 'gu');

/** The firms that a text sets beside the user, as it writes them, each with its sentence. */
export function competitorsNamed(text: string): { name: string; said: string }[] {
  const found = new Map<string, { name: string; said: string }>();
  for (const match of text.matchAll(namedAfterCue)) {
    const said =
      text
        .slice(0, match.index)
        .split(/[.!?\n]/)
        .at(-1) + text.slice(match.index).split(/(?<=[.!?])\s|\n/)[0]!;
    for (const piece of match[1]!.split(/, (?:and |or )?| and | or /)) {
      const name = piece.replace(/(?:['’]s|[\s.'’-]+)$/, '');
      if (nameLike(name) && !genericName(name) && !found.has(nameKey(name)))
        found.set(nameKey(name), { name, said: said.trim().slice(0, 300) });
    }
  }
  return [...found.values()];
}

/** People, accounts and the user's own names are no competitors. */
async function isOnFile(app: App, name: string): Promise<boolean> {
  const known = await app.use(nameIndex)();
  return known.mentionedIn(name).length > 0 || (!name.includes(' ') && known.beginningWith(name).some(({ type }) => type !== 'company'));
}

async function proposeNew(app: App, note: Note, known: readonly { lc: string }[]): Promise<void> {
  const taken = new Set([..._compOurs(app), ...known.map(({ lc }) => lc)].map(nameKey));
  const queue = app.use(proposals);
  for (const { name, said } of competitorsNamed(textOf(note))) {
    const stamp = `competitor_new:${nameKey(name)}`;
    if (taken.has(nameKey(name)) || (await isOnFile(app, name)) || (await queue.seen(stamp))) continue;
    const company = note.companyId ? app.store.get('company', note.companyId) : null;
    await queue.propose({
      kind: 'competitor_new',
      job: 'competitors',
      entityType: company ? 'company' : '',
      entityId: company?.id ?? '',
      who: company ? displayName('company', company) : '',
      title: `Add ${name} as a competitor`,
      why: [`A note names it: “${said}”`],
      preview: { kind: 'text', text: said },
      action: { type: 'add_competitor', name, noteId: note.id },
      payload: { name },
      stamp,
    });
  }
}

/** What an AI wrote names firms that nobody met. */
const isWritten = ({ kind = '', promptName, system }: Note): boolean => !kind.startsWith('ai_') && !promptName && !system;

export async function _compNoteScan(app: App, note: Note): Promise<void> {
  if (!isWritten(note) || !_compTypes(app).length || (await app.use(wall).errands())(note)) return;
  const { store } = app;
  const index = _compKnownIndex(app);
  const found = _compScanText(textOf(note), index);
  const deals = found.length ? await dealsOf(app, note) : [];
  for (const { type, id } of found) {
    const linked = new Set(store.getLinked(id));
    const unlinked = [note.id, ...deals].filter((other) => !linked.has(other));
    for (const other of unlinked) await store.link(id, other);
    if (unlinked.some((other) => deals.includes(other))) await _compRecount(app, type, id);
  }
  await proposeNew(app, note, index);
}

/** Links a deal to the competitors on file that its seller names in why it was won or lost, or to `only` one of them. */
export async function linkFromReason(app: App, deal: Opportunity, only?: string): Promise<void> {
  if ((await app.use(wall).errands())(deal)) return;
  for (const { id } of _compScanText(saidOf(deal), _compKnownIndex(app)))
    if ((!only || id === only) && !app.store.getLinked(id).includes(deal.id)) await app.store.link(id, deal.id);
}

const reasonFields = ['stage', 'wonReason', 'lostReason', 'closeReason'] as const;

/** Links a competitor to the deals whose close reason named it before it was on file, or before it had this name. */
export async function linkPastReasons(app: App, id: string): Promise<void> {
  const known = _compKnownIndex(app).find((one) => one.id === id);
  if (!known) return;
  const spellings = [known.name, ...known.alt].map(names);
  const rows = (await app.store.findLiteSoon('opportunity', reasonFields)) as readonly Opportunity[];
  const named = await filterInSteps(rows, (row) => spellings.some((isIn) => isIn(saidOf(row))));
  for (const deal of app.store.findLeanIds(
    'opportunity',
    named.map((row) => row.id),
  ))
    await linkFromReason(app, deal, id);
}

/** Puts an approved name on file, and links it to the note that named it. */
export const addApproved: Executor = async (action, _, { app, self }) => {
  const { name, existed } = await self(addCompetitor, { name: firstText(action, 'name') });
  const note = app.store.get('note', firstText(action, 'noteId'));
  if (note) await _compNoteScan(app, note);
  return { ok: true, note: existed ? `${name} was on file already` : `${name} is on file as a competitor` };
};
