/** Makes an account of a mail domain, and files the mail that waits from there under it. */
import { comparableName } from '#book/records/shared/comparable.ts';
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, openDialog, select } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { tableName } from '#core/shared/records.ts';
import { counted } from '#core/shared/counted.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { refSearch } from '#book/records/shared/ref-routes.ts';
import { tagDomain } from '../../shared/to-file.ts';
import { _zvCtxMsgFetch } from '../actions/row-acts.ts';
import { firmIn } from '../conversation/firm.ts';
import { _etDomainRecPrime } from '../conversation/domain-records.ts';
import { _zvInbAToFileReload, latestFrom } from './page.ts';

interface Choice {
  type: string;
  label: string;
}
/** Mail is filed under accounts, and these are the two kinds of them. */
const types: readonly Choice[] = [
  { type: 'company', label: 'Company' },
  { type: 'partner', label: 'Partner' },
];

/** Asks what to make and how to name it; nothing when the user thinks better of it. */
export function _zvToFileNewAsk(
  domain: string,
  name: string,
  choices: readonly Choice[],
): Promise<{ type: string; name: string } | undefined> {
  return new Promise((answer) => {
    const made = openDialog({
      id: 'zvToFileNewAsk',
      title: `New account for ${domain}`,
      body: html`${select({ label: 'What it is', choices: choices.map(({ type, label }) => ({ value: type, label })), more: { name: 'type' } })}
        ${field({ label: 'Name', value: name, more: { name: 'name', autofocus: true, required: true } })}`,
      actions: [
        button({ label: 'Cancel', press: call('_dialogClose', element) }),
        button({ label: 'Create', kind: 'primary', more: { type: 'submit', value: 'ok' } }),
      ],
      closed(how) {
        const read = (key: string): string => made.querySelector<HTMLInputElement>(`[name=${key}]`)?.value.trim() ?? '';
        answer(how === 'ok' && read('name') ? { type: read('type'), name: read('name') } : undefined);
      },
    });
  });
}

function alreadyThere(name: string): string {
  showToast({ kind: 'info', title: 'Already there', msg: `${name} exists already. Use Choose… to file this mail under it.` });
  return '';
}

const making = new Set<string>();

async function make(domain: string): Promise<string> {
  const waiting = await Promise.all(latestFrom(domain).map(_zvCtxMsgFetch));
  const firm = firmIn(
    waiting.flatMap((message) => message ?? []),
    domain,
  );
  const chosen = await _zvToFileNewAsk(domain, firm, types);
  if (!chosen) return '';
  const { name } = chosen;
  const type = tableName(chosen.type);
  const url = `https://${domain}`;
  // A second account of one name is never refused, for two companies may share it; here the mail belongs to the first.
  const found = await ask(refSearch, { types: type, q: name });
  const same = found.ok ? found.results.find((one) => comparableName(one.name) === comparableName(name)) : undefined;
  if (same) return alreadyThere(same.name);
  const saved = await ask(saveRecord, {
    type,
    record: {
      name,
      companyName: name,
      companyUrl: url,
      url,
      ...(name === firm && { _namedBySite: true }),
      ...madeIn(on._zvUiMode(), type),
    },
  });
  if (!saved.ok && 'dupe' in saved && saved.dupe) return alreadyThere(saved.dupe.name || name);
  if (!saved.ok) {
    showToast({ kind: 'error', title: 'Could not create it', msg: saved.error });
    return '';
  }
  const filed = await ask(tagDomain, { domain, companyId: saved.id });
  _etDomainRecPrime(true);
  const label = types.find((one) => one.type === type)?.label ?? 'record';
  const went = filed.ok && filed.filed ? `${counted(filed.filed, 'waiting email')} from ${domain} filed there. ` : '';
  const outcome = filed.ok
    ? `${went}Its next email files itself.`
    : `The waiting mail from ${domain} was not filed; use Choose… on its card.`;
  showToast({ kind: filed.ok ? 'success' : 'warning', title: `Created ${name}`, msg: `${label}. ${outcome}` });
  await _zvInbAToFileReload(filed.ok ? domain : '');
  await on.loadInboxPage();
  return saved.id;
}

/** Gives the new record's id; empty when none was made. */
export async function _zvToFileNew(given: string): Promise<string> {
  const domain = given.trim().toLowerCase();
  if (domain.indexOf('.') < 1 || making.has(domain)) return '';
  making.add(domain);
  try {
    return await make(domain);
  } finally {
    making.delete(domain);
  }
}
