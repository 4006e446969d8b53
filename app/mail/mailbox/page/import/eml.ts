/** Single messages that come from outside the sync: as .eml files, and dragged out of a mail program. */
import { ask, askWith } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { tellWhile } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import { addImportLog, type ImportItem, summaryOf } from '#book/imports/shared/import-log.ts';
import { addContact, fileMessages } from '#mail/inbox/shared/routes.ts';
import { _outlookDragToEml, readsLikeMail } from '../../shared/dragged-mail.ts';
import { importEml, type EmlImported } from '../../shared/import.ts';
import './eml.css';

/** Bytes go as they are: only the message knows its charset. */
export function _emlImportRaw(raw: Blob | string): Promise<EmlImported | Refused> {
  return askWith(importEml, {}, raw);
}
export { _emlImportRaw as _emlImportOne };

function itemOf(result: EmlImported | Refused, fallback: string): ImportItem {
  if (!result.ok) return { entityType: 'email', outcome: 'failed', name: fallback, error: result.error };
  const { id, subject, companyName, from, dupVia } = result;
  const named = { entityType: 'email', name: subject || fallback };
  return result.duplicate
    ? { ...named, outcome: 'duplicate', matchedId: id, matchedName: companyName, via: dupVia || 'message-id' }
    : { ...named, outcome: 'created', id, domain: companyName || from };
}

function log(label: string, source: string, items: ImportItem[]): void {
  void ask(addImportLog, { kind: 'eml', source, label, entityType: 'email', summary: summaryOf(items), items });
}

function tellOne({ id, duplicate, unarchived, companyName, from, party }: EmlImported): void {
  const title = !duplicate
    ? 'Email imported'
    : unarchived
      ? 'Already imported — was archived; moved back to the inbox'
      : 'Already imported';
  const msg = companyName ? `Filed under ${companyName}` : from ? `From ${from}` : 'Filed as unmatched — open Inbox to assign';
  const assign = companyName ? [] : [{ label: 'File under…', js: call('_emlAssign', id, party.name, party.email) }];
  on.showToast({ kind: 'success', title, msg, actions: [{ label: 'Show', js: call('_emlRevealImported', id) }, ...assign] });
}

export async function _emlImportFiles(files: readonly File[]): Promise<void> {
  const items: ImportItem[] = [];
  for (const file of files) {
    const result = await _emlImportRaw(file);
    items.push(itemOf(result, file.name));
    if (!result.ok) on.showToast({ kind: 'error', title: `Could not import ${file.name}`, msg: result.error });
    else if (files.length === 1) tellOne(result);
  }
  log(
    'Email import',
    files
      .map(({ name }) => name)
      .join(', ')
      .slice(0, 200),
    items,
  );
  const { created = [], duplicate = [] } = Object.groupBy(items, ({ outcome }) => outcome);
  if (files.length > 1 && created.length + duplicate.length)
    on.showToast({
      kind: 'success',
      title: `${counted(created.length, 'email')} imported`,
      msg: duplicate.length ? `${duplicate.length} already imported` : undefined,
    });
}

/** A drag's text, else what its HTML shows, a block a line. */
function sourceOf(markup: string, text: string): string {
  return text || new DOMParser().parseFromString(markup.replace(/<br\b|<\/(p|div|tr)>/gi, '\n$&'), 'text/html').body.textContent;
}

export const _dragLooksLikeEmail = (markup: string, text: string): boolean => readsLikeMail(sourceOf(markup, text));

export async function _emlImportDirect(markup: string, text: string): Promise<void> {
  if (!markup.trim() && !text.trim()) return void on.showToast({ kind: 'error', title: 'Nothing to import from that drag' });
  const { raw, subj } = _outlookDragToEml(markup, sourceOf(markup, text));
  const result = await tellWhile({ kind: 'info', title: 'Importing dragged email…' }, _emlImportRaw(raw));
  if (!result.ok)
    return void on.showToast({
      kind: 'error',
      title: 'Could not import that drag',
      msg: 'Drag the message to your desktop first, then drop the .eml file in.',
    });
  tellOne(result);
  log('Email import (drag)', subj || 'Dragged email', [itemOf(result, subj || 'Dragged email')]);
}

/** Files an imported mail under a company, and teaches the other party's domain to it. Gives whether it was filed. */
export async function _emlFileUnder(
  item: { id: string; domain: string },
  companyId: string,
  name: string,
  email: string,
  coLabel = '',
): Promise<boolean> {
  const filed = await ask(fileMessages, { messageIds: [item.id], companyId, learnDomain: true });
  const added = email && (await ask(addContact, { email, name, companyId, explicitHint: true })).ok;
  const msg = [
    added && `${name || email} added as a contact.`,
    filed.ok && filed.learned && `Future mail from ${item.domain} files here automatically.`,
  ]
    .filter(Boolean)
    .join(' ');
  on.showToast({
    kind: filed.ok ? 'success' : 'warning',
    title: filed.ok ? `Filed under ${coLabel || name || 'the account'}` : 'Created, but the email did not move',
    msg,
  });
  return filed.ok;
}

/** Asks which company an unmatched mail belongs to, or makes one. */
export async function _emlAssign(id: string, name: string, email: string): Promise<void> {
  const domain = email.split('@')[1] ?? '';
  const picked = await on._zvCompanyPick({ title: 'File this email under…', guess: domain.split('.')[0] ?? '', allowCreate: true });
  const company = picked && (await on.companyOf(picked));
  if (company) await _emlFileUnder({ id, domain }, company.id, name, email, company.name);
}

const flashMs = 3200;

export async function _emlRevealImported(id: string): Promise<void> {
  if (!id) return;
  await on._inboxShowMessage(id);
  const line = document.getElementById(`inbmc_${id}`);
  line?.classList.add('zv-just-imported');
  setTimeout(() => line?.classList.remove('zv-just-imported'), flashMs);
}
