import { comparableName } from '#book/records/shared/comparable.ts';
import type { About, Question, Turn } from '#ai/models/shared/assistant.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { quickNote } from '#book/notes/shared/note-routes.ts';
import { recordByQuery } from '#book/records/shared/record-routes.ts';
import { type RecordHit, recordSearch } from '#book/search/shared/record-search.ts';
import { _dashNameInText, _dashWordIn, phrasesIn, tagsIn } from '../../shared/requests.ts';
import type { Suggestion } from './state.ts';

const holdsMs = 10 * 60_000;
const most = { searches: 4, turns: 6 };

export const isAccount = (type: string): boolean => type === 'company' || type === 'partner';

interface Candidate {
  words: string;
  /** Whether an account of this name is the one that is meant. */
  means(name: string): boolean;
}

const tagged = (text: string): Candidate[] => tagsIn(text).map((words) => ({ words, means: (name) => _dashWordIn(words, name) }));
const named = (text: string): Candidate[] => phrasesIn(text).map((words) => ({ words, means: (name) => _dashNameInText(name, text) }));

/** The one that is meant among accounts whose names hold the words: the one called just so. Of two that are alike, neither. */
function onlyOne(hits: readonly RecordHit[], words: string): RecordHit | undefined {
  const [hit, other] = [hits.filter(({ name }) => comparableName(name) === comparableName(words)), hits].find(({ length }) => length) ?? [];
  return other ? undefined : hit;
}

/** Whom a text names: an account, or somebody on file of whom it can't be told which account is meant. */
interface Named {
  account?: About;
  isUnclear?: boolean;
}

async function firstNamed(candidates: readonly Candidate[]): Promise<Named> {
  const distinct = candidates.filter(({ words }, at) => candidates.findIndex((one) => one.words === words) === at);
  let isUnclear = false;
  for (const { words, means } of distinct.slice(0, most.searches)) {
    const answer = await ask(recordSearch, { q: words });
    const hits = answer.ok ? answer.results : [];
    const accounts = hits.filter(({ entityType }) => isAccount(entityType));
    const meant = accounts.filter(({ name }) => means(name));
    const hit = onlyOne(meant, words);
    if (hit) return { account: { type: hit.entityType, id: hit.id, label: hit.name } };
    // A first name alone goes on about the account that was spoken of.
    const people = words.includes(' ') ? hits.filter(({ name }) => comparableName(name) === comparableName(words)) : [];
    const [person, other] = people;
    const account = person && !other && (await accountOfPick({ type: person.entityType, id: person.id, value: person.name }));
    if (account) return { account };
    isUnclear ||= people.length > 0 || accounts.some(({ name }) => _dashWordIn(words, name));
  }
  return { isUnclear };
}

async function accountOfPick({ type, id, value }: Pick<Suggestion, 'type' | 'id' | 'value'>): Promise<About | undefined> {
  if (isAccount(type)) return { type, id, label: value };
  const stored = await ask(recordByQuery, { type, id });
  const { companyId, partnerId, company } = (stored.ok ? stored.record : {}) as Partial<Record<string, string>>;
  const account = companyId || partnerId;
  return account ? { type: companyId ? 'company' : 'partner', id: account, label: company } : undefined;
}

async function accountOfTurns(history: readonly Turn[]): Promise<About | undefined> {
  const latestFirst = history
    .slice(-most.turns)
    .map(({ content }) => content)
    .toReversed();
  return (await firstNamed([...latestFirst.flatMap(tagged), ...latestFirst.flatMap(named)])).account;
}

/**
 * What a question is about, the likeliest first: an account that it names, else the one that was spoken of since `open` came
 * into view, then `open` itself, then the account of the last ten minutes, else one of the last turns. `isOther` where the
 * question names somebody else, and it can't be told whom.
 */
export async function aboutOf(
  text: string,
  history: readonly Turn[],
  picked: Suggestion | null,
  open?: About,
): Promise<Pick<Question, 'about' | 'isOther'>> {
  const beside = open?.id ?? '';
  const hold = (account?: About, seen = beside, isOther = false): void => {
    on._dashAcctCtx = account ? { ...account, at: Date.now(), beside: seen, isOther } : null;
  };
  const together = (...records: (About | null | undefined)[]): About[] => records.flatMap((one) => one ?? []);

  const { account: own, isUnclear = false }: Named = picked
    ? { account: await accountOfPick(picked) }
    : await firstNamed([...tagged(text), ...named(text)]);
  if (own || picked) {
    hold(own);
    return { about: together(own, open) };
  }
  const held = on._dashAcctCtx && Date.now() - on._dashAcctCtx.at < holdsMs ? on._dashAcctCtx : null;
  if (held?.beside === beside) {
    // "Call them" speaks of whoever was named last.
    held.isOther ||= isUnclear;
    return { about: together(held, open), isOther: held.isOther };
  }
  if (open && isAccount(open.type)) {
    hold(open, beside, isUnclear);
    return { about: [open], isOther: isUnclear };
  }
  if (held) return { about: together(open, held), isOther: isUnclear };
  const earlier = await accountOfTurns(history);
  hold(earlier, '');
  return { about: together(open, earlier), isOther: isUnclear };
}

/** Keeps what the assistant found out as a note on the account. */
export async function _zvSaveIntelNote(companyId: string, text: string, sourceLabel = ''): Promise<boolean> {
  const saved = await ask(quickNote, {
    companyId: String(companyId),
    text: `🔎 AI research (${sourceLabel || 'chat'}):\n${text.trim()}`,
    kind: 'intel',
    source: sourceLabel || 'AI research chat',
  });
  if (!saved.ok) {
    showToast({ kind: 'error', title: 'Save failed', msg: saved.error });
    return false;
  }
  const isPartner = saved.entityType === 'partner';
  showToast({
    kind: 'success',
    title: `Saved on ${saved.name || 'the record'}${isPartner ? ' (partner)' : ''}`,
    msg: `It is a note on that record: open ${saved.name || 'it'} and look under Notes.${isPartner ? '' : ' Summaries and AI recall can pull it.'}`,
  });
  return true;
}

export async function _dashKeepIntel(control: HTMLButtonElement, companyId: string, text: string): Promise<void> {
  control.disabled = true;
  if (await _zvSaveIntelNote(companyId, text)) control.textContent = 'Kept as a note';
  else control.disabled = false;
}
