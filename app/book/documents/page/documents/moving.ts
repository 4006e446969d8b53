import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import { fileDocument } from '#mail/inbox/shared/routes.ts';
import { refileDocument } from '../../shared/document.ts';
import { _zvFileHasDoc, type FileEntry } from '../../shared/files.ts';
import { _zvFilesPickDest } from '../drop/picker.ts';
import { tell } from '../tell.ts';
import { showChange } from './actions.ts';

/** Asks where files go, and moves those that are documents. False when nothing was tried. */
export async function moveFiles(files: readonly FileEntry[]): Promise<boolean> {
  const documents = files.filter(_zvFileHasDoc);
  if (!documents[0]) {
    if (files.length)
      tell.info(
        'Nothing to move yet',
        `${files.length === 1 ? 'This attachment is' : 'These attachments are'} not filed — use “File it to the account” first, then move.`,
      );
    return false;
  }
  const to = await _zvFilesPickDest(documents.length > 1 ? `Move ${documents.length} files to…` : `Move “${documents[0].name}” to…`);
  if (!to) return false;
  const count = { moved: 0, already: 0 };
  const failed: string[] = [];
  for (const { docId, name } of documents) {
    const answer = await ask(refileDocument, { docId, entityType: to.entityType, entityId: to.entityId });
    if (answer.ok) count[answer.moved ? 'moved' : 'already'] += 1;
    else failed.push(`${name} (${answer.error})`);
  }
  const { moved, already } = count;
  const unfiled = files.length - documents.length;
  const parts = [
    moved && already && `${already} already there`,
    unfiled && `${counted(unfiled, 'unfiled attachment')} left alone`,
    failed.length && `Could not move: ${failed.join(', ')}`,
  ];
  const title = moved ? `Moved ${moved} to ${to.name}` : already ? `Already in ${to.name}` : 'Not moved';
  (failed.length ? tell.warning : tell.done)(
    title,
    parts.filter(Boolean).join(' · ') || (to.entityType === 'folder' ? 'On your Mac too.' : ''),
  );
  await showChange();
  return true;
}

/** Makes an attachment a document of an account. */
export async function fileToAccount({ emailId, idx = 0, name }: FileEntry, companyId: string): Promise<void> {
  if (!emailId) return;
  if (!companyId)
    return tell.failed(
      'No account to file it to',
      'This file is not matched to a company yet — open it from an account, or match the message first.',
    );
  const answer = await ask(fileDocument, { emailId, idx, companyId });
  if (!answer.ok) return tell.failed('Not filed', answer.error);
  on._inboxFiledDocs[`${emailId}:${idx}`] = true;
  tell.done(
    answer.already ? 'Already in the account folder' : 'Filed to the account folder',
    `${name} is now a document on the account, so its text and notes work like any other.`,
  );
  await showChange();
}

/** The same from the button in an attachment's row, which then tells how it went. */
export async function _filesFileDoc(emailId: string, idx: number, companyId: string, control: HTMLButtonElement): Promise<void> {
  if (!companyId) return tell.failed('No matched account', 'Open the message and assign it to a company first.');
  Object.assign(control, { disabled: true, textContent: '…' });
  const answer = await ask(fileDocument, { emailId, idx, companyId });
  Object.assign(control, {
    disabled: answer.ok,
    textContent: !answer.ok ? 'File to account' : answer.already ? '✓ in account' : '✓ filed',
  });
  if (!answer.ok) return tell.failed(answer.error || 'File failed');
  on._inboxFiledDocs[`${emailId}:${idx}`] = true;
  tell.done(answer.already ? 'Already in account documents' : 'Filed to account documents');
}
